/*
 * Sorts the invoiced trade of an import into the rows of a D394, and into a list of what is left
 * out with the reason. Both sides are read first, because who charged VAT on any purchase decides
 * how a partner is treated everywhere. The register is then asked about companies, each piece of
 * trade is placed or left, and the rows are finished for purchases and sales apart. Amounts stay
 * unrounded until then, and an invoice that fell into several rows is counted in one of them.
 * Obstacles are gathered as sentences on the way and do not stop the work.
 */
import { countyIn, hasVat, type D394PartnerKind, type D394Type } from '../../../contract/d394Form.ts';
import type { Months } from '../../../contract/declaredMonths.ts';
import type { D394FormData, D394LeftOut, D394Operation } from '../../../contract/generatedDeclarations.ts';
import { taxCodes } from '../../data/taxCodes.ts';
import { addTo, placeholders, slicesOf } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import type { Books, InvoiceKind } from '../books/index.ts';
import { partnerTexts } from '../books/partners.ts';
import { partnersOf, unknownPartner } from './bookedPartners.ts';
import { goodsOf } from './d394Goods.ts';
import { lei } from './declarationXml.ts';
import { invoicedTrade, type InvoicedTrade } from './domesticTrade.ts';
import { registrationsOn, type Registration } from './registeredPartners.ts';

/** What turns an import's trade into the rows of a D394: who the partners are, and what has a place in the form. */

export interface D394Rows {
  operations: D394Operation[];
  leftOut: D394LeftOut[];
  neverificati: { cuiP: string; denP: string }[];
  /** Suppliers and customers who cannot be declared as they are known: whole sentences. */
  piedici: string[];
}

interface Wanted {
  months: Months | null;
  /** On which partners are registered or not. */
  day: string;
  /** Whether the firm is on cash VAT itself: then the codes of its purchases say nothing of the supplier. */
  onCashVat: boolean;
  choices: NonNullable<D394FormData['alegeri']>;
}

