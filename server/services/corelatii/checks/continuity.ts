import type { ImportRow } from '../../../../contract/imports.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { round2 } from '../../../utils/money.ts';
import { importAsPeriod, periodBefore, periodsOf, type FirmPeriod } from '../../books/index.ts';
import { ledgerRules } from '../rules/ledger.ts';
import {
  buildContinuityTable,
  escaped,
  exceeds,
  report,
  openBooks,
  type Balances,
  type Books,
  type PartnerBalances,
  type Run,
} from './shared.ts';

/** CSI-001 to CSI-003: accounts and partners open with the balances that the month before closed with. */
export async function verifyContinuitateSolduri(run: Run): Promise<void> {
  const { db, importId, tolerance, books } = run;
  const notCompared = (title: string, details: string) =>
    report(run, ledgerRules['CSI-000'], { findings: { title, details } });

  const current = await db.get<ImportRow>('SELECT * FROM imports WHERE id = ?', [importId]);
  if (!current?.cui || !current.period_start || !current.period_start_year) {
    return notCompared(
      'Nu se poate verifica — lipsă date perioadă/CUI',
      'Importul curent nu are CUI sau perioadă completă. ' +
        'Verificarea continuității necesită importuri consecutive.',
    );
  }
  const { cui, period_start: month, period_start_year: year } = current;
  const before = month === 1 ? { month: 12, year: year - 1 } : { month: month - 1, year };
  const previous = await periodEndingBefore(current);
  if (!previous) {
    return notCompared(
      'Nu există import anterior pentru luna precedentă',
      escaped`Nu s-a găsit un import anterior pentru CUI ${cui} cu perioada terminând în luna ` +
        `${before.month}/${before.year}. Importați SAF-T luna anterioară pentru a activa verificarea continuității, apoi apăsați „Re-verificare”.`,
    );
  }

  const closed = previous.imports[0].perioada || `${before.month}/${before.year}`;
  const opened = `${month}/${year}`;
  const booksBefore = previous.imports.map(({ id }) => openBooks(id));
  for (const { rule, everyone, many, compared, column, kind, read } of families) {
    const closing = new Map<string, Entry>();
    for (const segment of booksBefore) for (const [id, entry] of await read(segment)) closing.set(id, entry);
    const opening = await read(books);
    const { differing, matching } = compareBalances(closing, opening, tolerance);
    await turnOfEventLoop();
    const differences =
      `Există ${differing.length} ${many} cu diferențe SF(${closed}) → SI(${opened}) ` +
      '— click pentru detalii';
    report(run, rule, {
      findings: differing.length > 0 && {
        title: `${differing.length} ${many} cu SF(${closed}) ≠ SI(${opened})`,
        details: buildContinuityTable(differing, closed, opened, column, differences, rule),
        expected: 0,
        found: differing.length,
      },
      allClear: (closing.size > 0 || kind === 'gla') && {
        title: `${everyone} (${matching}) au SF(${closed}) = SI(${opened})`,
        details: `Verificarea continuității soldurilor pentru ${matching} ${compared} — corect.`,
        expected: 0,
        found: 0,
      },
    });
  }
}

const families = [
  {
    rule: ledgerRules['CSI-001'],
    everyone: 'Toate conturile GLA',
    many: 'conturi',
    compared: 'conturi din planul de conturi',
    column: 'Cont',
    kind: 'gla',
    read: accountsOf,
  },
  {
    rule: ledgerRules['CSI-002'],
    everyone: 'Toți furnizorii',
    many: 'furnizori',
    compared: 'furnizori',
    column: 'CIF / Cod',
    kind: 'suppliers',
    read: suppliersOf,
  },
  {
    rule: ledgerRules['CSI-003'],
    everyone: 'Toți clienții',
    many: 'clienți',
    compared: 'clienți',
    column: 'CIF / Cod',
    kind: 'customers',
    read: customersOf,
  },
] as const;

/** Of the files that end before this one begins, those of the month before it. */
async function periodEndingBefore(current: ImportRow): Promise<FirmPeriod | undefined> {
  const own = importAsPeriod(current);
  const earlier = await periodsOf(
    current.user_id,
    current.cui,
    (file) => importAsPeriod(file).lastDay < own.firstDay,
  );
  return periodBefore(earlier, own);
}

interface Entry extends Balances {
  code: string;
  description: string;
}

/** An account that the chart lists twice counts as listed last. */
async function accountsOf(books: Books): Promise<Map<string, Entry>> {
  const accounts = await books.chartOfAccounts();
  return new Map(
    accounts.map((account) => [
      account.account_id,
      { ...account, code: account.account_id, description: account.description ?? '' },
    ]),
  );
}

async function suppliersOf(books: Books) {
  return named(await books.suppliers.balances(), await books.suppliers.names());
}

async function customersOf(books: Books) {
  return named(await books.customers.balances(), await books.customers.names());
}

function named(partners: Map<string, PartnerBalances>, names: Map<string, string>): Map<string, Entry> {
  const entries = new Map<string, Entry>();
  for (const [key, partner] of partners) {
    const { partner_id, account_id } = partner;
    const account = account_id === '' ? '' : ` (cont ${account_id})`;
    const description = (names.get(partner_id) ?? '') + account;
    entries.set(key, { ...partner, code: partner_id, description });
  }
  return entries;
}

/** Only what stands in both imports is compared: accounts and partners come and go. */
function compareBalances(closing: Map<string, Entry>, opening: Map<string, Balances>, tolerance: number) {
  const compared = [...closing].flatMap(([key, { code, description, sfd, sfc }]) => {
    const opened = opening.get(key);
    if (!opened) return [];
    const [sfDebit, sfCredit] = [round2(sfd), round2(sfc)];
    const [siDebit, siCredit] = [round2(opened.sid), round2(opened.sic)];
    const diffDebit = round2(sfDebit - siDebit);
    const diffCredit = round2(sfCredit - siCredit);
    return { account_id: code, description, sfDebit, sfCredit, siDebit, siCredit, diffDebit, diffCredit };
  });
  const differing = compared.filter(
    ({ diffDebit, diffCredit }) => exceeds(diffDebit, tolerance) || exceeds(diffCredit, tolerance),
  );
  return { differing, matching: compared.length - differing.length };
}
