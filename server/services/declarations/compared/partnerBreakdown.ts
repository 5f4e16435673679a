/*
 * Explains one row of a stored comparison by partner, setting what was declared with each beside
 * what the import holds. The row's label decides its kind, and the kind decides which operation
 * types and which side of the books are read. The declared operations are streamed into sums by
 * partner, while the import's figures come from the VAT journal, the union trade or the domestic
 * trade. Both lists then meet in mergeByCif, which matches partners by code or name, works out
 * differences in whole lei and sorts the largest first. Where the operations are no longer known,
 * the import's side is still given, with a note.
 */
import { dispCif, normCif } from '../../../../contract/companyCodes.ts';
import type {
  ComparisonCheck,
  DeclarationHeader,
  PartnerBreakdownLine,
  PartnerBreakdownResult,
  PartnerBreakdownTotals,
} from '../../../../contract/comparisons.ts';
import type { Months } from '../../../../contract/declaredMonths.ts';
import { vatRatesSince } from '../../../data/legalLimits.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { inTurns, sortedInTurns } from '../../../utils/longLists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import { leadingNumber } from '../../../utils/numbers.ts';
import { openBooks, type Books, type InvoiceKind } from '../../books/index.ts';
import { findImport } from '../../books/record.ts';
import { wholeLei } from '../../statements/statementRows.ts';
import { partnersOf, unknownPartner as unknown } from '../booked/bookedPartners.ts';
import { monthsWithin } from '../coveredMonths.ts';
import { borneOut, isUnionTrade, typeOfCode } from '../filed/d390Generator.ts';
import { vatOfInvoices } from '../booked/bookedVat.ts';
import { bookedTypes, domesticTrade, scopeOfDeclaration, type Scope } from '../booked/domesticTrade.ts';
import { invoicedSums, type InvoicedSum } from '../booked/invoicedSums.ts';
import type { DeclaredOperation, Operations } from './declaredOperations.ts';

/** A declaration carries whole lei: a partner's difference below this is what rounding leaves. */
export const PARTNER_TOLERANCE = 5;

/**
 * Holds the stored row together with what is needed to work out its two sides again. The header
 * serves to find the months that the declaration covers.
 */
export interface ComparedRow {
  declType: string;
  row: ComparisonCheck;
  importId: number;
  header: DeclarationHeader;
  /** What was declared, and with whom; null where nobody knows any more. */
  operations: Operations | null;
}

/** Which partners make up the difference of a row: the declared ones beside those of the import. */
export async function partnerBreakdownForRow(compared: ComparedRow): Promise<PartnerBreakdownResult> {
  const { declType, row, importId, header, operations } = compared;
  const detected = detectKind(declType, row);
  const head = { kind: detected?.kind ?? null, label: row.verificare, declType };
  // Returns before any book is opened: neither a D300 row nor an unknown label can be split by
  // partner. Totals are null here, which differs from totals that are zero.
  if (!detected || detected.kind === 'd300_row') {
    const note = detected ? d300Note : 'Acest rând nu suportă detaliere pe parteneri.';
    return { ...head, partners: [], totals: null, note };
  }
  const sides: Sides = sidesOf[detected.kind];
  // Both collectors are filled by the one pass below and must not be asked for their entries
  // before it ends.
  const declared = declaredPartners(sides.tips, detected.rate);
  // Gathers T operations whatever their rate and whatever row was asked for; only the D390 branch
  // uses them.
  const triangular = declaredPartners(['T'], null);
  // With null operations nothing is added, so every partner of the result has figures from the
  // import only.
  await operations?.((operation) => {
    declared.add(operation);
    triangular.add(operation);
  });
  const books = openBooks(importId);
  const file = await findImport(importId);
  // Stays null where the import is not found, and is passed on as such.
  const months = file && monthsWithin(file, declType, header);
  const partnerOf = await partnersOf(books, sides.invoices);
  // The order of the cases matters: a kind that compares the journal's VAT is taken first, then
  // union trade for a D390, and the rest is domestic trade at the detected rate.
  const found = sides.account
    ? await saftGleByCif(books, sides.invoices, partnerOf)
    : declType === 'D390'
      ? await unionTrade(books, sides.invoices, { partnerOf, months, triangular: await triangular.found() })
      : await saftInvoicesByCif(books, sides, {
          rate: detected.rate,
          partnerOf,
          scope: await scopeOfDeclaration(operations, months),
        });
  return {
    ...head,
    ...(await mergeByCif(await declared.found(), found)),
    note: operations ? null : notUploaded,
  };
}

