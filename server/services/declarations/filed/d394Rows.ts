import { hasVat, type D394PartnerKind, type D394Type } from '../../../../contract/d394Form.ts';
import type { Months } from '../../../../contract/declaredMonths.ts';
import type { D394FormData, D394LeftOut, D394Operation } from '../../../../contract/generatedDeclarations.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { callerGone } from '../../../base/outside/outsideService.ts';
import { askingAhead } from '../../../base/work/places.ts';
import { getDatabase } from '../../../config/database.ts';
import {
  foreignVatCodes,
  isFromAbroad,
  isSoldToUnion,
  isTaxedHere,
  taxCodes,
} from '../../../data/taxCodes.ts';
import { romanianDate } from '../../../utils/clock.ts';
import { addTo, groupedBy, placeholders } from '../../../utils/lists.ts';
import { inTurns, slicesInTurns, sortedInTurns } from '../../../utils/longLists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import {
  invoiceTables,
  openBooks,
  prefixCondition,
  type Books,
  type InvoiceKind,
} from '../../books/index.ts';
import { wholeEitherWay as lei } from '../../statements/statementRows.ts';
import { isVatLeftOut } from '../booked/chargedVat.ts';
import { invoicedTrade, type InvoicedTrade } from '../booked/domesticTrade.ts';
import { paysVatOn, registrationsOn } from '../booked/registeredPartners.ts';
import { strangeVat, unknownRate } from '../booked/uncodedVat.ts';
import { mendPartners } from './d390Generator.ts';
import { goodsOf } from './d394Goods.ts';
import { invoiceCounts, type InvoicedPart } from './d394InvoiceCounts.ts';
import { formPartnersOf, type FormPartner } from './formPartners.ts';

/** Turns an import's trade into the rows of a D394: who the partners are, and what has a place in the form. */

export interface D394Rows {
  operations: D394Operation[];
  leftOut: D394LeftOut[];
  posibilImport: D394LeftOut[];
  neverificati: { cuiP: string; denP: string }[];
  /** Partners who cannot be declared as the import knows them, and what to do: whole sentences. */
  piedici: string[];
}

interface Wanted {
  months: Months | null;
  /** The period's first and last: of the last the tax authority is asked. */
  days: { first: string; last: string };
  /** Whether the firm is on cash VAT itself: then the codes of its purchases say nothing of the supplier. */
  onCashVat: boolean;
  /** The class of the firm's own activity. */
  activity?: string;
  /** What the user has chosen, by the keys of rows. */
  choices: NonNullable<D394FormData['alegeri']>;
}

export async function rowsOfForm(books: Books, wanted: Wanted): Promise<D394Rows> {
  const whole = await tradeOf(books, wanted.months);
  const turned = await turnedWithin(whole, wanted.days);
  const trade = turned.size > 0 ? await tradeOf(books, wanted.months, turned) : whole;
  await nameUnlisted(trade, wanted.days.last);
  const standing = await standingOf(trade, wanted);
  const imported = await importedGoods(books, trade);
  const rows = new Map<string, Row>();
  const leftOut = new Map<string, Traded[]>();
  const piedici = new Set<string>();
  await inTurns(trade, (one) => {
    const isImport = imported.has(one) && wanted.choices[keyOfImport(one)] === 'import';
    const place = isImport ? null : placeOf(one, standing, wanted.choices);
    if (!place) return addTo(leftOut, isImport ? keyOfImport(one) : keyOfLeftOut(one), one);
    if (place.piedica) piedici.add(`„${one.who.name}” ${place.piedica}`);
    const row = rowOf(one, place);
    const known = rows.get(row.key);
    if (known) {
      known.baza += row.baza;
      known.tva += row.tva;
      known.parts.push(...row.parts);
    } else rows.set(row.key, row);
  });
  for (const sentence of await withoutRate(trade)) piedici.add(sentence);
  const all = [...rows.values()];
  return {
    operations: [
      ...(await finished(books, 'purchase', all, wanted)),
      ...(await finished(books, 'sales', all, wanted)),
    ],
    leftOut: await sortedInTurns(
      Array.from(leftOut, leftOutOf).filter(({ baza }) => baza !== 0),
      byName,
    ),
    posibilImport: await sortedInTurns(Array.from(groupedBy([...imported], keyOfImport), leftOutOf), byName),
    neverificati: await sortedInTurns(standing.silent, byName),
    piedici: piedici.size > 0 ? [...piedici, mendPartners] : [],
  };
}