export async function rowsOfForm(books: Books, wanted: Wanted): Promise<D394Rows> {
  const scope = { partners: null, hasNameless: true, tellsReverseCharge: true, months: wanted.months };
  const [purchases, sales] = [await tradeOf('purchase'), await tradeOf('sales')];
  const all = [...purchases, ...sales];
  // Needs all purchases before any trade is placed: one purchase with VAT marks the partner for
  // the rest of his trade too. VAT that rounds to 0.00 proves nothing.
  const chargedVat = new Set(
    purchases.flatMap(({ who, tip, vat }) => (hasCharged(tip) && round2(vat) !== 0 ? who.id : [])),
  );

  /** Whether a company must be registered, whatever the register says: nobody else charges VAT or leaves it to the buyer. */
  const isProved = ({ kind, tip, who }: Traded) =>
    tip === 'V' || tip === 'C' || (kind === 'purchase' && chargedVat.has(who.id));
  // Companies already proved to be registered need no answer from the register, except suppliers
  // of a firm on cash VAT: isFromCashVat still has to know whether they are on it as well.
  const asked = all.filter(
    (one) =>
      one.isDomestic &&
      one.who.filed?.of === 'company' &&
      (!isProved(one) || (wanted.onCashVat && one.kind === 'purchase')),
  );
  const registrations = await registrationsOn(wanted.day, codesOf(asked));
  const registrationOf = ({ filed }: Partner): Registration | undefined =>
    filed?.of === 'company' ? registrations.get(filed.code) : undefined;

  // The functions further down fill these three collections, so they must exist before the loop
  // starts.
  const rows = new Map<string, Row>();
  const leftOut = new Map<string, D394LeftOut & { invoices: Set<number> }>();
  const piedici = new Set<string>();
  for (const one of all) {
    const placed = placeOf(one);
    if (placed === null) leave(one);
    else add(one, placed.tip, placed.partner);
  }

  const operations = [
    ...(await finished('purchase', rows, books, wanted)),
    ...(await finished('sales', rows, books, wanted)),
  ];
  // Only trade whose kind of partner really depended on the register is reported as unverified.
  // Each code is listed once, with the last name met for it.
  const unanswered = asked.filter((one) => !isProved(one) && !registrationOf(one.who));
  return {
    operations,
    leftOut: [...leftOut.values()]
      .map(({ invoices, ...one }) => ({ ...one, nrFact: invoices.size, baza: lei(one.baza) }))
      .filter(({ baza }) => baza !== 0)
      .sort(byName),
    neverificati: [
      ...new Map(
        unanswered.map(({ who }) => [who.filed?.code ?? '', { cuiP: who.filed?.code ?? '', denP: who.name }]),
      ).values(),
    ].sort(byName),
    piedici: [...piedici],
  };

  async function tradeOf(kind: InvoiceKind): Promise<Traded[]> {
    const whoIs = await partners(books, kind);
    return (await invoicedTrade(books, kind, scope)).map((one) => ({
      ...one,
      kind,
      who: whoIs(one.partner),
    }));
  }

  /** Under which type and for which kind of partner it is declared; null for what has no place. */
  function placeOf(one: Traded): { tip: D394Type; partner: D394PartnerKind } | null {
    const { kind, tip, cota, who, isDomestic, code } = one;
    // Trade without a type or from outside the country has no row; the caller passes it to
    // leave().
    if (!tip || !isDomestic) return null;
    // Worked out before any type is decided, as kindOf may also note an obstacle.
    const partner = kindOf(one);
    if (kind === 'sales') return tip === 'L' && cota === 0 ? null : { tip, partner };
    // The row is kept despite the obstacle, so the amounts stay complete while the user is told
    // what to correct.
    if (tip === 'C') {
      if (partner === 2) {
        piedici.add(
          `„${who.name}” v-a facturat fără TVA, pe care îl datorați în locul lui (cod de taxă ${code}), dar nu are un ` +
            'cod fiscal valid în fișierul SAF-T. Corectați codul în programul de contabilitate și importați fișierul din nou.',
        );
      }
      return { tip, partner };
    }
    if (tip === 'N') return { tip, partner: 2 };
    // From here on only purchases remain. One with a rate above 0 from a registered partner
    // becomes AI or A by the supplier's regime, whichever of the two its code says.
    if (cota > 0 && partner === 1) return { tip: isFromCashVat(one) ? 'AI' : 'A', partner };
    if (!who.isRomanian) return null;
    if (partner === 2) return { tip: 'N', partner };
    // Left out unless the user chose AS for it. The choice is looked up under the same key that
    // leave() gives the entry, so both must keep using keyOfLeftOut.
    return wanted.choices[keyOfLeftOut(one)] === 'AS' ? { tip: 'AS', partner } : null;
  }

  function kindOf(one: Traded): D394PartnerKind {
    const { who, kind, tip } = one;
    if (who.filed?.of === 'company') {
      // Only a clear "does not pay VAT" from the register makes a company kind 2. Without an
      // answer it is taken as registered, and appears among the unverified unless its trade proves
      // it.
      return isProved(one) || registrationOf(who)?.paysVat !== false ? 1 : 2;
    }
    // A supplier from abroad whose purchase is of a type with charged VAT is not taken as foreign
    // here; the next check treats him as one whose Romanian code is missing.
    if (who.filed?.of === 'abroad' && !(kind === 'purchase' && hasCharged(tip)))
      return who.isFromUnion ? 3 : 4;
    if (kind === 'purchase' && hasCharged(tip) && chargedVat.has(who.id)) {
      piedici.add(
        `„${who.name}” v-a facturat TVA, dar nu are un cod fiscal românesc valid în fișierul SAF-T. Corectați codul în ` +
          'programul de contabilitate și importați fișierul din nou.',
      );
      return 1;
    }
    if (tip === 'V') {
      piedici.add(
        `„${who.name}” a primit facturi cu taxare inversă, dar nu are un cod fiscal românesc valid în fișierul SAF-T. ` +
          'Corectați codul în programul de contabilitate și importați fișierul din nou.',
      );
      return 1;
    }
    return 2;
  }

  function isFromCashVat({ tip, who }: Traded): boolean {
    // The register decides only where the firm is on cash VAT itself. Otherwise, or if the
    // register says nothing, the type that came with the tax code does.
    const told = wanted.onCashVat ? registrationOf(who)?.isOnCashVat : undefined;
    return told ?? tip === 'AI';
  }

  function add(one: Traded, tip: D394Type, tip_partener: D394PartnerKind): void {
    const { kind, who, cota, code, invoices } = one;
    // A partner of kind 2 without a company's or a personal code is told apart by name and place,
    // which then stand in the row instead of a code.
    const isNameless = tip_partener === 2 && who.filed?.of !== 'company' && who.filed?.of !== 'person';
    const cuiP = isNameless ? '' : (who.filed?.code ?? '');
    const place = isNameless ? { taraP: who.taraP, judP: who.judP } : {};
    // The form has none for these types, and one row for all that a partner did under one.
    const rate = hasVat(tip) ? cota : 0;
    // Trade with the same type, kind, rate and partner shares a row. The key also finds the user's
    // choices and the goods of the row in finished(), so a change to its form loses the choices
    // made under the old one.
    const key = [tip, tip_partener, rate, cuiP || [who.name, ...Object.values(place)].join(' ')].join(' ');
    let row = rows.get(key);
    if (!row) {
      const named = { key, tip, tip_partener, cota: rate, cuiP, denP: who.name.slice(0, 200), ...place };
      rows.set(key, (row = { ...named, kind, baza: 0, tva: 0, parts: new Map(), invoices: new Set() }));
    }
    // Base and VAT are added unrounded. For type C without VAT the owed amount is worked out from
    // the rate: a base of 1000 at 19 % adds 1000 * 19 / 100 = 190.
    row.baza += one.base;
    // Invoices under reverse charge may leave out what the buyer owes.
    row.tva += tip === 'C' && round2(one.vat) === 0 ? (one.base * cota) / 100 : one.vat;
    // The set counts an invoice once per row however many pieces of trade it has there; its tax
    // codes are kept so that countOnce can weigh its share.
    for (const invoice of invoices) {
      row.invoices.add(invoice);
      addTo(row.parts, invoice, code);
    }
  }

  function leave(one: Traded): void {
    const { kind, who, base, invoices } = one;
    const key = keyOfLeftOut(one);
    let known = leftOut.get(key);
    if (!known) {
      // AS is offered only for domestic purchases from a company with a code, and below only if it
      // is Romanian.
      const isOwnChoice = kind === 'purchase' && one.isDomestic && who.filed?.of === 'company';
      known = {
        key,
        motiv: reasonOf(one),
        fel: kind === 'sales' ? 'vanzari' : 'achizitii',
        cuiP: who.filed?.code ?? '',
        denP: who.name,
        nrFact: 0,
        baza: 0,
        poateFiAS: isOwnChoice && who.isRomanian,
        invoices: new Set(),
      };
      leftOut.set(key, known);
    }
    // Kept exact here; rowsOfForm rounds the base, replaces the count of 0 with the size of the
    // set and drops entries whose base comes to 0.
    known.baza += base;
    for (const invoice of invoices) known.invoices.add(invoice);
  }
}