const d300Note =
  'D300 nu conține detalii pe parteneri. Consultă D394 sau jurnalele de TVA pentru identificarea sursei.';

/** Older comparisons kept no partners: those of the declaration are read from its own upload. */
export const notUploaded =
  'Declarația nu este încărcată la „Verificare D394 / D390”, de aceea partea ei lipsește de aici. Încărcați-o ' +
  'acolo ca să vedeți diferențele pe parteneri.';

interface Sides {
  /** The declared types of operations. */
  tips: readonly string[];
  /**
   * Which invoices of the import are read: those for sales or those for purchases.
   */
  invoices: InvoiceKind;
  /** The VAT that the journal has for them, in place of the invoices themselves. */
  account?: true;
}

/**
 * The tips must be the ones that the compared row adds up, or the partners would not make up its
 * difference. The type of the constant also supplies the names in Kind, so a new kind begins here
 * and needs a label pattern as well.
 */
const sidesOf = {
  d394_sales: { tips: ['L'], invoices: 'sales' },
  d394_purchase_total: { tips: ['A', 'AI'], invoices: 'purchase' },
  d394_purchase: { tips: ['A', 'AI'], invoices: 'purchase' },
  d394_purchase_normal: { tips: ['A'], invoices: 'purchase' },
  d394_purchase_cashvat: { tips: ['AI'], invoices: 'purchase' },
  gle_4427_vs_d394: { tips: ['L'], invoices: 'sales', account: true },
  gle_4426_vs_d394: { tips: ['A', 'AI'], invoices: 'purchase', account: true },
  d390_achiz: { tips: ['A', 'S', 'R'], invoices: 'purchase' },
  d390_livr: { tips: ['L', 'P', 'T'], invoices: 'sales' },
} as const satisfies Record<string, Sides>;

type Kind = keyof typeof sidesOf | 'd300_row';

/** Rows are known by their labels; several wordings are those of older comparisons. The first that fits counts. */
const labels: [declType: string | null, label: RegExp, kind: Kind][] = [
  [null, /Rând\s+[\w.]+\s*—\s*(Bază|TVA)/i, 'd300_row'],
  ['D394', /4427/, 'gle_4427_vs_d394'],
  ['D394', /4426/, 'gle_4426_vs_d394'],
  ['D394', /Livrări\s*(\(L\)\s*)?cota/i, 'd394_sales'],
  ['D394', /Achiziții\s+total\s*\(A \+ AI\)\s*cota/i, 'd394_purchase_total'],
  ['D394', /Achiziții\s*(\(A,\s*fără TVA la încasare\)|normale\s*\(A\))/i, 'd394_purchase_normal'],
  ['D394', /Achiziții\s*(\(AI,\s*cu TVA la încasare\)|TVA la încasare\s*\(AI\))/i, 'd394_purchase_cashvat'],
  ['D394', /Achiziții\s+cota/i, 'd394_purchase'],
  ['D394', /livrări/i, 'd394_sales'],
  ['D394', /achiziții/i, 'd394_purchase_total'],
  ['D390', /Achiziții\s+intracomunitare/i, 'd390_achiz'],
  ['D390', /Livrări\s+intracomunitare/i, 'd390_livr'],
];

/** `rate` is null where the label names none. */
export function detectKind(
  declType: string,
  row: ComparisonCheck,
): { kind: Kind; rate: number | null } | null {
  // A null type in the list fits every declaration. The specific wordings stand before the bare
  // "livrări" and "achiziții", which would otherwise catch them. "Livrări (L) cota 19% — Bază"
  // passes over the 4427 and 4426 patterns and becomes d394_sales.
  const found = labels.find(([type, label]) => (type ?? declType) === declType && label.test(row.verificare));
  if (!found) return null;
  // Reads the digits after "cota": "cota 19%" gives 19.
  const rate = leadingNumber(/cota\s+([\d.]+)/i.exec(row.verificare)?.[1]);
  return { kind: found[2], rate: rate || null };
}

