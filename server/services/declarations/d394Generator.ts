import { cuiCanonic } from '../../../contract/companyCodes.ts';
import {
  TIP_OPERATIE_LABELS,
  type D394Information,
  type D394Operation,
  type D394Rates,
  type D394Type,
  type DerivedD394,
} from '../../../contract/generatedDeclarations.ts';
import { round2 } from '../../../contract/money.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { CASH_VAT_CODES, isReverseCharge } from '../../data/taxCodes.ts';
import {
  invoiceTables,
  openBooks,
  prefixCondition,
  signedAmount,
  type Books,
  type InvoiceKind,
} from '../books/index.ts';
import { findImport } from '../books/views/record.ts';
import { VAT_ACCOUNTS } from './d390Generator.ts';
import { ratesOfCodes } from './declarationComparison.ts';

export { TIP_OPERATIE_LABELS };

/** What the import's invoices come to, by partner and VAT rate. Trade within the Union stands in the D390. */
export async function generateD394FromSaft(importId: number): Promise<DerivedD394> {
  const file = await findImport(importId);
  if (!file) throw new Error('Import SAF-T negăsit');
  const books = openBooks(importId);
  const rateOf = await ratesOfCodes(books);
  const purchases = await operationsOf(books, 'purchase', rateOf);
  const operations = merged([...purchases, ...(await operationsOf(books, 'sales', rateOf))]);
  const baseAt = (isMeant: (taxCode: string) => boolean) =>
    purchases.reduce((total, { taxCode, baza }) => total + (isMeant(taxCode) ? baza : 0), 0);
  const sum = (tips: string, key: 'nrFact' | 'baza' | 'tva') =>
    operations.reduce((total, operation) => total + (tips.includes(operation.tip) ? operation[key] : 0), 0);
  const [collected, deductible] = [sum('L', 'tva'), sum('AC', 'tva')];
  return {
    import: file,
    operations,
    rezumat1: byPartnerTypeAndRate(operations),
    informatii: informationOn(operations),
    totals: {
      totalOps: operations.length,
      totalPlata: collected - deductible,
      totalTvaCol: collected,
      totalTvaDed: deductible,
      totalFacturiL: sum('L', 'nrFact'),
      totalFacturiA: sum('AC', 'nrFact'),
      totalBazaL: sum('L', 'baza'),
      totalBazaA: sum('AC', 'baza'),
      nrParteneri: partnersOf(operations),
    },
    deMutat: { AI: baseAt((taxCode) => CASH_VAT_CODES.has(taxCode)), C: baseAt(isReverseCharge) },
  };
}

/** The members of the Union as this declaration names them: Greece goes by "GR". */
const EU_COUNTRIES: readonly string[] =
  'AT BE BG CZ CY DK EE DE GR FI FR IE IT LV LU LT MT NL PL PT SI SK ES SE HU HR'.split(' ');

type OperationAtCode = D394Operation & { taxCode: string };

async function operationsOf(
  books: Books,
  kind: InvoiceKind,
  rateOf: (taxCode: string) => number | null,
): Promise<OperationAtCode[]> {
  const partners = kind === 'purchase' ? books.suppliers : books.customers;
  const [names, countries] = [await partners.names(), await partners.countries()];
  const [codes, vatNumbers] = [await partners.codes(), await partners.vatNumbers()];
  return (await invoicedAtCodes(books, kind)).flatMap((invoiced): OperationAtCode[] => {
    const { partner, taxCode, invoices } = invoiced;
    const country = countries.get(partner)?.trim().toUpperCase() || 'RO';
    const isRomanian = country === 'RO';
    // Exports stand in neither declaration.
    if (!isRomanian && (kind === 'sales' || EU_COUNTRIES.includes(country))) return [];
    const [baza, tva] = [lei(invoiced.base), lei(invoiced.vat)];
    if (baza === 0 && tva === 0) return [];
    const code = codes.get(partner) ?? vatNumbers.get(partner) ?? partner;
    const cuiP = isRomanian ? romanianCode(code) : cleanCui(code);
    return [
      {
        taxCode,
        tip: kind === 'sales' ? 'L' : 'A',
        tip_partener: detectTipPartener(cuiP),
        cota: normCota(rateOf(taxCode)),
        cuiP,
        denP: decodeXmlReferences(names.get(partner) ?? '').slice(0, 200),
        ...(isRomanian ? {} : { taraP: country }),
        nrFact: invoices.size,
        baza,
        tva,
      },
    ];
  });
}

interface Invoiced {
  partner: string;
  taxCode: string;
  invoices: Set<number>;
  /** The first line, by which they are ordered. */
  first: number;
  base: number;
  vat: number;
}