/**
 * Of a large shop's customers the tax authority tells in minutes. They are asked for before the declaration is made:
 * what is read here to know them is let go, and read again once their answers are kept for the day.
 */
export async function askOfPartners(
  importId: number,
  { months, days }: Pick<Wanted, 'months' | 'days'>,
): Promise<void> {
  const question = [romanianDate(), days.first, days.last].join(' ');
  if (askedOf.get(importId) === question) return;
  const codes = codesOf(doubtfulIn(await tradeOf(openBooks(importId), months)));
  const registrations = await askingAhead(() => registrationsOn(days.last, codes), callerGone());
  // Of some it never tells. One call more is soon made.
  if (codes.length - registrations.size <= 100) askedOf.set(importId, question);
}

/** By import, for which days and when all of its partners were known. */
const askedOf = new Map<number, string>();

type Traded = InvoicedTrade & {
  kind: InvoiceKind;
  who: FormPartner;
  /** Whether the invoices show VAT: that follows from their rate proves nobody registered. */
  showsVat: boolean;
};

/** The invoices of some partners day by day. */
async function tradeOf(
  books: Books,
  months: Months | null,
  byDay: ReadonlySet<string> = new Set(),
): Promise<Traded[]> {
  const all: Traded[] = [];
  for (const kind of ['purchase', 'sales'] as const) {
    const whoIs = await formPartnersOf(books, kind);
    const isShown = !(await isVatLeftOut(books, kind));
    const scope = { partners: null, hasNameless: true, tellsReverseCharge: true, months };
    const trade = await invoicedTrade(books, kind, scope, byDay);
    await inTurns(trade, (one) => {
      const showsVat = isShown && round2(one.vat) !== 0;
      all.push({ ...one, kind, who: whoIs(one.partner), showsVat });
    });
  }
  return all;
}

/** Some programs list only the partners who have a balance: the tax authority knows the names of the others. */
async function nameUnlisted(trade: Traded[], day: string): Promise<void> {
  const unlisted = trade.filter(({ who, partner }) => who.name === partner && who.filed?.of === 'company');
  const registrations = await registrationsOn(day, codesOf(unlisted));
  for (const { who } of unlisted) who.name = registrations.get(who.id)?.name || who.name;
}

/** With companies that may not be registered for VAT: who charges it on all that he sells need not be asked. */
function doubtfulIn(trade: Traded[]): Traded[] {
  return trade.filter(
    ({ kind, tip, showsVat, who, isDomestic }) =>
      isDomestic &&
      who.filed?.of === 'company' &&
      (kind === 'sales' ? tip !== 'V' : tip !== 'C' && !showsVat),
  );
}

const codesOf = (trade: Traded[]) => [...new Set(trade.map(({ who }) => who.id))];

/** Who joined or left VAT within the period, as the import names him. */
async function turnedWithin(trade: Traded[], { first, last }: Wanted['days']): Promise<ReadonlySet<string>> {
  const doubtful = doubtfulIn(trade);
  const registrations = await registrationsOn(last, codesOf(doubtful));
  const isWithin = (day: string) => first < day && day <= last;
  const turned = doubtful.filter(({ who }) =>
    registrations.get(who.id)?.periods.some(({ from, to }) => isWithin(from) || isWithin(to)),
  );
  return new Set(turned.map(({ partner }) => partner));
}

