/*
 * Checks the group report from end to end: audit files of two firms are built, imported into a
 * real database, and the report is compared with figures worked out by hand. `booksOf` makes a
 * file, `groupWith` imports files and returns a `report` function, and `rowOf` picks one line of
 * the consolidated statements. Each call of `groupWith` creates its own user, so tests don't see
 * each other's imports. `soundGroup` is the faultless case, which a later test damages on purpose.
 */
import { beforeAll, expect, test } from 'vitest';
import {
  auditFile,
  companyCode,
  credit,
  debit,
  type AuditFile,
} from '../../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../../test/fixtures/importFixture.ts';
import { watchPdfs } from '../../../../test/setup/drawnTexts.ts';
import type { GroupReport } from '../../../../contract/groups.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { addGroup, addMember, buildGroupReport, getOwnedGroup } from './index.ts';
import { generateGroupPdf } from './pdf.ts';

// The tables must exist before the first `createUser`.
beforeAll(migrate);

/**
 * The order matters: members are added in it, and checks on `scorecard[0]` and `firme[0]` count on
 * Nord being first.
 */
const [nord, sud] = [companyCode(2_000_001), companyCode(3_000_002)];
const names = { [nord]: 'Nord SRL', [sud]: 'Sud SRL' };
const codes = (cui: string) => ({ registration_number: `00${cui}`, tax_registration_number: `RO${cui}` });

/**
 * The partner is entered both as supplier and as customer, so that sales and purchases can name
 * it. `more` comes last and may replace the defaults, such as the dates.
 */
function booksOf(cui: string, partner: string, more: Parameters<typeof auditFile>[0] = {}): AuditFile {
  const file = auditFile({ cui, company_name: names[cui], ...more });
  file.supplier(names[partner] ?? '', codes(partner));
  file.customer(names[partner] ?? '', codes(partner));
  return file;
}

/**
 * March and April of two firms that trade and lend each other money. The buyer writes numbers in his way, and has the
 * invoice of 31 March in April.
 */
function soundGroup() {
  const march = { [nord]: booksOf(nord, sud), [sud]: booksOf(sud, nord) };
  const [ofNord, ofSud] = [march[nord] as AuditFile, march[sud] as AuditFile];
  // 1000 is the amount without VAT; the balances between the firms show 1190 for each such
  // invoice.
  const sold = [{ account_id: '704', amount: 1000 }];
  const bought = [{ account_id: '628', amount: 1000 }];
  // Three pairs have to be matched in spite of their spelling: FV-0001 with 1, FV-0002 with 0002,
  // and S 700 with s700.
  ofNord.sale({ customer: 'Sud SRL', invoice_no: 'FV-0001', lines: sold });
  ofSud.purchase({ supplier: 'Nord SRL', invoice_no: '1', lines: bought });
  ofNord.sale({ customer: 'Sud SRL', invoice_no: 'FV-0002', invoice_date: '2025-03-31', lines: sold });
  ofSud.sale({ customer: 'Nord SRL', invoice_no: 'S 700', lines: sold });
  ofNord.purchase({ supplier: 'Sud SRL', invoice_no: 's700', lines: bought });
  for (const [lender, borrower, account, amount] of [
    [ofNord, ofSud, '4511.1', 5000],
    [ofSud, ofNord, '4511.2', 800],
  ] as const) {
    // Lender and borrower post the same amounts on 451, so the group's claims and debts there are
    // both 5800 and cancel out in full.
    lender.post([debit(account, amount), credit('5121', amount)]);
    borrower.post([debit('5121', amount), credit(account, amount)]);
  }
  const april = { [nord]: ofNord.next(), [sud]: ofSud.next() };
  // The purchase stands in April's file but keeps its date in March. That is why the March report
  // can show its 1190 as on the way and not as a difference.
  april[sud]?.purchase({
    supplier: 'Nord SRL',
    invoice_no: '0002',
    invoice_date: '2025-03-31',
    lines: bought,
  });
  return { march: { ofNord, ofSud }, april: { ofNord: april[nord], ofSud: april[sud] } };
}

