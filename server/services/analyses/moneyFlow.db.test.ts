/*
 * Checks the money flow of an import against the figures computed from the fixture files
 * themselves. For each small firm all files are imported under one user, and the flow asked of the
 * last import must cover its whole year and balance around the centre node. Two more tests cover a
 * negative group and a file without a ledger.
 */
import { beforeAll, expect, test } from 'vitest';
import { emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { figuresOf } from '../../../test/fixtures/soundBooks/figures.ts';
import { smallFiles, smallFirms, type SmallFirm } from '../../../test/fixtures/soundBooks/small/index.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { moneyFlow } from './moneyFlow.ts';

beforeAll(migrate);

const db = getDatabase();

test.each(Object.keys(smallFirms) as SmallFirm[])(
  'of the %s all that flows in flows out again, and the profit is that of the books',
  async (firm) => {
    const userId = await createUser(db);
    const files = smallFiles(firm);
    let importId = 0;
    // The loop overwrites importId, so the last file's import remains. The files go in one after
    // another under the same user.
    for (const file of files) ({ importId } = await importFixture(db, file, { userId }));
    const year = files.at(-1)?.header.end_date.slice(0, 4);
    // Files that end in another year are imported too but must not count in the sums.
    const ofYear = files.filter(({ header }) => header.end_date.startsWith(year ?? ''));
    const { summary, nodes, links, ytd } = await moneyFlow(importId);
    expect(summary).toEqual({
      total_venituri: sumOf(ofYear.map(figuresOf), 'revenues'),
      total_cheltuieli: sumOf(ofYear.map(figuresOf), 'expenses'),
      profit: sumOf(ofYear.map(figuresOf), 'result'),
    });
    expect(ytd).toMatchObject({ an: Number(year), nr_importuri: ofYear.length });
    const centre = nodes.findIndex(({ type }) => type === 'centru');
    const [incoming, outgoing] = [
      links.filter((link) => link.target === centre),
      links.filter((link) => link.source === centre),
    ];
    expect(nodes[centre]?.value).toBe(sumOf(incoming, 'value'));
    // A profit leaves the centre as a flow of its own, so the difference is 0. With a loss of 100
    // the outgoing flows exceed the incoming by 100, which gives -100.
    expect(round2(sumOf(incoming, 'value') - sumOf(outgoing, 'value'))).toBe(Math.min(summary.profit, 0));
    expect(links.every(({ value }) => value > 0)).toBe(true);
  },
);

// Links can't be negative, so a negative income group is shown as an expense with its amount
// turned positive.
test('a group below zero stands on the other side', async () => {
  const [file] = smallFiles('builder');
  if (!file) throw new Error('No file');
  const { nodes } = await moneyFlow((await importFixture(db, file)).importId);
  expect(nodes).toContainEqual(
    expect.objectContaining({ name: 'Producție stocată (în minus)', value: 7350, type: 'cheltuiala' }),
  );
});

test('a file of assets has no flows', async () => {
  const { importId } = await importFixture(db, emptyBooks({ header_comment: 'A' }));
  await expect(moneyFlow(importId)).rejects.toThrow('Fișierul cuprinde numai activele imobilizate');
});