/** Who is registered, and who is on cash VAT. */
interface Standing {
  hasChargedVat: (one: Traded) => boolean;
  isRegistered: (one: Traded) => boolean;
  isFromCashVat: (one: Traded) => boolean;
  /** Of whom the tax authority told nothing, although it mattered. */
  silent: { cuiP: string; denP: string }[];
}

async function standingOf(trade: Traded[], { days, onCashVat }: Wanted): Promise<Standing> {
  // Who joined or left VAT within the period has proved it for these days alone.
  const dayOf = ({ who, day }: Traded) => `${day} ${who.id}`;
  const charging = new Set(
    trade.flatMap((one) => ((one.tip === 'A' || one.tip === 'AI') && one.showsVat ? dayOf(one) : [])),
  );
  const hasChargedVat = (one: Traded) => charging.has(dayOf(one));
  // Nobody else charges VAT, or leaves it to the buyer.
  const isProved = (one: Traded) =>
    one.tip === 'V' || one.tip === 'C' || (one.kind === 'purchase' && hasChargedVat(one));
  const companies = trade.filter(({ isDomestic, who }) => isDomestic && who.filed?.of === 'company');
  const doubtful = companies.filter((one) => !isProved(one));
  const asked = onCashVat ? companies.filter((one) => one.kind === 'purchase' || !isProved(one)) : doubtful;
  const codes = new Set(asked.map(({ who }) => who.id));
  const registrations = await registrationsOn(days.last, [...codes]);
  const silent = new Map(
    doubtful.flatMap(({ who }) =>
      registrations.has(who.id) ? [] : [[who.id, { cuiP: who.id, denP: who.name }]],
    ),
  );
  return {
    hasChargedVat,
    isRegistered: (one) => {
      const registration = registrations.get(one.who.id);
      return isProved(one) || !registration || paysVatOn(one.day, registration);
    },
    isFromCashVat: ({ tip, who }) =>
      onCashVat ? registrations.get(who.id)?.isOnCashVat === true : tip === 'AI',
    silent: [...silent.values()],
  };
}

interface Place {
  tip: D394Type;
  partner: D394PartnerKind;
  /** What the import lacks for such a row. */
  piedica?: string;
}

/** Under which type and for which kind of partner something is declared; null for what has no place in the form. */
function placeOf(one: Traded, standing: Standing, choices: Wanted['choices']): Place | null {
  const { kind, tip, cota, who, isDomestic } = one;
  if (!tip || !isDomestic || one.code === unknownRate) return null;
  const partner = detectTipPartener(one, standing);
  const asRegistered = (type: D394Type, deed: string): Place => ({
    tip: type,
    partner: 1,
    ...(who.filed?.of !== 'company' && { piedica: `${deed}, dar nu are un cod fiscal românesc valid.` }),
  });
  if (kind === 'sales') {
    if (tip === 'V') return asRegistered('V', 'a primit facturi cu taxare inversă');
    return tip === 'L' && cota === 0 ? null : { tip, partner };
  }
  if (tip === 'C') {
    const piedica =
      'v-a facturat fără TVA, pe care îl datorați în locul lui, dar nu are un cod fiscal valid.';
    return { tip, partner, ...(partner === 2 && { piedica }) };
  }
  if (tip === 'N') return { tip, partner: 2 };
  const purchase = standing.isFromCashVat(one) ? 'AI' : 'A';
  if (cota > 0 && standing.hasChargedVat(one)) {
    const place = asRegistered(purchase, 'v-a facturat TVA');
    return place.piedica && isFromOutside(who)
      ? { ...place, piedica: `${place.piedica} ${codesOfImports}` }
      : place;
  }
  if (!who.isRomanian) return null;
  if (partner === 2) return { tip: 'N', partner };
  if (cota > 0) return { tip: purchase, partner };
  return choices[keyOfLeftOut(one)] === 'AS' ? { tip: 'AS', partner } : null;
}

const isFromOutside = ({ isRomanian, isFromUnion }: FormPartner) => !isRomanian && !isFromUnion;