async function groupWith(...files: (AuditFile | string | undefined)[]) {
  const userId = await createUser(getDatabase());
  // Files may be undefined because `april` is looked up by key; those are skipped.
  for (const file of files) if (file) await importFixture(getDatabase(), file, { userId });
  const { id } = await addGroup(userId, 'Holding');
  const group = await getOwnedGroup(id, userId);
  // The prefix tests that codes are brought to one form. With the name left empty, the "Nord SRL"
  // expected in messages can't come from the membership row.
  for (const cui of [nord, sud]) await addMember(group, { cui: `RO${cui}`, denumire: '', isMother: false });
  // The group is read again for each report, since `group` was read before it had members. Without
  // a year and month the report gets null and picks the period itself.
  const report = async (an?: number, luna?: number) =>
    buildGroupReport(userId, await getOwnedGroup(id, userId), an && luna ? { an, luna } : null);
  return { userId, report };
}

/**
 * Gives the sum, the elimination and the consolidated figure, in this order. An unknown key gives
 * three times undefined, so a misspelt one fails the comparison.
 */
const rowOf = ({ consolidat: { bilant, pnl } }: GroupReport, key: string) => {
  const row = [...bilant, ...pnl].find((one) => one.key === key);
  return [row?.agregat, row?.eliminari, row?.consolidat];
};

test('sound firms that trade and lend each other money have no finding, and their sheet balances', async () => {
  const { march, april } = soundGroup();
  const { userId, report } = await groupWith(march.ofNord, march.ofSud, april.ofNord, april.ofSud);
  const found = await report(2025, 3);
  // Nord claims two invoices of 1190, while Sud has booked one by the end of March. The other 1190
  // is in transit, so the pair still counts as closed.
  expect(found).toMatchObject({
    luni: ['2025-03'],
    oglinda: [],
    facturi_comparate: 3,
    alerte: [],
    solduri_reciproce: [
      { creditor: nord, creanta: 2380, datorie: 1190, in_tranzit: 1190, ok: true },
      { creditor: sud, creanta: 1190, datorie: 1190, in_tranzit: 0, ok: true },
    ],
  });
  expect(found.intragrup.matrix[nord]?.[sud]).toEqual({
    vanzari: 2380,
    nr_facturi_vanzari: 2,
    achizitii_oglinda: 2380,
    nr_facturi_achizitii: 2,
    ambele_importate: true,
  });
  // Three sales of 1000 were made within the group, two by Nord and one by Sud.
  expect(found.intragrup).toMatchObject({
    total_intragrup: 3000,
    ca_agregata: 13_000,
    ca_consolidata: 10_000,
  });
  // Both firms bring 5000 from others.
  expect(rowOf(found, 'venituri')).toEqual([13_000, 3000, 10_000]);
  // The throw also narrows the type: only a score with data has `bl`.
  for (const score of found.scorecard) {
    if (score.no_data) throw new Error(`${score.denumire} has no score`);
    expect(score.bl.total_activ).toBe(score.bl.total_pasiv);
  }
  const assets = rowOf(found, 'total_activ');
  // What both booked of the invoices, and the two loans.
  expect(assets[1]).toBe(1190 + 1190 + 5800);
  expect(rowOf(found, 'total_pasiv')).toEqual(assets);

  // A month sent again and a file of assets change nothing but the import behind the figures.
  const again = await importFixture(getDatabase(), march.ofNord, { userId });
  await importFixture(getDatabase(), booksOf(nord, sud, { header_comment: 'A' }), { userId });
  const [first] = found.scorecard;
  // The new `import_id` is that of the March file sent again, not of the file of assets imported
  // after it.
  expect(await report(2025, 3)).toEqual({
    ...found,
    scorecard: [{ ...first, import_id: again.importId }, ...found.scorecard.slice(1)],
  });
  // Nobody knows yet whether its books are in order.
  await getDatabase().run("UPDATE imports SET unfinished = 'run' WHERE user_id = ?", [userId]);
  // The counts must turn null and not zero, which would read as books without errors.
  expect((await report(2025, 3)).scorecard[0]).toEqual({
    ...first,
    import_id: again.importId,
    erori_verificare: null,
    avertismente_verificare: null,
  });
});

