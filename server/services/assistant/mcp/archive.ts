import { addDays } from '../../../../contract/calendar.ts';
import { firmCode } from '../../../../contract/companyCodes.ts';
import { getDatabase } from '../../../config/database.ts';
import { plainText } from '../../corelatii/resultGroups.ts';
import { counted, text } from '../../corelatii/texts.ts';
import { allowanceDate, archiveOf, coverageStart, lackOf } from '../../efactura/archiveKnowledge.ts';
import type { CoverageOfFirm } from '../../efactura/coverage.ts';

/** A firm whose archive may lack invoices that were sent. */
interface Lack {
  cui: string;
  why: string;
}

/** Of one firm, or of all that are connected: those whose archive does not hold all of a month ("2025-03"). */
export async function lacksOfArchive(userId: number, code: string | null, luna: string): Promise<Lack[]> {
  const meant = await connectedFirms(userId, code);
  if (code !== null && meant.length === 0) return [{ cui: code, why: notSynchronised }];
  const lacks: Lack[] = [];
  for (const firm of meant) {
    const why = [lackOfFirm(firm, luna), await unreadIn(userId, firm.cif, luna)].filter(Boolean).join(' ');
    if (why) lacks.push({ cui: firmCode(firm.cif), why });
  }
  return lacks;
}

/** From which day on the archives hold messages; null for one that was never synchronised. */
export async function reachOfArchives(
  userId: number,
  code: string | null,
): Promise<{ cui: string; din: string | null }[]> {
  return (await connectedFirms(userId, code)).map((firm) => {
    const archive = archiveOf(firm);
    return { cui: firmCode(firm.cif), din: archive && coverageStart(archive) };
  });
}

/**
 * What a statement has between FROM and GROUP BY or ORDER BY to read the invoices that fulfil a condition. Some are sent
 * twice and count once; those that arrived without their content have no number to tell.
 */
export function eInvoicesOnce(condition: string): string {
  // MariaDB needs half the time for this that it takes to group them.
  return `(SELECT id, directie, issue_date, total, currency, ROW_NUMBER() OVER (
        PARTITION BY cif, issue_date, directie, partner_cif, invoice_number, total,
          CASE WHEN invoice_number IS NULL THEN id END ORDER BY id) AS copy
      FROM efactura_invoices WHERE ${condition}
    ) sent WHERE copy = 1`;
}

interface ConnectedFirm extends CoverageOfFirm {
  cif: string;
  /** 0 once its synchronisation has ended. */
  enabled: number;
}

async function connectedFirms(userId: number, code: string | null): Promise<ConnectedFirm[]> {
  const firms = await getDatabase().all<ConnectedFirm>('SELECT * FROM efactura_firms WHERE user_id = ?', [
    userId,
  ]);
  return firms.filter(({ cif }) => code === null || firmCode(cif) === firmCode(code));
}

export async function connectedFirm(userId: number, code: string): Promise<ConnectedFirm | null> {
  return (await connectedFirms(userId, code))[0] ?? null;
}

/** Invoices that arrived without their content are found by nobody who searches the month. */
async function unreadIn(userId: number, cif: string, luna: string): Promise<string> {
  const month = luna.replace('-', '');
  const unread = await getDatabase().get<{ total: number }>(
    `SELECT COUNT(*) AS total FROM efactura_invoices
     WHERE user_id = ? AND cif = ? AND data_mesaj BETWEEN ? AND ? AND directie IN ('emisa', 'primita')
       AND invoice_number IS NULL`,
    [userId, cif, month, `${month}~`],
  );
  const total = Number(unread?.total ?? 0);
  if (total === 0) return '';
  const invoices = counted(
    total,
    'factură din SPV nu a putut fi citită',
    'facturi din SPV nu au putut fi citite',
  );
  return `${invoices}: nu se știe ce conțin.`;
}

const notSynchronised =
  'Firma nu este sincronizată cu SPV, deci lipsa unei facturi din arhivă nu înseamnă că nu a fost transmisă.';

function lackOfFirm(firm: CoverageOfFirm, luna: string): string | null {
  const archive = archiveOf(firm);
  if (!archive) return notSynchronised;
  const lastDay = addDays(`${addDays(`${luna}-28`, 4).slice(0, 7)}-01`, -1);
  const lack = lackOf(archive, `${luna}-01`, lastDay);
  const listed = new Date(archive.listed).toISOString().slice(0, 10);
  const allowed = allowanceDate(archive);
  const later =
    allowed < lastDay
      ? text`Ultima sincronizare cu SPV este din ${listed}: facturile emise după ${allowed} puteau fi transmise și după aceea (termenul este de 5 zile lucrătoare), deci pot lipsi din arhivă.`
      : '';
  return [lack ? plainText(lack.details) : '', later].filter(Boolean).join(' ') || null;
}