const codesOfImports =
  'Bunurile importate au codul de taxă 3012xx, iar serviciile pentru care datorați TVA, 3005xx.';

/** 1 registered here, 2 not registered or without a code, 3 from another member state, 4 from outside the Union. */
function detectTipPartener(one: Traded, { isRegistered }: Standing): D394PartnerKind {
  const { filed, isFromUnion } = one.who;
  if (filed?.of === 'company') return isRegistered(one) ? 1 : 2;
  if (filed?.of === 'abroad') return isFromUnion ? 3 : 4;
  return 2;
}

interface Row extends Omit<D394Operation, 'nrFact'> {
  kind: InvoiceKind;
  partner: string;
  parts: InvoicedPart[];
}

function rowOf(one: Traded, { tip, partner: tip_partener }: Place): Row {
  const { kind, who, code, invoices, base, vat } = one;
  const isNameless = tip_partener === 2 && !['company', 'person'].includes(who.filed?.of ?? '');
  const cuiP = isNameless ? '' : (who.filed?.code ?? '');
  const place = isNameless ? { taraP: who.taraP, judP: who.judP } : {};
  const cota = hasVat(tip) ? one.cota : 0;
  return {
    key: [tip, tip_partener, cota, cuiP || [who.name, ...Object.values(place)].join(' ')].join(' '),
    kind,
    partner: who.id,
    tip,
    tip_partener,
    cota,
    cuiP,
    denP: who.name.slice(0, 200),
    ...place,
    baza: base,
    // Invoices under reverse charge may leave out what the buyer owes.
    tva: tip === 'C' && round2(vat) === 0 ? (base * cota) / 100 : vat,
    parts: [{ code, invoices }],
  };
}

/** The rows of one side as the form has them: rounded, with the number of invoices, and what was traded. */
async function finished(
  books: Books,
  kind: InvoiceKind,
  all: Row[],
  { activity, choices }: Wanted,
): Promise<D394Operation[]> {
  const rows = all.filter((row) => row.kind === kind);
  const counts = await invoiceCounts(books, kind, rows);
  const goods = await goodsOf(books, kind, rows.filter(hasGoods), { activity, choices });
  const operations: D394Operation[] = [];
  await inTurns(rows, ({ kind: _, partner: __, parts: ___, ...row }) => {
    const bunuri = goods.get(row.key);
    // Added first and rounded then: the other way round the declaration would leave the books leu by leu.
    const [baza, tva] = [lei(row.baza), hasVat(row.tip) ? lei(row.tva) : 0];
    if (baza === 0 && tva === 0) return;
    operations.push({
      ...row,
      ...(row.tip === 'N' && { tip_document: Number(choices[row.key]) || (isPerson(row) ? 2 : 1) }),
      nrFact: counts.get(row.key) ?? 0,
      baza,
      tva,
      ...(bunuri && { bunuri }),
    });
  });
  return sortedInTurns(operations, (a, b) => byName(a, b) || b.cota - a.cota);
}

const isPerson = ({ cuiP }: Pick<Row, 'cuiP'>) => cuiP === '' || cuiP.length === 13;

const hasGoods = (row: Row) =>
  (row.tip_partener === 1 && (row.tip === 'C' || row.tip === 'V')) || (row.tip === 'N' && isPerson(row));

/** Goods from outside the Union whose VAT is booked as if the supplier had charged it: the customs did. */
async function importedGoods(books: Books, trade: Traded[]): Promise<ReadonlySet<Traded>> {
  const doubtful = trade.filter(
    ({ kind, tip, cota, showsVat, who, isDomestic }) =>
      kind === 'purchase' &&
      isDomestic &&
      (tip === 'A' || tip === 'AI') &&
      cota > 0 &&
      showsVat &&
      isFromOutside(who) &&
      who.filed?.of !== 'company',
  );
  const ofGoods = new Set<number>();
  if (doubtful.length > 0) {
    for await (const rows of books.purchases.slices<{ invoice: number }>({
      select: 'line.invoice_id AS invoice',
      where: prefixCondition('line.account_id', ['21', '22', '3']),
      groupBy: 'line.invoice_id',
    })) {
      for (const { invoice } of rows) ofGoods.add(invoice);
    }
  }
  return new Set(doubtful.filter(({ invoices }) => [...invoices].some((invoice) => ofGoods.has(invoice))));
}