interface Partner {
  /** The same for all his records. */
  id: string;
  name: string;
  filed: ReturnType<ReturnType<Awaited<ReturnType<typeof partnersOf>>>['filedCode']>;
  isRomanian: boolean;
  isFromUnion: boolean;
  taraP?: string;
  judP?: string;
}

type Traded = InvoicedTrade & { kind: InvoiceKind; who: Partner };

interface Row extends Omit<D394Operation, 'nrFact'> {
  kind: InvoiceKind;
  invoices: Set<number>;
  /** The tax codes of each invoice that stand in the row. */
  parts: Map<number, string[]>;
}

const hasCharged = (tip: D394Type | null) => tip === 'A' || tip === 'AI';

function codesOf(trade: Traded[]): string[] {
  return [...new Set(trade.flatMap(({ who }) => who.filed?.code ?? []))];
}

async function partners(books: Books, kind: InvoiceKind) {
  const partnerOf = await partnersOf(books, kind);
  const regions = await partnerTexts(
    books.importId,
    kind === 'sales' ? 'customers' : 'suppliers',
    'address_region',
  );
  const known = new Map<string, Partner>();
  return (partner: string): Partner => {
    // Each record is worked out once per side, and all its trade shares the same object.
    let found = known.get(partner);
    if (!found) {
      const { partener, country, filedCode, isRomanian, isFromUnion } = partnerOf(partner);
      const filed = filedCode();
      const [nobody, isHere] = [partener === unknownPartner, isRomanian()];
      const name = nobody ? (kind === 'sales' ? 'Client neidentificat' : 'Furnizor neidentificat') : partener;
      const county = isHere ? countyIn(regions.get(partner)) : undefined;
      // Records with the same code share an id, even under different names. Without a code the
      // name has to do, so all unidentified partners of a side are one.
      found = {
        id: filed?.code ?? name,
        name,
        filed,
        isRomanian: isHere,
        isFromUnion: isFromUnion(),
        taraP: isHere ? (country || county ? 'RO' : undefined) : isoCountry(country),
        judP: county?.judP,
      };
      known.set(partner, found);
    }
    return found;
  };
}