/** Which declared operations a row adds up; null for rows that tell no partners. */
export function operationsOfRow(declType: string, row: ComparisonCheck) {
  // An unrecognised row becomes an empty object here, so that it and a D300 row both end in null
  // on the next line.
  const { kind, rate } = detectKind(declType, row) ?? {};
  return kind && kind !== 'd300_row' ? { tips: sidesOf[kind].tips as readonly string[], rate } : null;
}

/** What one side has of a partner. */
interface PartnerEntry {
  /**
   * Empty where the partner has no code; mergeByCif then goes by the name.
   */
  cif: string;
  partener: string;
  nr_facturi: number;
  baza: number;
  tva: number;
  /**
   * Set on entries of the import only, since a declaration knows no partner id.
   */
  partner_id?: string;
}

/** What the operations of some types, or of one rate, come to by partner; who has no code is known by his name. */
function declaredPartners(tips: readonly string[], rate: number | null) {
  const partners = new Map<string, PartnerEntry>();
  return {
    add({ tip, cota, cui_partener: cif, den_partener: partener, nr_fact, baza, tva }: DeclaredOperation) {
      // A null rate lets operations of all rates through. Otherwise the declared rate is rounded
      // before it is compared, as in declaredSums, so the partners cover the same operations as
      // the row.
      if (!tips.includes(tip) || (rate && Math.round(cota) !== rate)) return;
      // The leading null character keeps a name from ever falling together with the code of
      // another partner.
      const key = cif || `\0${partener}`;
      const sum = partners.get(key) ?? { cif, partener, nr_facturi: 0, baza: 0, tva: 0 };
      partners.set(key, sum);
      sum.nr_facturi += nr_fact;
      sum.baza += baza;
      sum.tva += tva;
    },
    // Takes the sums as they stand at the time of the call.
    found: () => entriesOf(partners.values(), (sum) => sum),
  };
}

/** One by one, since there may be hundreds of thousands; whom nothing was traded with stays out. */
async function entriesOf<Sum>(
  sums: Iterable<Sum>,
  entryFor: (sum: Sum) => PartnerEntry | null,
): Promise<PartnerEntry[]> {
  const entries: PartnerEntry[] = [];
  await inTurns(sums, (sum) => {
    const entry = entryFor(sum);
    // Base and VAT are both rounded before the test, so an invoice of 100 and its reversal of -100
    // leave no entry, nor does a remainder of floating-point addition. Negative totals stay in. A
    // null from entryFor also leaves the partner out.
    if (entry && (round2(entry.baza) !== 0 || round2(entry.tva) !== 0)) entries.push(entry);
  });
  return entries;
}

const usualRates = vatRatesSince('2017', { standard: true });

type Partners = Awaited<ReturnType<typeof partnersOf>>;

/**
 * Asks for the domestic trade of the whole scope, then keeps the sums whose type and rate belong
 * to the row. A partner with several matching sums gives several entries, which mergeByCif adds
 * together.
 */
async function saftInvoicesByCif(
  books: Books,
  { invoices, tips }: Sides,
  { rate, scope, partnerOf }: { rate: number | null; scope: Scope; partnerOf: Partners },
): Promise<PartnerEntry[]> {
  // Rows of older comparisons that name no rate mean the usual one.
  const isMeant = (cota: number) => (rate ? cota === rate : tips[0] === 'AI' || usualRates.includes(cota));
  // The types are translated for the scope in the same way as in the comparison, so both pick the
  // same bookings.
  const types = bookedTypes(tips, scope);
  return entriesOf(await domesticTrade(books, invoices, scope), (sum) =>
    types.includes(sum.tip) && isMeant(sum.cota) ? entryOf(partnerOf, sum) : null,
  );
}

