/*
 * Asks VIES about the partners of a stored D390 and turns the answers into check results.
 * Operations are added up into one partner per VAT number and asked about slice by slice; each
 * slice's answers are handed on as history, and the results are built only afterwards, from the
 * history read back. A second path asks again about failed answers alone, updates their rows in
 * place and rebuilds the results from the whole history. Both paths pass their results to
 * `replaceChecks`, so the history is the one source the messages are derived from.
 */
import type {
  DeclarationCheckCounts,
  DeclarationCheckResult,
  DeclarationOperation,
  ViesHistoryEntry,
  ViesReverifyResult,
} from '../../../../contract/declarations.ts';
import { asLongRun } from '../../../base/outside/outsideService.ts';
import { getDatabase } from '../../../config/database.ts';
import { isoTime } from '../../../utils/clock.ts';
import { messageOf, toldMessage } from '../../../utils/errors.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { slicesOf } from '../../../utils/lists.ts';
import { fmtWhole, round2 } from '../../../utils/money.ts';
import { failedViesAnswers, newViesAnswers, viesHistory } from '../../books/views/declaredRows.ts';
import { counted, named, text } from '../../corelatii/texts.ts';
import {
  checkEuSuppliers,
  extractEuVat,
  type ViesSupplier,
  type ViesSupplierCheck,
} from '../../registries/viesApi.ts';
import { checkedText, NameList } from './checkTexts.ts';
import { atWorkOn } from './declarationsAtWork.ts';
import { slicesByPartner, type Operations } from './partnerSlices.ts';
import { declarationOf, replaceChecks } from './storedChecks.ts';

/**
 * Asks VIES about the partners of a stored D390. It answers for the present day only and keeps no history, so
 * its answers are kept with their date, and the results are derived from them.
 */
export async function verifyD390(importId: number): Promise<DeclarationCheckCounts> {
  await declarationOf(importId, 'D390');
  // However many partners there are, a silent service is given up once.
  return asLongRun(() => replaceChecks(importId, 'D390', checkPartners(importId)));
}

/**
 * Yields two kinds of items: history for each slice, then results. The consumer must have stored
 * each history item before it asks for the next one, because the last step reads the answers back
 * instead of keeping them in memory.
 */
async function* checkPartners(
  importId: number,
): AsyncGenerator<DeclarationCheckResult[] | { history: Entry[] }> {
  const { operations, count, notAsked, slices } = await partnersOf(importId);
  // Two ways to have nobody to ask about: the declaration has no operations at all, or it has some
  // but none with a partner's code.
  if (count === 0) {
    yield [operations === 0 ? noOperations : noPartners];
    return;
  }
  for await (const partners of slices()) {
    let check: ViesSupplierCheck<EuPartner>;
    try {
      // An error thrown here ends the whole run with a single communication result. The failure of
      // a single partner does not throw: it comes back in `check.errors` and is kept in the
      // history with the other answers.
      check = await checkEuSuppliers(partners);
    } catch (error) {
      console.error('[D390 VIES]', messageOf(error));
      yield [failed(`Nu s-a putut contacta API-ul VIES: ${toldMessage(error)}`)];
      return;
    }
    yield { history: historyOf(check) };
  }
  yield* buildD390ResultsFromHistory(newViesAnswers(importId), notAsked);
}

/** Asks again about the partners whose last look-up failed. */
export function reverifyD390ViesErrors(importId: number): Promise<Omit<ViesReverifyResult, 'history'>> {
  return atWorkOn(importId, () => reverifyErrors(importId));
}

/**
 * Counts as resolved whatever VIES answered, be it valid or invalid. Of 10 failed rows, 5 now
 * valid, 2 invalid and 3 failed again give checked 10, resolved 7 and stillError 3.
 */
async function reverifyErrors(importId: number): Promise<Omit<ViesReverifyResult, 'history'>> {
  await declarationOf(importId, 'D390');
  let [checked, resolved] = [0, 0];
  await asLongRun(async () => {
    for await (const rows of failedViesAnswers(importId)) {
      const answers = await askAgain(rows);
      await storeAnswers(importId, answers);
      checked += rows.length;
      resolved += answers.filter(({ status }) => status !== 'eroare').length;
    }
  });
  // With no failed answers nothing was updated, so the stored results still match the history and
  // are left alone.
  if (checked > 0) {
    // The history does not tell which partners lack an EU code, so their names are gathered again
    // from the operations.
    const { notAsked } = await partnersOf(importId);
    const results = buildD390ResultsFromHistory(viesHistory(importId), notAsked);
    // The new results are generated from the history while they replace the old ones, so the
    // history has to stay in place.
    await replaceChecks(importId, 'D390', results, { keepsHistory: true });
  }
  return { checked, resolved, stillError: checked - resolved };
}

