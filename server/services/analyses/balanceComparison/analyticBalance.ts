import type { TableCell } from '../../../base/files/tableFile.ts';
import { plainText } from '../../../../contract/searchText.ts';
import { inTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { amountsOf } from './amounts.ts';

/** A partner in the analytic balance that an accounting program has printed. */
export interface ListedPartner {
  cif: string;
  denumire: string;
  /** The program's own code. */
  cod: string;
  si: number;
  sf: number;
}

/**
 * The partners of one account in a user's list, whatever the order of its columns. Balances in two columns
 * count on the side on which the account usually closes.
 */
export async function readAnalyticBalance(
  table: TableCell[][],
  accountId: string,
  isOwed: boolean,
): Promise<ListedPartner[]> {
  const { columns, from, dataFrom } = findColumns(table);
  // Printed lists have their header on every page.
  const headers = new Set(table.slice(from, dataFrom).map(String));
  const rows: TableCell[][] = [];
  await inTurns(table.slice(dataFrom), (row) => {
    if (!headers.has(String(row))) rows.push(row);
  });
  const balancesOf = async ({ single, debit, credit }: BalanceColumns) => {
    const read = (column = -1) => amountsOf(rows.map((row) => row[column] ?? null));
    if (debit === undefined || credit === undefined) return read(single);
    const [debits, credits] = [await read(debit), await read(credit)];
    return debits.map((amount, index) => round2((isOwed ? -1 : 1) * (amount - (credits[index] ?? 0))));
  };
  const [si, sf] = [await balancesOf(columns.si), await balancesOf(columns.sf)];

  const listed: (ListedPartner & { account: string })[] = [];
  await inTurns(rows.entries(), ([index, row]) => {
    const text = (column = -1) => textOf(row[column]);
    const [cif, denumire, cod] = [text(columns.cif), text(columns.denumire), text(columns.cod)];
    const [opening = 0, closing = 0] = [si[index], sf[index]];
    const partner = { cif, denumire, cod, si: opening, sf: closing, account: text(columns.cont) };
    if ((cif !== '' || denumire !== '') && !isTotal(partner)) listed.push(partner);
  });
  const ofAccount = listed.filter(({ account }) => account === '' || account === accountId);
  if (ofAccount.some(({ cif, cod }) => cif !== '' || cod !== '')) return ofAccount;
  // Some programs give every partner an account of his own, 401.00012, below one that sums them.
  const ownAccounts = listed.filter(({ account }) => account.startsWith(`${accountId}.`));
  return ownAccounts.length > 0 ? ownAccounts : ofAccount;
}

/** It names no partner, whatever column its word stands in. */
function isTotal({ cif, cod, denumire }: ListedPartner): boolean {
  const [text = '', ...others] = [cif, cod, denumire].filter(Boolean);
  return others.length === 0 && totals.test(plainText(text));
}

const totals =
  /^(?:(?:sub)?total(?: (?:general|pagina|furnizori|clienti|parteneri))?:?$|total (?:cont )?[\d.]+|(?:de )?report(?:at)?:?$)/;

function textOf(cell: TableCell | undefined): string {
  return cell === null || cell === undefined ? '' : String(cell).trim();
}

interface Columns {
  cif?: number;
  denumire?: number;
  cont?: number;
  cod?: number;
  si: BalanceColumns;
  sf: BalanceColumns;
}

/** One column, or one for each side. */
interface BalanceColumns {
  single?: number;
  debit?: number;
  credit?: number;
}

/** Titles may stand above the header: it is the row that tells most. */
function findColumns(table: TableCell[][]) {
  const candidates = table.slice(0, 20).map((_, index) => headerAt(table, index));
  const usable = candidates.filter(
    ({ columns }) => columns.cif !== undefined || columns.denumire !== undefined,
  );
  const [first] = usable;
  if (!first) {
    throw new Refusal(
      400,
      'Nu am detectat coloanele. Fișierul trebuie să conțină cel puțin: Cod Fiscal (sau CIF/CUI) și Denumire ' +
        '(sau Partener/Nume). Opțional: Sold inițial, Sold final, Cont, Cod partener.',
    );
  }
  return usable.reduce((best, one) => (toldBy(one) > toldBy(best) ? one : best), first);
}

/** How many columns it names; of two that name as many, a header of one row. */
function toldBy({ columns: { si, sf, ...texts }, isDouble }: Header): number {
  const named = [texts, si, sf].reduce((sum, columns) => sum + Object.keys(columns).length, 0);
  return named - (isDouble ? 0.5 : 0);
}

type Header = ReturnType<typeof headerAt>;

/** The columns by a row and, where the header has two, the one below it. */
function headerAt(table: TableCell[][], index: number) {
  const upper = (table[index] ?? []).map(textOf);
  const below = table[index + 1] ?? [];
  const isDouble = isSecondHeader(upper, below);
  const lower = isDouble ? below.map(textOf) : [];
  const headers = Array.from({ length: Math.max(upper.length, lower.length) }, (_, column) =>
    plainHeader(`${titleOver(upper, lower, column)} ${lower[column] ?? ''}`),
  );
  return { columns: columnsOf(headers), isDouble, from: index, dataFrom: index + (isDouble ? 2 : 1) };
}

/** "C.I.F." as "cif", "Sold_inițial" as "sold initial". */
function plainHeader(text: string): string {
  return plainText(text)
    .replaceAll('.', '')
    .replace(/[\s_]+/g, ' ')
    .trim();
}

function isSecondHeader(upper: string[], below: TableCell[]): boolean {
  const filled = below.filter((cell) => textOf(cell) !== '');
  const cif = textOf(below[upper.findIndex((header) => isCif.test(plainHeader(header)))]);
  const isTitle = upper.filter(Boolean).length < 2;
  return !isTitle && filled.length > 0 && !filled.some(isNumber) && !/\d/.test(cif);
}

function isNumber(cell: TableCell): boolean {
  const text = textOf(cell).replace(/\s/g, '');
  return typeof cell === 'number' || /^[+-]?\d[\d.,]*(?:lei|ron)?$/i.test(text);
}

/** A title over several columns stands in the first of them. */
function titleOver(upper: string[], lower: string[], column: number): string {
  let from = column;
  while (from > 0 && !upper[from] && lower[from] && lower[from - 1]) from -= 1;
  return upper[from] ?? '';
}

const isCif = /fiscal|cif|cui/;
const isPartnerCode = /cod partener|^cod intern$/;
/** "Sold inițial", "Sold creditor inițial", "Sold init. C", "SI", "SIC". */
const balanceHeaders = [
  { role: 'si', header: /sold(?:uri)? (?:(?:debit|credit)\w* )?init(?:ial|\b)|^si(?:[dc]| [dc]\w*)?$/ },
  { role: 'sf', header: /sold(?:uri)? (?:(?:debit|credit)\w* )?fin(?:al|\b)|^sf(?:[dc]| [dc]\w*)?$/ },
] as const;

/** Every column has one role at most, and each role goes to the first column that fits. */
function columnsOf(headers: string[]): Columns {
  const columns: Columns = { si: {}, sf: {} };
  headers.forEach((header, column) => {
    const isFree = (role: 'cif' | 'denumire' | 'cont' | 'cod') => columns[role] === undefined;
    if (isPartnerCode.test(header)) {
      if (isFree('cod')) columns.cod = column;
    } else if (isCif.test(header) && isFree('cif')) columns.cif = column;
    else if (/denumire|partener|nume/.test(header) && isFree('denumire')) columns.denumire = column;
    else if (addBalance(columns, header, column)) return;
    else if (/^(?!.*contractor).*cont/.test(header) && isFree('cont')) columns.cont = column;
  });
  if (columns.si.single === undefined && columns.sf.single === undefined) addOtherBalances(columns, headers);
  return columns;
}

function addBalance(columns: Columns, header: string, column: number): boolean {
  const found = balanceHeaders.find((one) => one.header.test(header));
  if (!found) return false;
  const balance = columns[found.role];
  const side = sideOf(header);
  if (balance.single !== undefined && !isOtherSide(balance, side)) return false;
  balance.single ??= column;
  if (side) balance[side] = column;
  return true;
}

/** "Sold" alone closes the period; of two, the first opens it. The two sides of a balance count as one. */
function addOtherBalances(columns: Columns, headers: string[]): void {
  const balances: BalanceColumns[] = [];
  for (const [column, header] of headers.entries()) {
    if (!/sold/.test(header) || /initial|final/.test(header)) continue;
    const side = sideOf(header);
    const last = balances.at(-1);
    if (last && side && isOtherSide(last, side)) last[side] = column;
    else balances.push({ single: column, ...(side && { [side]: column }) });
  }
  const [first, second] = balances;
  if (first && second) [columns.si, columns.sf] = [first, second];
  else if (first) columns.sf = first;
}

type Side = 'debit' | 'credit';

function isOtherSide({ debit, credit }: BalanceColumns, side: Side | null): boolean {
  return side === 'debit'
    ? credit !== undefined && debit === undefined
    : side === 'credit' && debit !== undefined && credit === undefined;
}

function sideOf(header: string): Side | null {
  const isDebit = /\bd(?:ebit\w*)?\b|^s[if]d\b/.test(header);
  const isCredit = /\bc(?:redit\w*)?\b|^s[if]c\b/.test(header);
  if (isDebit === isCredit) return null;
  return isDebit ? 'debit' : 'credit';
}