async function invoicedAtCodes(books: Books, kind: InvoiceKind): Promise<Invoiced[]> {
  const { invoices, lines, partner } = invoiceTables[kind];
  const sums = new Map<string, Invoiced>();
  for await (const rows of books.slices<Omit<Invoiced, 'invoices'> & { invoice: number }>({
    select: `line.invoice_id AS invoice, invoice.${partner} AS partner, COALESCE(line.tax_code, '') AS taxCode,
      MIN(line.id) AS first,
      SUM(CASE WHEN ${prefixCondition('line.account_id', VAT_ACCOUNTS)} THEN 0
        ELSE ${signedAmount(kind, 'amount')} END) AS base,
      SUM(${signedAmount(kind, 'tax_amount')}) AS vat`,
    from: lines,
    join: `JOIN ${invoices} invoice ON invoice.id = line.invoice_id`,
    where: `invoice.${partner} <> ''`,
    groupBy: `line.invoice_id, invoice.${partner}, line.tax_code`,
  })) {
    for (const { invoice, ...row } of rows) {
      const key = `${row.partner}\0${row.taxCode}`;
      const known = sums.get(key);
      if (!known) {
        sums.set(key, { ...row, invoices: new Set([invoice]) });
        continue;
      }
      known.invoices.add(invoice);
      known.first = Math.min(known.first, row.first);
      known.base += row.base;
      known.vat += row.vat;
    }
  }
  return [...sums.values()].sort((a, b) => a.first - b.first);
}

/** The rates of the form. Of two that are equally near the first counts. */
const VALID_COTE = [0, 5, 9, 19, 11, 20, 21, 24];

export function normCota(percentage: number | null): number {
  const rate = Math.round(percentage ?? 0);
  const distance = (one: number) => Math.abs(one - rate);
  return VALID_COTE.reduce((nearest, one) => (distance(one) < distance(nearest) ? one : nearest));
}

/** Whole lei, halves away from zero; never minus zero. */
function lei(amount: number): number {
  return Math.sign(amount) * Math.round(Math.abs(round2(amount))) + 0;
}

/** The company's code alone, or the personal one: audit files write the kind of partner before either. */
function romanianCode(code: string): string {
  return cuiCanonic(code.trim().replace(/^\d\d(?=RO\d)/i, '')).replace(/^\d\d(?=[1-8]\d{12}$)/, '');
}

/** A code from abroad without the kind of partner and the country before it. */
function cleanCui(code: string): string {
  return code
    .trim()
    .replace(/^\d{1,2}(?=[a-z]{2})/i, '')
    .replace(/^[a-z]{2}/i, '')
    .slice(0, 13);
}

/** A person, who has a personal code, or a firm. */
function detectTipPartener(code: string): number {
  return /^[1-8]\d{12}$/.test(code) ? 3 : 1;
}

function merged(operations: OperationAtCode[]): D394Operation[] {
  const byPartner = new Map<string, D394Operation>();
  for (const { taxCode: _, ...operation } of operations) {
    const { tip, tip_partener, cota, cuiP, nrFact, baza, tva } = operation;
    const key = [tip, tip_partener, cota, cuiP].join(' ');
    const known = byPartner.get(key);
    if (!known) {
      byPartner.set(key, operation);
      continue;
    }
    known.nrFact += nrFact;
    known.baza += baza;
    known.tva += tva;
  }
  return [...byPartner.values()];
}

function byPartnerTypeAndRate(operations: D394Operation[]): D394Rates[] {
  const entries = new Map<string, D394Rates>();
  for (const { tip, tip_partener, cota, nrFact, baza, tva } of operations) {
    const key = `${tip_partener} ${cota}`;
    let entry = entries.get(key);
    if (!entry) entries.set(key, (entry = { tip_partener, cota, ...noFigures }));
    entry[`facturi${tip}`] += nrFact;
    entry[`baza${tip}`] += baza;
    if (hasVat(tip)) entry[`tva${tip}`] += tva;
  }
  return [...entries.values()];
}

const noFigures = {
  ...{ facturiL: 0, bazaL: 0, tvaL: 0 },
  ...{ facturiA: 0, bazaA: 0, tvaA: 0 },
  ...{ facturiV: 0, bazaV: 0 },
  ...{ facturiC: 0, bazaC: 0, tvaC: 0 },
  ...{ facturiN: 0, bazaN: 0 },
};

/** The form has no VAT of the others. */
export function hasVat(tip: D394Type): tip is Exclude<D394Type, 'V' | 'N'> {
  return tip !== 'V' && tip !== 'N';
}

function informationOn(operations: D394Operation[]): D394Information {
  const partners = (type: number) => partnersOf(operations.filter((one) => one.tip_partener === type));
  const vat = (tips: string) => {
    const byRate: Record<number, number> = {};
    for (const { tip, cota, tva } of operations) {
      if (tips.includes(tip)) byRate[cota] = (byRate[cota] ?? 0) + tva;
    }
    return byRate;
  };
  return {
    nrCui1: partners(1),
    nrCui2: partners(2),
    nrCui3: partners(3),
    nrCui4: partners(4),
    nr_BF_i1: 0,
    incasari_i1: 0,
    incasari_i2: 0,
    nrFacturi_terti: 0,
    nrFacturi_benef: 0,
    nrFacturi: operations.reduce((sum, { tip, nrFact }) => sum + ('LAC'.includes(tip) ? nrFact : 0), 0),
    nrFacturiL_PF: 0,
    nrFacturiLS_PF: 0,
    val_LS_PF: 0,
    solicit: 0,
    tvaCol: vat('L'),
    tvaDed: vat('AC'),
  };
}

function partnersOf(operations: D394Operation[]): number {
  return new Set(operations.map(({ cuiP }) => cuiP)).size;
}
