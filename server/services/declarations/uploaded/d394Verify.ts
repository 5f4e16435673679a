/*
 * Turns a stored D394 into check results that are made batch by batch while they are being stored.
 * Declarations without operations, partners or a usable month end after one result; otherwise each
 * slice of partners is looked up for two dates, and the answers are matched back to the partner
 * objects that were sent. Counters, failures and leaving days gather over all slices and are read
 * only once the last slice is through, for the summary and the register checks. A lookup that
 * throws ends the run early, without summary or registers.
 */
import { isValidRoCui } from '../../../../contract/companyCodes.ts';
import { declaredMonths } from '../../../../contract/declaredMonths.ts';
import type {
  DeclarationCheckCounts,
  DeclarationCheckResult,
  DeclarationImport,
} from '../../../../contract/declarations.ts';
import { messageOf, toldMessage } from '../../../utils/errors.ts';
import { fmtWhole } from '../../../utils/money.ts';
import { inTurns } from '../../../utils/longLists.ts';
import { counted, named, text } from '../../corelatii/texts.ts';
import { checkSuppliers, inBulk, type AnafSupplierCheck } from '../../registries/anafApi.ts';
import { daysOf, periodOfStored } from '../coveredMonths.ts';
import { checkedText } from './checkTexts.ts';
import { partnersOf, type DeclaredPartner, type DeclaredPartners } from './d394Partners.ts';
import { checkInRegisters, dayOfLeaving } from './d394Registers.ts';
import { checkStanding, isUnknownAtBothDates, type Month } from './d394Standing.ts';
import { declarationOf, replaceChecks } from './storedChecks.ts';

/**
 * Checks the partners of a stored D394: their standing at the tax authority on the first and on the last day of
 * its month, their state in the trade register, and who leads them. The results replace the earlier ones.
 */
export async function verifyD394(importId: number): Promise<DeclarationCheckCounts> {
  const declaration = await declarationOf(importId, 'D394');
  // Read before the results are made, because the count decides how inBulk runs the work.
  const partners = await partnersOf(importId);
  // Whoever uploads a small one waits at the page. Of a large one, a silent service is given up once.
  return inBulk(partners.count, true, () =>
    replaceChecks(importId, 'D394', resultsOf(declaration, partners)),
  );
}

/**
 * Each yield is one batch of results, so the consumer sets the pace at which partners are looked
 * up.
 */
type Results = AsyncGenerator<DeclarationCheckResult[]>;

/**
 * The order of the cases matters: a declaration with nothing to check says so even when its month
 * is unusable, and only one with partners complains about the month.
 */
async function* resultsOf(declaration: DeclarationImport, partners: DeclaredPartners): Results {
  const month = monthOf(declaration);
  if (partners.operations === 0) yield [noOperations];
  else if (partners.count === 0) yield [noPartners];
  else if (month) yield* checkPartners(partners, month, declaration);
  else yield [failed('Declarația nu spune luna și anul, deci partenerii nu au fost verificați la ANAF.')];
}