/** A country as ISO 3166 has it, where Greece is GR; undefined for whatever else a file says. */
export function isoCountry(country: string): string | undefined {
  // The pattern is tested first because Intl.DisplayNames throws on a malformed region code. For a
  // well-formed but unknown one it gives undefined, thanks to the fallback 'none'.
  const code = { EL: 'GR', XI: 'GB', UK: 'GB' }[country] ?? country;
  return /^[A-Z]{2}$/.test(code) && regions.of(code) !== undefined ? code : undefined;
}

const regions = new Intl.DisplayNames('ro', { type: 'region', fallback: 'none' });

const keyOfLeftOut = (one: Traded) => [one.kind, reasonOf(one), one.who.id].join(' ');

/**
 * The first pattern that fits decides, so their order matters. Most purchase patterns look only at
 * the beginning of the code: 300103 matches 3, 0 and 01 and gives 'ue'. Codes that fit none are
 * 'scutite', unless the partner is from the Union and the code is not in taxCodes.
 */
function reasonOf({ kind, code, who }: Traded): D394LeftOut['motiv'] {
  if (kind === 'sales') {
    if (/^31030[123678]$/.test(code)) return 'ue';
    if (/^3103(04|05|25|40)$/.test(code)) return 'altStat';
    if (code === '310313') return 'import';
  } else {
    if (/^3[02-79](12|06)/.test(code)) return 'import';
    if (/^3[02-79](0[1-478]|63|8303)/.test(code)) return 'ue';
    if (/^3[0-79]1304$/.test(code)) return 'altStat';
  }
  return who.isFromUnion && !taxCodes.has(code) ? 'ue' : 'scutite';
}