/** A D390 declares no VAT, and of what may be triangular trade as much as somebody has chosen. */
async function unionTrade(
  books: Books,
  kind: InvoiceKind,
  {
    partnerOf,
    months,
    triangular,
  }: { partnerOf: Partners; months: Months | null; triangular: PartnerEntry[] },
): Promise<PartnerEntry[]> {
  // Declared triangular amounts by normalised code. Spellings that normalise to the same code are
  // added up, so none overwrites another.
  const declared = new Map<string, number>();
  for (const { cif, baza } of triangular) {
    declared.set(normCif(cif), (declared.get(normCif(cif)) ?? 0) + baza);
  }
  // Uses the tax code itself as the part, so a partner's sums arrive separately for each code and
  // can be judged one by one below.
  const sums = await invoicedSums(books, kind, { partOf: (code) => code, months });
  return entriesOf(sums, ({ part: code, ...sum }) => {
    // Both must hold: the partner is from the Union, and the code with its VAT counts as union
    // trade.
    if (!partnerOf(sum.partner).isFromUnion() || !isUnionTrade(code, sum.vat)) return null;
    // VAT is set to zero to match the declared side; otherwise it would appear as a difference.
    const entry = entryOf(partnerOf, { ...sum, vat: 0 });
    // Only a code of type T is uncertain. Every other union sum counts in full.
    if (typeOfCode(code) !== 'T') return entry;
    // A partner may have several codes, and the declaration may use any of them, so the amounts
    // declared under all of them are added before borneOut weighs them against the booked base.
    const own = partnerOf(sum.partner)
      .codes()
      .reduce((all, one) => all + (declared.get(one) ?? 0), 0);
    return { ...entry, baza: borneOut(round2(own), entry.baza) };
  });
}

function entryOf(
  partnerOf: Partners,
  { partner, invoices, base, vat }: Omit<InvoicedSum, 'part' | 'detail'>,
): PartnerEntry {
  // The name and code shown come from the partner look-up, while the id stays that of the books,
  // so the line can be traced back to them.
  const { cif, partener } = partnerOf(partner);
  return { cif, partener, nr_facturi: invoices.size, baza: base, tva: vat, partner_id: partner };
}

/** The VAT that the journal has for the invoices of each partner. */
async function saftGleByCif(books: Books, kind: InvoiceKind, partnerOf: Partners): Promise<PartnerEntry[]> {
  // Groups the journal's VAT rows by partner id, so each partner gives one entry with its count
  // and VAT added up.
  const entries = groupedBy(await vatOfInvoices(books, kind), ({ partner }) => partner);
  return entriesOf(entries, ([partner, ofPartner]) => ({
    ...partnerOf(partner),
    nr_facturi: sumOf(ofPartner, 'count'),
    baza: 0,
    tva: sumOf(ofPartner, 'vat'),
    partner_id: partner,
  }));
}

/**
 * The declared side is added first, so its name and code are the ones shown where both sides have
 * them. The import's entries then join those lines or open new ones.
 */
export async function mergeByCif(
  declared: PartnerEntry[],
  found: PartnerEntry[],
): Promise<{ partners: PartnerBreakdownLine[]; totals: PartnerBreakdownTotals }> {
  const lines: PartnerBreakdownLine[] = [];
  // Two indexes over the same line objects: a line found by either one is changed for both, and
  // `lines` keeps each of them once.
  const [byCode, byName] = [new Map<string, PartnerBreakdownLine>(), new Map<string, PartnerBreakdownLine>()];
  await inTurns(declared, (entry) => add(entry, 'decl'));
  await inTurns(found, (entry) => add(entry, 'saft'));
  const compared: PartnerBreakdownLine[] = [];
  await inTurns(lines, (line) => compared.push(withDifferences(line)));
  const sizeOf = ({ diff_total }: PartnerBreakdownLine) => Math.abs(diff_total);
  // The sort ignores the sign, so a large shortage stands beside a large excess. Lines within the
  // tolerance have a diff_total of 0 and come last.
  const partners = await sortedInTurns(compared, (a, b) => sizeOf(b) - sizeOf(a));
  return { partners, totals: await totalsOf(partners) };

  // Looks for a line by code first. A namesake is accepted only if one of the two has no code:
  // "ALFA" declared without one joins "Alfa" with a code from the import, but two namesakes with
  // different codes stay apart.
  function add({ cif, partener, nr_facturi, baza, tva, partner_id }: PartnerEntry, side: 'decl' | 'saft') {
    // Becomes an empty string where there is no code to display, and such an entry is never put
    // into byCode.
    const code = dispCif(cif) && normCif(cif);
    const name = partener.trim().toUpperCase();
    const namesake = byName.get(name);
    // Programs number partners without a code by themselves, on one side only.
    let line = byCode.get(code) ?? (code === '' || namesake?.cif === '' ? namesake : undefined);
    // A copy is needed, because the lines are changed in place and the template would otherwise
    // gather every partner's figures.
    if (!line) lines.push((line = { ...emptyLine }));
    if (code !== '') byCode.set(code, line);
    // The first line with a name keeps it, so later namesakes with other codes do not take its
    // place.
    if (!namesake) byName.set(name, line);
    // Fills a gap only: a line begun without a code takes the first one that comes, and after that
    // a namesake with another code no longer matches it.
    line.cif ||= dispCif(cif);
    if (line.partener === unknown) line.partener = partener || unknown;
    line.partner_id ??= partner_id || null;
    // The side completes the name of the column, so one function fills both halves of a line.
    line[`nr_${side}`] += nr_facturi;
    line[`baza_${side}`] += baza;
    line[`tva_${side}`] += tva;
  }
}