async function* checkPartners(
  partners: DeclaredPartners,
  month: Month,
  { cui, sistem_tva }: DeclarationImport,
): Results {
  // Only the text '1' counts; every other value, null included, means no cash VAT.
  const appliesCashVat = sistem_tva === '1';
  // The same object as partners.withoutCode, not a copy: partners whose code proves invalid
  // further down join those already in it.
  const notAsked = partners.withoutCode;
  const counts = { inactive: 0, unknown: 0, withoutVat: 0, reverseCharge: 0 };
  // From the error's text to the number of codes it concerns, summed over all slices.
  const failures = new Map<string, number>();
  const leftOn = new Map<string, string>();
  let answered = 0;
  let isAllWell = true;
  for await (const slice of partners.slices()) {
    // The partner object travels with its code, so that an answer can be traced to it by identity.
    const asked = slice.map((partner) => ({ partner, supplier_id: partner.cui }));
    type Answer = AnafSupplierCheck<(typeof asked)[number]>;
    let answers: [first: Answer, last: Answer];
    try {
      const ask = (date: string) =>
        checkSuppliers(asked, date, undefined, { skipSaftPrefix: true, forPage: true });
      // The dates are asked in turn, and if either throws, neither is used for this slice. Batches
      // yielded for earlier slices have already gone out by then.
      answers = [await ask(month.first), await ask(month.last)];
    } catch (error) {
      console.error('[D394 ANAF]', messageOf(error));
      yield [failed(`Nu s-a putut contacta API-ul ANAF: ${toldMessage(error)}`)];
      return;
    }

    const [first, last] = answers.map(({ found }) => byPartner(found)) as [Known, Known];
    const [unknownFirst, unknownLast] = answers.map(({ notFound }) => byPartner(notFound)) as [
      Unknown,
      Unknown,
    ];
    const results: DeclarationCheckResult[] = [];
    await inTurns(slice, (partner) => {
      if (!isValidRoCui(partner.cui)) notAsked.add(named(partner.name, partner.cui));
      const standing = { partner, first: first.get(partner), last: last.get(partner), month, appliesCashVat };
      const isUnknown = [unknownFirst, unknownLast].map((partners) => partners.has(partner));
      // One answer for either date is enough. A partner not found on the first day whose last day
      // failed gives [true, false]: it counts as answered, yet the next step returns without
      // calling it missing.
      if (standing.first || standing.last || isUnknown.includes(true)) answered += 1;
      if (!standing.first && !standing.last) {
        // Whoever was not asked about, or asked about in vain, is not said to be missing.
        if (isUnknown.includes(false)) return;
        counts.unknown += 1;
        results.push(...isUnknownAtBothDates(partner, month));
        return;
      }
      // The last day's state is preferred, being the later one; the first day's serves when the
      // last brought no entry.
      const left = dayOfLeaving((standing.last ?? standing.first)?.stare);
      if (left) leftOn.set(partner.cui, left);
      const said = checkStanding(standing);
      results.push(...said);
      // Counts results, not partners: a partner with both D394-004 and D394-006 adds 2 to
      // reverseCharge.
      const count = (...codes: string[]) =>
        said.filter(({ cod_regula }) => codes.includes(cod_regula)).length;
      counts.inactive += count('D394-001');
      counts.withoutVat += count('D394-002');
      counts.reverseCharge += count('D394-004', 'D394-006');
    });
    // Both days fail alike: whoever reads of it wants to know once how many codes it concerns.
    const told = new Set<string>();
    for (const { batch, error } of answers.flatMap(({ errors }) => errors)) {
      // A code stays with the error met first. If the same 3 codes fail on both days, the first
      // day's error gains 3 and the last day's nothing. The set starts anew with each slice.
      const codes = batch.filter((code) => !told.has(code));
      for (const code of codes) told.add(code);
      if (codes.length > 0) failures.set(error, (failures.get(error) ?? 0) + codes.length);
    }
    // Once false it stays false; a slice without results leaves it as it was.
    isAllWell &&= results.every(isNoFault);
    yield results;
  }

  // These have the status avertisment, so a single failure is enough to withhold the sentence that
  // all is well.
  const ofFailures = Array.from(failures, ([error, codes]) => {
    const verb = codes === 1 ? 'Nu s-a putut' : 'Nu s-au putut';
    return failed(`${verb} verifica ${counted(codes, 'CUI', 'CUI-uri')}: ${error}`);
  });
  // Faults come first there: what the registers begin with tells whether they find any.
  const ofRegisters = checkInRegisters(partners, month, cui, leftOn);
  // Takes the first batch out of the generator, or an empty list if it has none. It starts after
  // the loop because leftOn is complete only then.
  const begin = (await ofRegisters.next()).value ?? [];
  isAllWell &&=
    notAsked.count === 0 &&
    Object.values(counts).every((count) => count === 0) &&
    [...ofFailures, ...begin].every(isNoFault);
  // Where both dates are the same day, the sentence names it once.
  const days =
    month.first === month.last
      ? text`la data de ${month.first}`
      : text`la datele ${month.first} și ${month.last}`;
  // The first sentence is unconditional, the others appear only where their condition holds. With
  // 2 inactive partners and nothing else to tell, the text is the first sentence followed by the
  // one on inactive partners.
  const sentences: [isSaid: boolean, sentence: string][] = [
    [true, `${checkedText(answered)} la ANAF (din ${fmtWhole(partners.count)} cu CUI) ${days}.`],
    [counts.inactive > 0, `${counted(counts.inactive, 'inactiv', 'inactivi')}.`],
    [counts.unknown > 0, `${counted(counts.unknown, 'radiat/inexistent', 'radiați/inexistenți')}.`],
    [counts.withoutVat > 0, `${counted(counts.withoutVat, 'neplătitor', 'neplătitori')} cu TVA dedus.`],
    [counts.reverseCharge > 0, `${counted(counts.reverseCharge, 'problemă', 'probleme')} de taxare inversă.`],
    [notAsked.count > 0, `Nu au putut fi verificați, fiindcă nu au un CUI valid: ${notAsked}.`],
    [isAllWell, 'Fără probleme detectate.'],
  ];
  const summary: DeclarationCheckResult = {
    categorie: 'D394 - ANAF',
    regula: `${counted(answered, 'partener verificat', 'parteneri verificați')} la ANAF`,
    cod_regula: 'D394-SUM',
    status: 'info',
    detalii: sentences.flatMap(([isSaid, sentence]) => (isSaid ? [sentence] : [])).join(' '),
    referinta_legala: 'OMFP 3769/2015 - Declarația 394',
  };
  yield [...ofFailures, summary, ...begin];
  // Goes on from the second batch, since the first was taken above and has been yielded with the
  // summary.
  yield* ofRegisters;
}