/** The rows of one side as the form has them: rounded, with the number of invoices, and what was traded. */
async function finished(
  kind: InvoiceKind,
  all: Map<string, Row>,
  books: Books,
  { choices }: Wanted,
): Promise<D394Operation[]> {
  const rows = [...all.values()].filter((row) => row.kind === kind);
  // Must come before the sizes are read below, as it removes invoices from the sets of these very
  // rows.
  await countOnce(books, kind, rows);
  const goods = await goodsOf(books, kind, rows.filter(hasGoods), choices);
  return (
    rows
      // Added first and rounded then: the other way round the declaration would leave the books leu by leu.
      .map(({ kind: _, parts: __, invoices, baza, tva, ...row }): D394Operation => {
        // Only N rows carry a document type: the user's choice if it is a number other than 0,
        // else 2 for persons and 1 for companies. A missing choice becomes NaN and falls through
        // to the default.
        const document = row.tip === 'N' && (Number(choices[row.key]) || (isPerson(row) ? 2 : 1));
        const traded = goods.get(row.key);
        return {
          ...row,
          ...(document && { tip_document: document }),
          nrFact: invoices.size,
          baza: lei(baza),
          tva: hasVat(row.tip) ? lei(tva) : 0,
          ...(traded && { bunuri: traded }),
        };
      })
      .filter(({ baza, tva }) => baza !== 0 || tva !== 0)
      .sort((a, b) => byName(a, b) || b.cota - a.cota)
  );
}

/**
 * A row without a code counts as a person's, as does one with the 13 digits of a personal code.
 */
const isPerson = ({ cuiP }: Pick<Row, 'cuiP'>) => cuiP === '' || cuiP.length === 13;

const hasGoods = (row: Row) =>
  (row.tip_partener === 1 && (row.tip === 'C' || row.tip === 'V')) || (row.tip === 'N' && isPerson(row));

/** An invoice that stands in several rows counts in the one with most of its VAT. */
async function countOnce(books: Books, kind: InvoiceKind, rows: Row[]): Promise<void> {
  const rowsOf = new Map<number, Row[]>();
  for (const row of rows) for (const invoice of row.invoices) addTo(rowsOf, invoice, row);
  // Invoices in a single row need no weighing, which spares the query for them.
  const shared = [...rowsOf].filter(([, ofInvoice]) => ofInvoice.length > 1);
  const invoices = kind === 'sales' ? books.sales : books.purchases;
  for (const some of slicesOf(shared, 500)) {
    const sums = new Map<string, { base: number; vat: number }>();
    for await (const found of invoices.slices<{ invoice: number; code: string; base: number; vat: number }>({
      select:
        'line.invoice_id AS invoice, line.tax_code AS code, SUM(line.base) AS base, SUM(line.vat) AS vat',
      where: `line.invoice_id IN (${placeholders(some)})`,
      parameters: some.map(([invoice]) => invoice),
      groupBy: 'line.invoice_id, line.tax_code',
    })) {
      // Invoice and tax code together identify a sum, matching the codes that add() kept for each
      // invoice in a row.
      for (const { invoice, code, base, vat } of found) sums.set(`${invoice} ${code}`, { base, vat });
    }
    for (const [invoice, ofInvoice] of some) {
      const weightOf = (row: Row) => {
        const parts = (row.parts.get(invoice) ?? []).flatMap((code) => sums.get(`${invoice} ${code}`) ?? []);
        // The sum is made absolute only after adding, so a credit note weighs as much as an
        // invoice of the same size.
        const sum = (key: 'base' | 'vat') => Math.abs(parts.reduce((total, part) => total + part[key], 0));
        return [sum('vat'), sum('base')] as const;
      };
      // VAT decides first and the base only on a tie. An invoice with 190 of VAT in one row and 90
      // in another counts in the first; if both have 0, the larger base wins. The sort is stable,
      // so on a full tie the earlier row keeps it.
      const [heaviest] = ofInvoice.toSorted((a, b) => {
        const [[vatA, baseA], [vatB, baseB]] = [weightOf(a), weightOf(b)];
        return vatB - vatA || baseB - baseA;
      });
      // Only the count changes: the base and VAT of the other rows stay as they were.
      for (const row of ofInvoice) if (row !== heaviest) row.invoices.delete(invoice);
    }
  }
}

const romanian = new Intl.Collator('ro');
const byName = (a: { denP: string }, b: { denP: string }) => romanian.compare(a.denP, b.denP);
