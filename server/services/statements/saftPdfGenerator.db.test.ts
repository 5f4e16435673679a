import { mkdirSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundXml } from '../../../test/fixtures/soundBooks/index.ts';
import { startAnaf } from '../../../test/peers/anaf.ts';
import { watchPdfs } from '../../../test/setup/drawnTexts.ts';
import { withWholeFile } from '../../base/documents/wholeFile.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { generateSaftPdf } from './saftPdfGenerator.ts';

const db = getDatabase();
let anaf: Awaited<ReturnType<typeof startAnaf>>;

beforeAll(async () => {
  await migrate();
  anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
});
afterEach(() => vi.restoreAllMocks());
afterAll(() => anaf.close());

test.each([
  ['trading', '2025-09', 'ro'],
  ['services', '2025-08', 'en'],
] as const)('pictures of %s %s in %s', async (company, month, lang) => {
  const { importId } = await importFixture(db, soundXml(company, month));
  const drawn = watchPdfs();
  mkdirSync('test/e2e/pictures', { recursive: true });
  await withWholeFile(
    () => generateSaftPdf(importId, lang),
    ({ read }) => writeFile(`test/e2e/pictures/situatie-${company}-${lang}.pdf`, read()),
  );
  expect(drawn.pages().length).toBeGreaterThan(5);
});