/**
 * Each history row travels through the check inside its supplier, so that the answer finds its way
 * back to the row's `id`. One answer can cover several suppliers; each of their rows gets its own
 * copy.
 */
async function askAgain(rows: ViesHistoryEntry[]): Promise<(Answer & { id: number })[]> {
  const check = await checkEuSuppliers(
    rows.map((row) => ({
      row,
      supplier_id: row.cod_operator,
      registration_number: row.cod_tara + row.cod_operator,
      name: row.den_partener,
    })),
  );
  return [
    ...[...check.valid, ...check.invalid].flatMap((item) =>
      item.suppliers.map(({ row }) => ({ id: row.id, ...answerOf(item) })),
    ),
    ...check.errors.flatMap(({ suppliers, error }) =>
      suppliers.map(({ row }) => ({ id: row.id, ...failureOf(error) })),
    ),
  ];
}

/** Until the results follow them, the declaration counts as one whose checks have not ended. */
async function storeAnswers(importId: number, answers: (Answer & { id: number })[]): Promise<void> {
  // Parts of 500 keep each transaction short. If a later part fails, the earlier ones stay
  // written, and the declaration is still marked as not verified.
  for (const part of slicesOf(answers, 500)) {
    await getDatabase().runTransaction(async (statements) => {
      // In the same transaction as the answers, so that no changed history is ever committed
      // beside a status that calls the old results final. Declarations in another status keep
      // theirs.
      await statements.run(
        "UPDATE d394_imports SET status = 'imported' WHERE id = ? AND status = 'verified'",
        [importId],
      );
      for (const { id, valid, status, den_vies, eroare, data_verificare } of part) {
        await statements.run(
          `UPDATE d390_vies_istoric SET valid = ?, status = ?, den_vies = ?, eroare = ?, data_verificare = ?
           WHERE id = ? AND import_id = ?`,
          [valid, status, den_vies, eroare, data_verificare, id, importId],
        );
      }
    });
    // Lets other waiting work run before the next part is written.
    await turnOfEventLoop();
  }
}

type Entry = Omit<ViesHistoryEntry, 'id'>;

/** In the shape in which VIES is asked about partners. */
interface EuPartner {
  /**
   * The code without the declared country; `registration_number` has the country in front. `count`
   * and `base` play no part in the question and are carried along for `historyOf`.
   */
  supplier_id: string;
  registration_number: string;
  name: string;
  count: number;
  base: number;
}

/** VIES knows the Union alone: whom it cannot be asked about is named. */
async function partnersOf(importId: number) {
  // VAT numbers already found to be unaskable, so that a partner with many operations is named
  // once.
  const unknown = new Set<string>();
  const notAsked = new NameList();
  const { partners, operations, read } = await slicesByPartner(importId, (row) => {
    const { code, vat } = numberOf(row);
    // Null leaves the operation out of the partners, though it still counts among the operations.
    if (code === '') return null;
    // The code may already carry its country: "DE" with "DE123456789" makes "DEDE123456789", so
    // the code is also tried by itself. A partner who fails both tries is named in the summary but
    // still keeps its key and counts as a partner.
    if (!unknown.has(vat) && !extractEuVat(vat) && !extractEuVat(code)) {
      unknown.add(vat);
      notAsked.add(named(row.den_partener ?? '', vat));
    }
    return vat;
  });
  return {
    count: partners,
    operations,
    notAsked,
    async *slices() {
      for (const slice of read()) yield await addedUp(slice);
    },
  };
}

/**
 * Relies on all operations of a partner being in the same slice; otherwise the partner would be
 * asked about twice, with partial sums. The name is that of its first operation, and the base
 * stays unrounded until `historyOf`.
 */
