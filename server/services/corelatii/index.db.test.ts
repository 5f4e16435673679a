import { beforeAll, expect, test } from 'vitest';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { runAllVerifications } from './index.ts';

beforeAll(migrate);

test('sound books give no error', async () => {
  const { importId } = await importFixture(getDatabase(), auditFile());
  const results = await runAllVerifications(importId);
  expect(results.filter(({ status }) => status !== 'ok')).toEqual([]);
});