test('a loan on 461 and 455 leaves the sheet, but for what was set against a trade debt', async () => {
  // Nord claims 3000 on 461. Sud owes 2500 on 4551 and, on 404, the amount given as `machine`.
  const eliminated = async (machine: number) => {
    const [lender, borrower] = [booksOf(nord, sud), booksOf(sud, nord)];
    const owes = { account_id: '461', closing_debit_balance: 3000 };
    lender.customer('Sud SRL', { ...codes(sud), ...owes });
    lender.post([debit('461', 3000), credit('5121', 3000)]);
    for (const [account_id, closing_credit_balance] of [
      ['4551', 2500],
      ['404', machine],
    ] as const) {
      borrower.supplier('Nord SRL', { ...codes(nord), account_id, closing_credit_balance });
      // The balance above belongs to the partner, this entry to the accounts; both are given the
      // same amount.
      borrower.post([debit('5121', closing_credit_balance), credit(account_id, closing_credit_balance)]);
    }
    const found = await (await groupWith(lender, borrower)).report();
    return ['datorii_comerciale', 'alte_datorii', 'total_activ'].map((key) => rowOf(found, key)[1]);
  };
  // Without a trade debt the claim meets only the 2500 on 4551, and the smaller amount goes as
  // financing.
  expect(await eliminated(0)).toEqual([0, 2500, 2500]);
  // The trade debt uses up the whole claim of 3000, so nothing is left to set against 4551.
  // Counting the claim twice would eliminate 5500.
  expect(await eliminated(3000)).toEqual([3000, 0, 3000]);
});

test('an invoice that the buyer left out is named, and one with another amount', async () => {
  const { march } = soundGroup();
  // Takes Nord's FV-0001 out of Sud's purchases, where it is numbered 1.
  const [paper] = march.ofSud.purchases.filter(({ invoice_no }) => invoice_no === '1');
  march.ofSud.purchases = march.ofSud.purchases.filter((one) => one !== paper);
  march.ofSud.sale({
    customer: 'Nord SRL',
    invoice_no: 'S 701',
    lines: [{ account_id: '704', amount: 500 }],
  });
  // The buyer books 450 where the seller has 500; with VAT that is 535.50 against 595.
  march.ofNord.purchase({
    supplier: 'Sud SRL',
    invoice_no: 'S 701',
    lines: [{ account_id: '628', amount: 450 }],
  });
  const { report } = await groupWith(march.ofNord, march.ofSud);
  const found = await report();
  // Both missing invoices get this remark, because no file of April is imported here.
  const notYet = 'Poate fi înregistrată în luna următoare, care nu este încă importată.';
  expect(found.oglinda.map(({ tip, detaliu }) => [tip, detaliu])).toEqual([
    [
      'lipsa',
      `Factura FV-0001 emisă de Nord SRL către Sud SRL nu apare în achizițiile cumpărătorului. ${notYet}`,
    ],
    [
      'lipsa',
      `Factura FV-0002 emisă de Nord SRL către Sud SRL nu apare în achizițiile cumpărătorului. ${notYet}`,
    ],
    ['diferenta', 'Factura S 701: 595,00 lei la vânzător vs 535,50 lei la cumpărător.'],
  ]);
  // Each direction has its own fault: missing purchases in one, the differing S 701 in the other.
  expect(found.solduri_reciproce.map(({ ok }) => ok)).toEqual([false, false]);
  expect(found.consolidat.note.at(-1)).toMatch(/^Există diferențe/);

  // Must be set up before the PDF is drawn, or its texts are missed.
  const drawn = watchPdfs();
  // Three findings ten times over make 30: the PDF prints 25 and tells of the other 5 in one line.
  const many = Array.from({ length: 10 }, () => found.oglinda).flat();
  (await generateGroupPdf({ ...found, oglinda: many })).end();
  const text = drawn.texts.map((one) => one.text);
  expect(text.filter((line) => /^Factura /.test(line))).toHaveLength(25);
  expect(text).toContain('… și încă 5 diferențe (vezi aplicația).');
});