async function addedUp(operations: Operations): Promise<EuPartner[]> {
  const partners = new Map<string, EuPartner>();
  for await (const rows of operations) {
    for (const row of rows) {
      const { code, vat } = numberOf(row);
      let partner = partners.get(vat);
      if (!partner) {
        const name = row.den_partener ?? '';
        partner = { supplier_id: code, registration_number: vat, name, count: 0, base: 0 };
        partners.set(vat, partner);
      }
      partner.count += 1;
      partner.base += row.baza ?? 0;
    }
  }
  return [...partners.values()];
}

/** The same number in two countries is two partners. Greece goes by "EL" in VIES. */
function numberOf({
  cui_partener,
  tip_partener,
}: Pick<DeclarationOperation, 'cui_partener' | 'tip_partener'>) {
  // A country " gr " with the code "123 456 789" gives the code "123456789" and the VAT number
  // "EL123456789". Missing values become empty strings, and an empty code marks an operation
  // without a partner to ask about.
  const code = (cui_partener ?? '').replace(/\s/g, '');
  const country = (tip_partener ?? '').trim().toUpperCase();
  return { code, vat: (country === 'GR' ? 'EL' : country) + code };
}

/**
 * Makes one history row per VAT number asked about. Partners written differently can share a
 * number, so their operations and bases are added up, and the base is rounded once, after the sum.
 * The name is that of the first of them.
 */
function historyOf({ invalid, errors, valid }: ViesSupplierCheck<EuPartner>): Entry[] {
  const entryOf = (
    { countryCode, vatNumber, suppliers }: (typeof errors)[number] | (typeof valid)[number],
    answer: Answer,
  ): Entry => ({
    cod_tara: countryCode,
    cod_operator: vatNumber.slice(0, 50),
    vat_complet: (countryCode + vatNumber).slice(0, 60),
    den_partener: suppliers[0]?.name.slice(0, 255) ?? '',
    nr_operatiuni: suppliers.reduce((sum, { count }) => sum + count, 0),
    baza_totala: round2(suppliers.reduce((sum, { base }) => sum + base, 0)),
    ...answer,
  });
  return [
    ...invalid.map((item) => entryOf(item, answerOf(item))),
    ...errors.map((item) => entryOf(item, failureOf(item.error))),
    ...valid.map((item) => entryOf(item, answerOf(item))),
  ];
}

type Answer = Pick<Entry, 'valid' | 'status' | 'den_vies' | 'eroare' | 'data_verificare'>;

/**
 * An answer from VIES, stored with 1 or 0 as `valid`. An empty request date is replaced by the
 * present time, so that each answer has its date.
 */
function answerOf({ valid, name, requestDate }: Omit<ViesSupplier<unknown>, 'suppliers'>): Answer {
  return {
    valid: valid ? 1 : 0,
    status: valid ? 'valid' : 'invalid',
    den_vies: name?.slice(0, 255) ?? null,
    eroare: null,
    data_verificare: (requestDate || isoTime()).slice(0, 40),
  };
}

/**
 * `valid` is null rather than 0: a failed look-up says nothing about the number. The status
 * "eroare" is what later lets the row be asked about again.
 */
function failureOf(error: string): Answer {
  return {
    valid: null,
    status: 'eroare',
    den_vies: null,
    eroare: (error || unknownError).slice(0, 500),
    data_verificare: isoTime(),
  };
}

const unknownError = 'eroare necunoscută';

/** Of answers that come by status, the invalid ones first. */
async function* buildD390ResultsFromHistory(
  history: AsyncIterable<ViesHistoryEntry[]>,
  notAsked: NameList,
): AsyncGenerator<DeclarationCheckResult[]> {
  // Keyed by the status of the history rows, so a new status needs its own counter here.
  const counts = { invalid: 0, eroare: 0, valid: 0 };
  // Turns false for good with the first problem or the first partner who cannot be asked about. A
  // mere difference in names is enough to drop the closing sentence that all is well.
  let isAllWell = notAsked.count === 0;
  for await (const entries of history) {
    for (const { status } of entries) counts[status] += 1;
    const results = entries.flatMap((entry) => problemOf(entry) ?? []);
    isAllWell &&= results.length === 0;
    yield results;
  }
  // Failed look-ups count as partners but not as verified ones: 3 invalid, 5 valid and 2 failed
  // give 8 verified out of 10.
  const answered = counts.invalid + counts.valid;
  const sentences: [isSaid: boolean, sentence: string][] = [
    [true, `${checkedText(answered)} la VIES (din ${fmtWhole(answered + counts.eroare)} cu cod operator).`],
    [counts.invalid > 0, `${counts.invalid} cu VAT invalid.`],
    [counts.eroare > 0, `${counted(counts.eroare, 'eroare', 'erori')} de comunicare.`],
    [notAsked.count > 0, `Nu pot fi verificați la VIES, fiindcă nu au un cod din UE: ${notAsked}.`],
    [isAllWell, 'Fără probleme detectate.'],
  ];
  // Comes last, since the counts are complete only when the history has been read to its end. It
  // is yielded even if the history was empty.
  yield [
    {
      categorie,
      regula: `${counted(answered, 'partener verificat', 'parteneri verificați')} la VIES`,
      cod_regula: 'D390-SUM',
      status: 'info',
      detalii: sentences.flatMap(([isSaid, sentence]) => (isSaid ? [sentence] : [])).join(' '),
      referinta_legala: 'OMFP 3162/2020 - Declarația 390',
    },
  ];
}