const keyOfImport = ({ who }: Traded) => `purchase import? ${who.id}`;

/** Invoices that have VAT without a code, at no rate that there is: a sentence for each. */
async function withoutRate(trade: Traded[]): Promise<string[]> {
  const found = trade.filter(({ code, isDomestic }) => code === unknownRate && isDomestic);
  const sentences: string[] = [];
  for (const kind of ['purchase', 'sales'] as const) {
    const nameOf = new Map<number, string>();
    for (const one of found) {
      if (one.kind === kind) for (const invoice of one.invoices) nameOf.set(invoice, one.who.name);
    }
    for await (const ids of slicesInTurns(nameOf.keys())) {
      const rows = await getDatabase().all<{ id: number; number: string }>(
        `SELECT id, invoice_no AS number FROM ${invoiceTables[kind].invoices} WHERE id IN (${placeholders(ids)})`,
        ids,
      );
      const numbers = new Map(rows.map(({ id, number }) => [id, number]));
      for (const id of ids) {
        const partner = `${kind === 'sales' ? 'către' : 'de la'} „${nameOf.get(id)}”`;
        sentences.push(
          `Factura „${decodeXmlReferences(numbers.get(id) ?? '')}” ${partner} are TVA fără cod de taxă, la nicio cotă cunoscută.`,
        );
      }
    }
  }
  return sentences;
}

const keyOfLeftOut = (one: Traded) => [one.kind, reasonOf(one), one.who.id].join(' ');

function leftOutOf([key, trade]: [string, Traded[]]): D394LeftOut {
  const [first] = trade as [Traded, ...Traded[]];
  const { kind, who } = first;
  const invoices = new Set(trade.flatMap((one) => [...one.invoices]));
  return {
    key,
    motiv: reasonOf(first),
    fel: kind === 'sales' ? 'vanzari' : 'achizitii',
    cuiP: who.filed?.code ?? '',
    denP: who.name,
    nrFact: invoices.size,
    baza: lei(sumOf(trade, 'base')),
    poateFiAS:
      kind === 'purchase' &&
      who.isRomanian &&
      who.filed?.of === 'company' &&
      trade.some((one) => one.isDomestic),
  };
}

function reasonOf(one: Traded): D394LeftOut['motiv'] {
  const { kind, code, who } = one;
  if (!one.isRegistered) return 'neinregistrat';
  if (code === unknownRate) return 'faraCota';
  // Services that are exempt where they are taxed have no place in the D390 either.
  if (/^(3\d8303|310306)$/.test(code)) return 'scutite';
  if (code === strangeVat) return who.isRomanian ? 'faraCod' : 'altStat';
  if (foreignVatCodes.includes(code) || /^31030[45]$/.test(code)) return 'altStat';
  if (code === '310313' || (kind === 'purchase' && /^3.(12|06)/.test(code))) return 'import';
  if (kind === 'purchase' && isFromOutside(who)) {
    if (isTaxedHere(code)) return 'import';
    if (!taxCodes.has(code) && round2(one.vat) !== 0) return 'altStat';
  }
  // The D390 goes by the partner's country, too.
  if (isSoldToUnion(code) || (kind === 'purchase' && isFromAbroad(code))) {
    return who.isFromUnion ? 'ue' : 'codUe';
  }
  return who.isFromUnion && !taxCodes.has(code) ? 'ue' : 'scutite';
}

const romanian = new Intl.Collator('ro');
const byName = (a: { denP: string }, b: { denP: string }) => romanian.compare(a.denP, b.denP);
