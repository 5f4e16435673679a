/*
 * Loads a stored D394, settles the cases in which nobody can be checked, and otherwise judges the
 * partners and hands the list of results to saveChecks. The partner check asks ANAF about the same
 * partners for two dates and turns the answers into maps keyed by the partner objects themselves,
 * so the objects sent out must be the ones that come back. Each partner is then judged from its
 * pair of entries, while counters gather what the closing summary needs. Failures at ANAF become
 * results with the code D394-ERR instead of exceptions. The register checks come last, as they use
 * the state that ANAF gave.
 */
import { isValidRoCui } from '../../../contract/companyCodes.ts';
import { declaredMonths } from '../../../contract/declaredMonths.ts';
import type { DeclarationCheckResult, DeclarationImport } from '../../../contract/declarations.ts';
import { messageOf, toldMessage } from '../../utils/errors.ts';
import { isoTime } from '../../utils/clock.ts';
import { groupedBy } from '../../utils/lists.ts';
import { fmtWhole } from '../../utils/money.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { inTurns } from '../../utils/longLists.ts';
import { counted, named, text } from '../corelatii/texts.ts';
import { checkSuppliers, type AnafSupplierCheck } from '../registries/anafApi.ts';
import { checkedText, listed } from './checkTexts.ts';
import { daysOf, periodOfStored } from './coveredMonths.ts';
import { verifyOnrcPartnersD394, verifyRelatedPartiesByAdminD394 } from './d394Registers.ts';
import { readPartners, type DeclaredPartner } from './d394Partners.ts';
import { checkStanding, isUnknownAtBothDates, type Month } from './d394Standing.ts';
import { declarationOf, saveChecks } from './storedChecks.ts';

/**
 * Checks the partners of a stored D394: their standing at the tax authority on the first and on the last day of
 * its month, their state in the trade register, and who leads them. The results replace the earlier ones.
 */
export async function verifyD394(importId: number): Promise<DeclarationCheckResult[]> {
  const declaration = await declarationOf(importId, 'D394');
  const { cui, sistem_tva } = declaration;
  const { operations, partners, withoutCode } = await readPartners(importId);
  const month = monthOf(declaration);
  // The order of the cases decides the message: a declaration without operations is told as such
  // before the empty partner list is looked at, and a missing month matters only when there is
  // somebody to check.
  const results =
    operations === 0
      ? [noOperations]
      : partners.length === 0
        ? [noPartners]
        : month === null
          ? [failed('Declarația nu spune luna și anul, deci partenerii nu au fost verificați la ANAF.')]
          : await checkPartners(partners, month, { cui, withoutCode, appliesCashVat: sistem_tva === '1' });
  return saveChecks(importId, 'D394', results, { verified_at: isoTime() });
}

interface Declarant {
  cui: string | null;
  /** Partners who are declared as VAT payers without a code that a company can have. */
  withoutCode: string[];
  /**
   * True only for a stored sistem_tva of '1'; null or another value counts as false.
   */
  appliesCashVat: boolean;
}