/**
 * Null means nothing to report: the number is valid and the names agree, or one of them is
 * missing. A failed look-up becomes a warning and not an error, as the number may well be valid.
 */
function problemOf(entry: ViesHistoryEntry): DeclarationCheckResult | null {
  const { status, vat_complet, den_partener, den_vies, eroare } = entry;
  if (status === 'eroare') return failed(`Nu s-a putut verifica ${vat_complet}: ${eroare || unknownError}`);
  if (status === 'invalid') {
    // The name VIES gave is preferred, then the declared one; without either, the number itself
    // stands in.
    const name = den_vies || den_partener || vat_complet;
    return {
      categorie,
      regula: text`VAT invalid: ${name}`,
      cod_regula: 'D390-001',
      status: 'eroare',
      detalii:
        text`Codul VAT ${vat_complet} (${name}) nu este valid conform VIES. ` +
        text`${counted(entry.nr_operatiuni, 'operațiune', 'operațiuni')}, baza totală: ${entry.baza_totala} RON.`,
      referinta_legala: 'Regulamentul UE 904/2010 - Cooperare administrativă TVA',
    };
  }
  if (!hasOtherName(entry)) return null;
  return {
    categorie,
    regula: text`Nume diferit: ${den_partener}`,
    cod_regula: 'D390-002',
    status: 'avertisment',
    detalii: text`Numele din VIES "${den_vies}" diferă de cel din declarație "${den_partener}" (VAT: ${vat_complet}).`,
    referinta_legala: '',
  };
}

/** Legal forms and abbreviations differ everywhere: the beginning of one name in the other is enough. */
function hasOtherName({ den_partener, den_vies }: Entry): boolean {
  const [declared, registered] = [den_partener, den_vies ?? ''].map((name) => name.trim().toUpperCase());
  // VIES may give no name, and a missing name is no difference.
  if (!declared || !registered) return false;
  // "ALFA GMBH" and "ALFA HANDELS GMBH" agree, because "ALFA " is in both. "GMBH ALFA TRADE"
  // agrees with "ALFA TRADE" by the second test alone. "BETA SRL" and "ALFA GMBH" fail both tests
  // and are reported.
  return !registered.includes(declared.slice(0, 5)) && !declared.includes(registered.slice(0, 5));
}

const categorie = 'D390 - VIES';

/**
 * Serves both a service that could not be reached at all and a single partner whose look-up
 * failed; only the details differ.
 */
function failed(detalii: string): DeclarationCheckResult {
  return {
    categorie,
    regula: 'Eroare comunicare VIES',
    cod_regula: 'D390-ERR',
    status: 'avertisment',
    detalii,
    referinta_legala: '',
  };
}

/**
 * Shares its rule code with `noPartners`; the status tells them apart, as an empty declaration is
 * a warning and one without codes is only information.
 */
const noOperations: DeclarationCheckResult = {
  categorie: 'D390',
  regula: 'Nicio operațiune găsită',
  cod_regula: 'D390-000',
  status: 'avertisment',
  detalii: 'Declarația 390 nu conține operațiuni.',
  referinta_legala: '',
};

const noPartners: DeclarationCheckResult = {
  categorie: 'D390',
  regula: 'Niciun partener de verificat',
  cod_regula: 'D390-000',
  status: 'info',
  detalii: 'Nu s-au găsit parteneri cu cod operator valid.',
  referinta_legala: '',
};