test('dividends between members leave the result, those from outside and to owners stay', async () => {
  const [holding, owned] = [booksOf(nord, sud), booksOf(sud, nord)];
  holding.post([debit('5121', 900), credit('761', 900)]);
  // Of what its owner gets he hands on a part himself, during the year.
  holding.post([debit('463', 700), credit('456', 700)]);
  const alone = await groupWith(holding, owned);
  // Nord received 900 and itself distributed 700, but nobody can be his own payer. Without Nord's
  // own part nothing is left on the other side, so nothing is eliminated.
  expect(rowOf(await alone.report(), 'profit')[1]).toBe(0);

  // Added only after the first group was imported, so the second differs from it by these entries
  // alone.
  owned.post([debit('1171', 600), credit('457', 600)]);
  // Paying out clears 457 again; the 600 must still count as distributed.
  owned.post([debit('457', 600), credit('5121', 600)]);
  const found = await (await groupWith(holding, owned)).report();
  const [all = 0, ...others] = rowOf(found, 'profit');
  expect(others).toEqual([600, all - 600]);
  // Twice 5000 from outside and the 900 make 10,900. Only the 600 that Sud distributed leave; the
  // other 300 came from elsewhere.
  expect(rowOf(found, 'venituri')).toEqual([10_900, 600, 10_300]);
  expect(rowOf(found, 'cheltuieli')[1]).toBe(0);
  expect(found.consolidat.note).toContainEqual(expect.stringContaining('firmele grupului: 600,00 lei'));
});

test('who files by quarters stands beside the three months of the others', async () => {
  // Only the start is moved, so one file covers January to March.
  const quarter = booksOf(nord, sud, { start_date: '2025-01-01' });
  const march = booksOf(sud, nord);
  const { report, userId } = await groupWith(quarter, march);
  const lacking = await report();
  expect(lacking.luni).toEqual(['2025-01', '2025-02', '2025-03']);
  // Sud counts as having data with March alone, but its two other months are named as lacking.
  expect(lacking.firme.map(({ are_date, luni_lipsa }) => [are_date, luni_lipsa])).toEqual([
    [true, []],
    [true, ['2025-01', '2025-02']],
  ]);
  for (const start_date of ['2025-01-01', '2025-02-01']) {
    const end_date = start_date === '2025-01-01' ? '2025-01-31' : '2025-02-28';
    await importFixture(getDatabase(), booksOf(sud, nord, { start_date, end_date }), { userId });
  }
  const whole = await report();
  // Nord's one quarter and Sud's three months both come to 15,000, so neither is counted short or
  // twice.
  expect(whole.scorecard.map((score) => score.no_data ?? score.cifra_afaceri)).toEqual([15_000, 15_000]);
  expect(whole.perioade_evolutie).toEqual(['01/2025', '02/2025', '03/2025', '01–03/2025']);
  expect(whole.facturi_comparate).toBe(0);

  // A quarter can't be split: for February alone Nord has no data, and only Sud's 5000 remain.
  const february = await report(2025, 2);
  expect(february.firme[0]).toMatchObject({ are_date: false, perioade_disponibile: ['03/2025'] });
  expect(rowOf(february, 'venituri')).toEqual([5000, 0, 5000]);
});

test('sales to the group above the limit of a year are told, without VAT', async () => {
  const file = booksOf(nord, sud);
  // Exactly at the limit without VAT; with VAT it would already be above. Sud has no books here,
  // yet the sale still counts for Nord's dependence.
  file.sale({ customer: 'Sud SRL', lines: [{ account_id: '704', amount: 1_000_000 }] });
  const { report, userId } = await groupWith(file);
  const kinds = async () => (await report()).alerte.map(({ tip }) => tip);
  expect(await kinds()).toEqual(['dependenta']);
  const more = file.next();
  more.sale({ customer: 'Sud SRL', lines: [{ account_id: '704', amount: 0.01 }] });
  await importFixture(getDatabase(), more, { userId });
  // One more hundredth crosses the limit, as March and April are added up. The dependence is gone
  // because the report now looks at April, where the group bought next to nothing.
  expect(await kinds()).toEqual(['preturi_transfer']);
});
