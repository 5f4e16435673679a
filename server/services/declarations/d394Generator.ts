import { cuiCanonic } from '../../../contract/companyCodes.ts';
import {
  TIP_OPERATIE_LABELS,
  type D394Information,
  type D394Operation,
  type D394Rates,
  type DerivedD394,
} from '../../../contract/generatedDeclarations.ts';
import { round2 } from '../../../contract/money.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { openBooks, type Books, type InvoiceKind } from '../books/index.ts';
import { findImport } from '../books/views/record.ts';
import { isDomestic } from './d390Generator.ts';
import { d394TypeOf, ratesOfCodes } from './domesticTrade.ts';

export { TIP_OPERATIE_LABELS };

/** What the import's invoices come to, by partner and VAT rate. Trade within the Union stands in the D390. */
export async function generateD394FromSaft(importId: number): Promise<DerivedD394> {
  const file = await findImport(importId);
  if (!file) throw new Error('Import SAF-T negăsit');
  const books = openBooks(importId);
  const rateOf = await ratesOfCodes(books);
  const operations = merged([
    ...(await operationsOf(books, 'purchase', rateOf)),
    ...(await operationsOf(books, 'sales', rateOf)),
  ]);
  const sales = totalOf(operations.filter(({ tip }) => tip === 'L'));
  const purchases = totalOf(operations.filter(isPurchase));
  return {
    import: file,
    operations,
    rezumat1: byPartnerTypeAndRate(operations),
    informatii: informationOn(operations),
    totals: {
      totalOps: operations.length,
      totalPlata: sales.tva - purchases.tva,
      totalTvaCol: sales.tva,
      totalTvaDed: purchases.tva,
      totalFacturiL: sales.nrFact,
      totalFacturiA: purchases.nrFact,
      totalBazaL: sales.baza,
      totalBazaA: purchases.baza,
      nrParteneri: partnersOf(operations),
    },
  };
}

const isPurchase = ({ tip }: D394Operation) => tip === 'A' || tip === 'AI' || tip === 'C';

function totalOf(operations: D394Operation[]) {
  const sum = (key: 'nrFact' | 'baza' | 'tva') =>
    operations.reduce((total, operation) => total + operation[key], 0);
  return { nrFact: sum('nrFact'), baza: sum('baza'), tva: sum('tva') };
}

/** The members of the Union as this declaration names them: Greece goes by "GR". */
const EU_COUNTRIES: readonly string[] =
  'AT BE BG CZ CY DK EE DE GR FI FR IE IT LV LU LT MT NL PL PT SI SK ES SE HU HR'.split(' ');

async function operationsOf(
  books: Books,
  kind: InvoiceKind,
  rateOf: (taxCode: string) => number,
): Promise<D394Operation[]> {
  const [partners, invoices] =
    kind === 'purchase' ? [books.suppliers, books.purchases] : [books.customers, books.sales];
  const [names, countries] = [await partners.names(), await partners.countries()];
  const [codes, vatNumbers] = [await partners.codes(), await partners.vatNumbers()];
  const operations = (await invoices.byPartner((taxCode) => taxCode)).flatMap((sum): D394Operation[] => {
    const { partner, part: taxCode } = sum;
    const country = countries.get(partner)?.trim().toUpperCase() || 'RO';
    const isRomanian = country === 'RO';
    const tip = d394TypeOf(kind, taxCode);
    if (partner === '' || !tip) return [];
    // Exports stand in neither declaration.
    const isAbroad = kind === 'sales' || EU_COUNTRIES.includes(country);
    if (!isRomanian && isAbroad && !isDomestic(taxCode, sum.vat)) return [];
    const [baza, tva] = [lei(sum.base), lei(sum.vat)];
    if (baza === 0 && tva === 0) return [];
    const code = (codes.get(partner) ?? vatNumbers.get(partner) ?? partner).replace(/\s/g, '');
    // Firms from abroad may be registered here.
    const hasRomanianCode = isRomanian || /^(00|RO)\d/i.test(code);
    const cuiP = hasRomanianCode ? romanianCode(code) : cleanCui(code);
    return [
      {
        tip,
        tip_partener: detectTipPartener(cuiP),
        cota: rateOf(taxCode),
        cuiP,
        denP: decodeXmlReferences(names.get(partner) ?? '').slice(0, 200),
        ...(hasRomanianCode ? {} : { taraP: country }),
        nrFact: sum.invoices.size,
        baza,
        tva,
      },
    ];
  });
  return operations.sort((a, b) => romanian.compare(a.denP, b.denP) || b.cota - a.cota);
}

const romanian = new Intl.Collator('ro');

/** Whole lei, halves away from zero; never minus zero. */
function lei(amount: number): number {
  return Math.sign(amount) * Math.round(Math.abs(round2(amount))) + 0;
}

/** The company's code alone, or the personal one: audit files write the kind of partner before either. */
function romanianCode(code: string): string {
  return cuiCanonic(code.replace(/^\d\d(?=RO\d)/i, '')).replace(/^\d\d(?=[1-8]\d{12}$)/, '');
}

/** A code from abroad without the kind of partner and the country before it. */
function cleanCui(code: string): string {
  return code
    .replace(/^\d{1,2}(?=[a-z]{2})/i, '')
    .replace(/^[a-z]{2}/i, '')
    .slice(0, 13);
}

/** A person, who has a personal code, or a firm. */
function detectTipPartener(code: string): number {
  return /^[1-8]\d{12}$/.test(code) ? 3 : 1;
}

function merged(operations: D394Operation[]): D394Operation[] {
  const byPartner = new Map<string, D394Operation>();
  for (const operation of operations) {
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
  ...{ facturiAI: 0, bazaAI: 0, tvaAI: 0 },
  ...{ facturiV: 0, bazaV: 0 },
  ...{ facturiC: 0, bazaC: 0, tvaC: 0 },
  ...{ facturiN: 0, bazaN: 0 },
};

/** The form has no VAT of the others. */
export function hasVat<Tip extends string>(tip: Tip): tip is Exclude<Tip, 'V' | 'N'> {
  return tip !== 'V' && tip !== 'N';
}

function informationOn(operations: D394Operation[]): D394Information {
  const partners = (type: number) => partnersOf(operations.filter((one) => one.tip_partener === type));
  const vatByRate = (counted: D394Operation[]) => {
    const byRate: Record<number, number> = {};
    for (const { cota, tva } of counted) byRate[cota] = (byRate[cota] ?? 0) + tva;
    return byRate;
  };
  const [sales, purchases] = [operations.filter(({ tip }) => tip === 'L'), operations.filter(isPurchase)];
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
    nrFacturi: totalOf([...sales, ...purchases]).nrFact,
    nrFacturiL_PF: 0,
    nrFacturiLS_PF: 0,
    val_LS_PF: 0,
    solicit: 0,
    tvaCol: vatByRate(sales),
    tvaDed: vatByRate(purchases),
  };
}

function partnersOf(operations: D394Operation[]): number {
  return new Set(operations.map(({ cuiP }) => cuiP)).size;
}
