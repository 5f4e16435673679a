import { extractValidRoCui } from '../../../contract/companyCodes.ts';
import { periodKindOf } from '../../../contract/declaredMonths.ts';
import {
  TIP_OPERATIE_LABELS,
  type D394FormData,
  type D394Information,
  type D394Operation,
  type D394Rates,
  type DerivedD394,
} from '../../../contract/generatedDeclarations.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { round2 } from '../../../contract/money.ts';
import { openBooks, type Books, type InvoiceKind } from '../books/index.ts';
import { findImport } from '../books/views/record.ts';
import { partnersOf, unknownPartner } from './bookedPartners.ts';
import { closingMonth, monthsWithin } from './coveredMonths.ts';
import { domesticTrade, type Scope } from './domesticTrade.ts';

export { TIP_OPERATIE_LABELS };

/**
 * What the import's invoices come to, by partner and VAT rate, and of several months those that are declared. Trade
 * within the Union stands in the D390.
 */
export async function generateD394FromSaft(importId: number, declared?: D394FormData): Promise<DerivedD394> {
  const file = await findImport(importId);
  if (!file) throw new Error('Import SAF-T negăsit');
  const books = openBooks(importId);
  const months = declared && monthsWithin(file, 'D394', periodOfForm(file, declared));
  const scope: Scope = { partners: null, tellsReverseCharge: true, months: months ?? null };
  const operations = [
    ...(await operationsOf(books, 'purchase', scope)),
    ...(await operationsOf(books, 'sales', scope)),
  ];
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
      nrParteneri: countPartners(operations),
    },
  };
}

const isPurchase = ({ tip }: D394Operation) => tip === 'A' || tip === 'AI' || tip === 'C';

function totalOf(operations: D394Operation[]) {
  const sum = (key: 'nrFact' | 'baza' | 'tva') =>
    operations.reduce((total, operation) => total + operation[key], 0);
  return { nrFact: sum('nrFact'), baza: sum('baza'), tva: sum('tva') };
}

/** Which months are declared, and as what: all of the import where the form does not say. */
export function periodOfForm(file: ImportRow, form: D394FormData) {
  return { ...closingMonth(file, form), tip_D394: form.tip_D394 || periodKindOf(file) };
}

async function operationsOf(books: Books, kind: InvoiceKind, scope: Scope): Promise<D394Operation[]> {
  const partnerOf = await partnersOf(books, kind);
  const operations = new Map<string, D394Operation & { invoices: Set<number> }>();
  for (const { partner, tip, cota, invoices, base, vat } of await domesticTrade(books, kind, scope)) {
    const { written, country, partener } = partnerOf(partner);
    const { cuiP, taraP } = codeToFile(written, country);
    const denP = partener === unknownPartner ? '' : partener.slice(0, 200);
    const tip_partener = detectTipPartener(cuiP);
    const key = [tip, tip_partener, cota, cuiP || denP].join('\0');
    let operation = operations.get(key);
    if (!operation) {
      const named = { tip, tip_partener, cota, cuiP, denP, ...(taraP && { taraP }) };
      operations.set(key, (operation = { ...named, nrFact: 0, baza: 0, tva: 0, invoices: new Set() }));
    }
    for (const invoice of invoices) operation.invoices.add(invoice);
    operation.baza += base;
    operation.tva += vat;
  }
  // Added first and rounded then: the other way round the declaration would leave the books leu by leu.
  return [...operations.values()]
    .map(({ invoices, baza, tva, ...named }) => ({
      ...named,
      nrFact: invoices.size,
      baza: lei(baza),
      tva: lei(tva),
    }))
    .filter(({ baza, tva }) => baza !== 0 || tva !== 0)
    .sort((a, b) => romanian.compare(a.denP, b.denP) || b.cota - a.cota);
}

const romanian = new Intl.Collator('ro');

/** Whole lei, halves away from zero; never minus zero. */
function lei(amount: number): number {
  return Math.sign(amount) * Math.round(Math.abs(round2(amount))) + 0;
}

/**
 * The first of a partner's codes that can be a company's or a person's; programs number partners without one by
 * themselves, and such numbers are nobody's outside.
 */
function codeToFile(written: readonly string[], country: string): { cuiP: string; taraP?: string } {
  const land = country.trim().toUpperCase() || 'RO';
  for (const code of written.map((one) => one.replace(/\s/g, ''))) {
    // Firms from abroad may be registered here.
    const romanian = land === 'RO' || /^(00|RO)\d/i.test(code) ? romanianCode(code) : null;
    if (romanian) return { cuiP: romanian };
    const foreign = land === 'RO' ? null : foreignCode(code, land);
    if (foreign) return { cuiP: foreign, taraP: land };
  }
  return { cuiP: '', ...(land !== 'RO' && { taraP: land }) };
}

/** The company's code alone, or the personal one: audit files write the kind of partner before either. */
function romanianCode(code: string): string | null {
  // Customers without a code are numbered behind 08, which at times looks like a company's.
  if (/^08/.test(code)) return null;
  const [, person] = /^(?:\d\d)?(?:RO)?([1-9]\d{12})$/i.exec(code) ?? [];
  return person ?? extractValidRoCui(code);
}

/** A code from abroad without the kind of partner and the country before it. */
function foreignCode(code: string, country: string): string | null {
  const letters = country === 'GR' || country === 'EL' ? '(?:GR|EL)' : country;
  const [, named] = new RegExp(`^(?:\\d{1,2})?${letters}(.*\\d.*)$`, 'i').exec(code) ?? [];
  return named?.slice(0, 13) ?? (/^\d{8,13}$/.test(code) ? code : null);
}

const isPerson = (code: string) => /^[1-9]\d{12}$/.test(code);

/** A person, who has a personal code, or a firm. */
function detectTipPartener(code: string): number {
  return isPerson(code) ? 3 : 1;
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
  facturiL: 0,
  bazaL: 0,
  tvaL: 0,
  facturiA: 0,
  bazaA: 0,
  tvaA: 0,
  facturiAI: 0,
  bazaAI: 0,
  tvaAI: 0,
  facturiV: 0,
  bazaV: 0,
  facturiC: 0,
  bazaC: 0,
  tvaC: 0,
  facturiN: 0,
  bazaN: 0,
};

/** The form has no VAT of the others. */
export function hasVat<Tip extends string>(tip: Tip): tip is Exclude<Tip, 'V' | 'N'> {
  return tip !== 'V' && tip !== 'N';
}

function informationOn(operations: D394Operation[]): D394Information {
  const partners = (type: number) => countPartners(operations.filter((one) => one.tip_partener === type));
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

function countPartners(operations: D394Operation[]): number {
  return new Set(operations.map(({ cuiP, denP }) => cuiP || denP)).size;
}