/**
 * Starting point of each line: zeros to add to, and empty values that the first entry with
 * something better replaces.
 */
const emptyLine: PartnerBreakdownLine = {
  cif: '',
  partener: unknown,
  partner_id: null,
  nr_decl: 0,
  nr_saft: 0,
  baza_decl: 0,
  baza_saft: 0,
  tva_decl: 0,
  tva_saft: 0,
  diff_baza: 0,
  diff_tva: 0,
  diff_total: 0,
  diff_raw: 0,
  ignored: false,
};

/**
 * Rounds all four amounts before subtracting, so the differences agree with the figures shown
 * beside them. With 1000 and 190 declared against 997 and 189, they are 3 and 1; their sum of 4 is
 * below 5, so the line is ignored and its differences become 0. A sum of 5 would count.
 */
function withDifferences(line: PartnerBreakdownLine): PartnerBreakdownLine {
  const whole = {
    baza_decl: wholeLei(line.baza_decl),
    baza_saft: wholeLei(line.baza_saft),
    tva_decl: wholeLei(line.tva_decl),
    tva_saft: wholeLei(line.tva_saft),
  };
  const [baza, tva] = [whole.baza_decl - whole.baza_saft, whole.tva_decl - whole.tva_saft];
  const ignored = Math.abs(baza + tva) < PARTNER_TOLERANCE;
  const differences = ignored
    ? { diff_baza: 0, diff_tva: 0, diff_total: 0 }
    : { diff_baza: baza, diff_tva: tva, diff_total: baza + tva };
  // Keeps the difference before the tolerance was applied, so that the totals can give both
  // versions.
  return { ...line, ...whole, ...differences, diff_raw: baza + tva, ignored };
}

async function totalsOf(partners: PartnerBreakdownLine[]): Promise<PartnerBreakdownTotals> {
  // Leaves out the texts, the id and the flag, so that only numeric columns can be summed.
  type Figure = Exclude<keyof PartnerBreakdownLine, 'cif' | 'partener' | 'partner_id' | 'ignored'>;
  // Of hundreds of thousands each takes a while.
  const sum = async (key: Figure) => {
    // Gives way before each pass over the list, so that a dozen passes do not hold up the server
    // in one stretch.
    await turnOfEventLoop();
    return round2(partners.reduce((total, partner) => total + partner[key], 0));
  };
  // Ignored partners still count in nr and in the declared and import sums. Only the differences
  // leave them out: lines with differences of 100 and 4 give a diff_total of 100 and a
  // diff_total_raw of 104.
  return {
    nr: partners.length,
    nr_ignored: partners.filter(({ ignored }) => ignored).length,
    nr_decl: await sum('nr_decl'),
    nr_saft: await sum('nr_saft'),
    baza_decl: await sum('baza_decl'),
    baza_saft: await sum('baza_saft'),
    tva_decl: await sum('tva_decl'),
    tva_saft: await sum('tva_saft'),
    diff_baza: await sum('diff_baza'),
    diff_tva: await sum('diff_tva'),
    diff_total: await sum('diff_total'),
    diff_total_raw: await sum('diff_raw'),
  };
}