/**
 * A warning counts as a fault too, which is why failed lookups keep isAllWell from being true.
 */
const isNoFault = ({ status }: DeclarationCheckResult) => status === 'info' || status === 'ok';

/**
 * Keyed by object identity: a lookup succeeds only with the very partner object from the slice,
 * not with an equal copy.
 */
type Known = Map<DeclaredPartner, AnafSupplierCheck<unknown>['found'][number]>;
type Unknown = Map<DeclaredPartner, AnafSupplierCheck<unknown>['notFound'][number]>;

/** By the partners who were asked about: the answer writes their codes without leading zeros. */
function byPartner<Entry extends { suppliers: { partner: DeclaredPartner }[] }>(entries: Entry[]) {
  // One entry may answer for several suppliers; each of their partners then points to that same
  // entry.
  return new Map(entries.flatMap((entry) => entry.suppliers.map(({ partner }) => [partner, entry])));
}

/** A quarter counts from its first day: who left in its first month was registered when he invoiced. */
function monthOf(declaration: DeclarationImport): Month | null {
  const months = declaredMonths('D394', periodOfStored(declaration));
  // Months are counted through at twelve a year, so a first month below 1990 * 12 = 23880 is
  // refused. Null makes resultsOf report that the month is missing.
  if (!months || months.first < 1990 * 12 || months.last > 9999 * 12) return null;
  const { first, last, isOver } = daysOf(months);
  const words =
    months.first === months.last
      ? { whole: 'toată luna', during: 'în cursul lunii' }
      : { whole: 'toată perioada', during: 'în cursul perioadei' };
  // The later spread wins: while the period is not over, 'whole' speaks of both dates instead of
  // the entire period. If it is over, spreading false adds nothing.
  return { first, last, ...words, ...(!isOver && { whole: 'la ambele date' }) };
}

function failed(detalii: string): DeclarationCheckResult {
  return {
    categorie: 'D394 - ANAF',
    regula: 'Eroare comunicare ANAF',
    cod_regula: 'D394-ERR',
    status: 'avertisment',
    detalii,
    referinta_legala: '',
  };
}

/**
 * Has the code D394-000 in common with noPartners; the status tells them apart, a warning here and
 * mere information there.
 */
const noOperations: DeclarationCheckResult = {
  categorie: 'D394',
  regula: 'Nicio operațiune găsită',
  cod_regula: 'D394-000',
  status: 'avertisment',
  detalii: 'Declarația 394 nu conține operațiuni (elemente op1).',
  referinta_legala: '',
};

const noPartners: DeclarationCheckResult = {
  categorie: 'D394',
  regula: 'Niciun partener juridic de verificat',
  cod_regula: 'D394-000',
  status: 'info',
  detalii: 'Toți partenerii sunt persoane fizice sau nu au CUI valid.',
  referinta_legala: '',
};