async function checkPartners(
  partners: DeclaredPartner[],
  month: Month,
  { cui, withoutCode, appliesCashVat }: Declarant,
): Promise<DeclarationCheckResult[]> {
  // The partner object travels along with its code, which lets byPartner find it again in the
  // answer without comparing codes.
  const asked = partners.map((partner) => ({ partner, supplier_id: partner.cui }));
  type Answer = AnafSupplierCheck<(typeof asked)[number]>;
  let answers: [first: Answer, last: Answer];
  try {
    const ask = (date: string) => checkSuppliers(asked, date, undefined, { skipSaftPrefix: true });
    // The second date is asked about only after the first has been answered, and the order first,
    // last is what the destructuring below relies on. If either call throws, both answers are
    // dropped.
    answers = [await ask(month.first), await ask(month.last)];
  } catch (error) {
    console.error('[D394 ANAF]', messageOf(error));
    // This ends the check with a single result: no register check runs and no summary is written.
    // Failures that concern only some codes arrive in errors and are handled further down.
    return [failed(`Nu s-a putut contacta API-ul ANAF: ${toldMessage(error)}`)];
  }

  const [first, last] = answers.map(({ found }) => byPartner(found)) as [Known, Known];
  const [unknownFirst, unknownLast] = answers.map(({ notFound }) => byPartner(notFound)) as [
    Unknown,
    Unknown,
  ];
  const results: DeclarationCheckResult[] = [];
  // These counters feed both the sentences of the summary and isAllWell.
  const counts = { inactive: 0, unknown: 0, withoutVat: 0, reverseCharge: 0 };
  for (const [i, partner] of partners.entries()) {
    // Gives way to other work after each 4999 partners at first and then every 5000, at indexes
    // 4999, 9999 and so on, so a long list does not hold up the server.
    if (i % 5000 === 4999) await turnOfEventLoop();
    const standing = { partner, first: first.get(partner), last: last.get(partner), month, appliesCashVat };
    // An entry for one of the two dates is enough for checkStanding; only partners with neither go
    // through the branch below.
    if (!standing.first && !standing.last) {
      // Whoever was not asked about, or asked about in vain, is not said to be missing.
      if (!unknownFirst.has(partner) || !unknownLast.has(partner)) continue;
      // Reached only when both dates answered "not found". A partner not found on the first day
      // whose batch failed on the last is skipped here and shows up among the failures.
      counts.unknown += 1;
      results.push(...isUnknownAtBothDates(partner, month));
      continue;
    }
    const said = checkStanding(standing);
    results.push(...said);
    // Counts results by rule code, not partners: one partner with both D394-004 and D394-006 adds
    // 2 to reverseCharge.
    const count = (...codes: string[]) => said.filter(({ cod_regula }) => codes.includes(cod_regula)).length;
    counts.inactive += count('D394-001');
    counts.withoutVat += count('D394-002');
    counts.reverseCharge += count('D394-004', 'D394-006');
  }

  // Both days fail alike: whoever reads of it wants to know once how many codes it concerns.
  for (const [error, failures] of groupedBy(
    answers.flatMap(({ errors }) => errors),
    ({ error }) => error,
  )) {
    // The set keeps a code that failed on both days from counting twice: a batch of 100 codes
    // failing alike on each date gives 100, not 200.
    const codes = new Set(failures.flatMap(({ batch }) => batch)).size;
    const verb = codes === 1 ? 'Nu s-a putut' : 'Nu s-au putut';
    results.push(failed(`${verb} verifica ${counted(codes, 'CUI', 'CUI-uri')}: ${error}`));
  }
  // Kept apart from results so that the summary can be placed between the two. The trade register
  // check gets the state of the last day, or of the first when the last has none, or undefined.
  const ofRegisters = [
    ...(await verifyOnrcPartnersD394(
      partners,
      month,
      (partner) => (last.get(partner) ?? first.get(partner))?.stare,
    )),
    ...(await verifyRelatedPartiesByAdminD394(cui, partners)),
  ];
  // The union of the four maps counts a partner once, even if known on the first day and not found
  // on the last. An answer for one date is enough to be counted.
  const answered = new Set(
    [first, last, unknownFirst, unknownLast].flatMap((partners) => [...partners.keys()]),
  );
  // A copy, because the loop below adds names and the caller's list must stay as it is.
  const notAsked = [...withoutCode];
  await inTurns(partners, ({ name, cui }) => {
    if (!isValidRoCui(cui)) notAsked.push(named(name, cui));
  });
  // Warnings count against this even without a counter, such as the failures pushed above, so it
  // must be worked out after them.
  const isAllWell =
    notAsked.length === 0 &&
    Object.values(counts).every((count) => count === 0) &&
    [...results, ...ofRegisters].every(({ status }) => status === 'info' || status === 'ok');
  const days =
    month.first === month.last
      ? text`la data de ${month.first}`
      : text`la datele ${month.first} și ${month.last}`;
  // The sentences are joined in this order, and the first is always said. With 2 inactive partners
  // and nothing else to tell, the first two appear and the last does not, since a counter above
  // zero makes isAllWell false.
  const sentences: [isSaid: boolean, sentence: string][] = [
    [true, `${checkedText(answered.size)} la ANAF (din ${fmtWhole(partners.length)} cu CUI) ${days}.`],
    [counts.inactive > 0, `${counted(counts.inactive, 'inactiv', 'inactivi')}.`],
    [counts.unknown > 0, `${counted(counts.unknown, 'radiat/inexistent', 'radiați/inexistenți')}.`],
    [counts.withoutVat > 0, `${counted(counts.withoutVat, 'neplătitor', 'neplătitori')} cu TVA dedus.`],
    [counts.reverseCharge > 0, `${counted(counts.reverseCharge, 'problemă', 'probleme')} de taxare inversă.`],
    [notAsked.length > 0, `Nu au putut fi verificați, fiindcă nu au un CUI valid: ${listed(notAsked)}.`],
    [isAllWell, 'Fără probleme detectate.'],
  ];
  results.push({
    categorie: 'D394 - ANAF',
    regula: `${counted(answered.size, 'partener verificat', 'parteneri verificați')} la ANAF`,
    cod_regula: 'D394-SUM',
    status: 'info',
    detalii: sentences.flatMap(([isSaid, sentence]) => (isSaid ? [sentence] : [])).join(' '),
    referinta_legala: 'OMFP 3769/2015 - Declarația 394',
  });
  return [...results, ...ofRegisters];
}

type Known = Map<DeclaredPartner, AnafSupplierCheck<unknown>['found'][number]>;
type Unknown = Map<DeclaredPartner, AnafSupplierCheck<unknown>['notFound'][number]>;

/** By the partners who were asked about: the answer writes their codes without leading zeros. */
function byPartner<Entry extends { suppliers: { partner: DeclaredPartner }[] }>(entries: Entry[]) {
  // An entry with several suppliers yields one pair for each, all sharing that entry. If a partner
  // occurs twice, the later entry stays.
  return new Map(entries.flatMap((entry) => entry.suppliers.map(({ partner }) => [partner, entry])));
}

/** A quarter counts from its first day: who left in its first month was registered when he invoiced. */
function monthOf(declaration: DeclarationImport): Month | null {
  const months = declaredMonths('D394', periodOfStored(declaration));
  // Months are running numbers, twelve to a year, so the bounds are 23880 and 119988. A period
  // outside them is treated like a missing one, and no date is built from it.
  if (!months || months.first < 1990 * 12 || months.last > 9999 * 12) return null;
  const { first, last, isOver } = daysOf(months);
  const words =
    months.first === months.last
      ? { whole: 'toată luna', during: 'în cursul lunii' }
      : { whole: 'toată perioada', during: 'în cursul perioadei' };
  // The last spread must come after words, as it replaces whole while the period is still running;
  // during stays as chosen.
  return { first, last, ...words, ...(!isOver && { whole: 'la ambele date' }) };
}

/**
 * The warning status matters: it keeps the summary from saying that no problems were found.
 */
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
 * Shares its code with noPartners, so the two differ by status and text: this one is a warning,
 * the other mere information.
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
