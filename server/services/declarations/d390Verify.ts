/*
 * Checks the partners of a stored D390 against VIES and turns the answers into check results. A
 * full check groups the stored operations by partner, asks about them, replaces the import's rows
 * in d390_vies_istoric and saves the results along with them. A repeated check asks only about
 * rows with status 'eroare' and updates them in place, so it depends on the history that a full
 * check has left. Both ways build their results with the same function from history rows, and
 * saving goes through saveChecks.
 */
import type {
  DeclarationCheckResult,
  DeclarationOperation,
  ViesHistoryEntry,
  ViesReverifyResult,
} from '../../../contract/declarations.ts';
import { getDatabase, type Statements } from '../../config/database.ts';
import { isoTime } from '../../utils/clock.ts';
import { messageOf, toldMessage } from '../../utils/errors.ts';
import { fmtWhole, round2 } from '../../utils/money.ts';
import { slices } from '../books/slices.ts';
import { counted, named, text } from '../corelatii/texts.ts';
import {
  checkEuSuppliers,
  extractEuVat,
  type ViesSupplier,
  type ViesSupplierCheck,
} from '../registries/viesApi.ts';
import { checkedText, NameList } from './checkTexts.ts';
import { declarationOf, insertRows, saveChecks } from './storedChecks.ts';

/**
 * Asks VIES about the partners of a stored D390. It answers for the present day only and keeps no history, so
 * its answers are kept with their date, and the results are derived from them.
 */
export async function verifyD390(importId: number): Promise<DeclarationCheckResult[]> {
  const { user_id } = await declarationOf(importId, 'D390');
  const { operations, partners, notAsked } = await readPartners(importId);
  // Both early ends save an empty history, which also deletes the answers of an earlier run: they
  // would describe operations that the declaration no longer has.
  if (operations === 0) return save([], [noOperations]);
  if (partners.length === 0) return save([], [noPartners]);
  let check: ViesSupplierCheck<EuPartner>;
  try {
    check = await checkEuSuppliers(partners);
  } catch (error) {
    console.error('[D390 VIES]', messageOf(error));
    // When the whole request fails, no history is left either. A repeated check then finds no
    // failed rows and returns zeros, so only a new full check asks again.
    return save([], [failed(`Nu s-a putut contacta API-ul VIES: ${toldMessage(error)}`)]);
  }
  const history = historyOf(check);
  return save(history, buildD390ResultsFromHistory(history, notAsked));

  function save(history: Entry[], results: DeclarationCheckResult[]) {
    return saveChecks(importId, 'D390', async (statements) => {
      await statements.run('DELETE FROM d390_vies_istoric WHERE import_id = ?', [importId]);
      // The values follow the same order as the column names given to insertRows: import, user,
      // then `columns`. Changing one list without the other would put values under the wrong
      // names.
      const rows = history.map((entry) => [importId, user_id, ...columns.map((column) => entry[column])]);
      await insertRows(statements, 'd390_vies_istoric', ['import_id', 'user_id', ...columns], rows);
      return results;
    });
  }
}

/** Asks again about the partners whose last look-up failed. */
export async function reverifyD390ViesErrors(importId: number): Promise<ViesReverifyResult> {
  await declarationOf(importId, 'D390');
  const history = await readViesHistory(importId);
  const failedRows = history.filter(({ status }) => status === 'eroare');
  // Nothing is saved here, so the stored results stay as they were.
  if (failedRows.length === 0) return { checked: 0, resolved: 0, stillError: 0, history };

  // Each history row travels inside the supplier that is asked about, since the answer comes back
  // by VAT number and the update needs the row's id.
  const check = await checkEuSuppliers(
    failedRows.map((row) => ({
      row,
      supplier_id: row.cod_operator,
      registration_number: row.cod_tara + row.cod_operator,
      name: row.den_partener,
    })),
  );
  // One answer may stand for several suppliers, so it is spread over all their rows. Valid and
  // invalid answers take one shape, failures another, and both have the columns that the UPDATE
  // sets.
  const updates = [
    ...[...check.valid, ...check.invalid].flatMap((item) =>
      item.suppliers.map(({ row }) => ({ id: row.id, ...answerOf(item) })),
    ),
    ...check.errors.flatMap(({ suppliers, error }) =>
      suppliers.map(({ row }) => ({ id: row.id, ...failureOf(error) })),
    ),
  ];
  // Partners that could not be asked about have no row in the history. They are gathered again
  // from the operations, or the new summary would lose their names.
  const { notAsked } = await readPartners(importId);
  let after: ViesHistoryEntry[] = [];
  await saveChecks(importId, 'D390', async (statements) => {
    for (const { id, valid, status, den_vies, eroare, data_verificare } of updates) {
      await statements.run(
        `UPDATE d390_vies_istoric SET valid = ?, status = ?, den_vies = ?, eroare = ?, data_verificare = ?
         WHERE id = ? AND import_id = ?`,
        [valid, status, den_vies, eroare, data_verificare, id, importId],
      );
    }
    // Read after the updates and through the same statements, so that the results rest on the new
    // answers. The whole history is needed, not just the repeated rows, because the results are
    // built anew for every partner in it.
    after = await readViesHistory(importId, statements);
    return buildD390ResultsFromHistory(after, notAsked);
  });
  // An answer of 'invalid' counts as resolved too, for VIES did reply. Of three failed rows that
  // turn out valid, invalid and failed again, two are resolved and one is still an error.
  return {
    checked: failedRows.length,
    resolved: updates.filter(({ status }) => status !== 'eroare').length,
    stillError: after.filter(({ status }) => status === 'eroare').length,
    history: after,
  };
}

/** In the order in which it is read: what is wrong first. */
export async function readViesHistory(
  importId: number,
  statements: Statements = getDatabase(),
): Promise<ViesHistoryEntry[]> {
  return statements.all<ViesHistoryEntry>(
    `SELECT * FROM d390_vies_istoric WHERE import_id = ?
     ORDER BY CASE status WHEN 'invalid' THEN 1 WHEN 'eroare' THEN 2 ELSE 3 END, den_partener, id`,
    [importId],
  );
}

/**
 * A row not yet stored has no id. Rows read back fit this type as well, so the same function
 * builds results from both.
 */
type Entry = Omit<ViesHistoryEntry, 'id'>;

/**
 * These names serve both as SQL columns and as keys of an entry. The compiler refuses a name that
 * is no key of Entry, but does not notice one left out.
 */
const columns = [
  'cod_tara',
  'cod_operator',
  'vat_complet',
  'den_partener',
  'den_vies',
  'valid',
  'status',
  'eroare',
  'nr_operatiuni',
  'baza_totala',
  'data_verificare',
] as const satisfies (keyof Entry)[];

/** In the shape in which VIES is asked about partners. */
interface EuPartner {
  /**
   * The operator's code without spaces and without the country that the operation gives beside it.
   */
  supplier_id: string;
  /**
   * Country and code together, which is also the key under which operations are grouped.
   */
  registration_number: string;
  name: string;
  count: number;
  /**
   * Added up unrounded; historyOf rounds the final sum.
   */
  base: number;
}

/**
 * The same number in two countries is two partners. VIES knows the Union alone, where Greece goes by "EL"; whom it
 * cannot be asked about is named.
 */
async function readPartners(importId: number) {
  const partners = new Map<string, EuPartner>();
  let operations = 0;
  for await (const rows of slices<DeclarationOperation>(importId, {
    select: 'tip_partener, cui_partener, den_partener, baza',
    from: 'd394_operatiuni',
  })) {
    // Rows without a partner code count as well. That is how verifyD390 tells a declaration
    // without operations from one whose operations name no partner code.
    operations += rows.length;
    for (const row of rows) {
      const code = (row.cui_partener ?? '').replace(/\s/g, '');
      if (code === '') continue;
      const country = (row.tip_partener ?? '').trim().toUpperCase();
      // The country is read from tip_partener: 'gr' with the code '12 345' gives 'EL12345'. Spaces
      // and case therefore do not split one partner in two.
      const vat = (country === 'GR' ? 'EL' : country) + code;
      let partner = partners.get(vat);
      if (!partner) {
        // The name of the first operation stands for the partner; later spellings are ignored.
        const name = row.den_partener ?? '';
        partner = { supplier_id: code, registration_number: vat, name, count: 0, base: 0 };
        partners.set(vat, partner);
      }
      partner.count += 1;
      partner.base += row.baza ?? 0;
    }
  }
  const all = [...partners.values()];
  const notAsked = new NameList();
  for (const { name, registration_number, supplier_id } of all) {
    // Either form will do: the code may already bring its own country, in which case the joined
    // form can fail where the code alone is recognised.
    if (extractEuVat(registration_number) || extractEuVat(supplier_id)) continue;
    notAsked.add(named(name, registration_number));
  }
  return { operations, partners: all, notAsked };
}

function historyOf({ invalid, errors, valid }: ViesSupplierCheck<EuPartner>): Entry[] {
  // Suppliers that share one VAT number become one entry, under the first one's name. Counts of 2
  // and 3 with bases of 100.10 and 50.25 give 5 operations and 150.35. The lengths are cut before
  // storing.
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

/**
 * The part of an entry that a repeated check overwrites. Names, counts and bases from the
 * declaration stay untouched.
 */
type Answer = Pick<Entry, 'valid' | 'status' | 'den_vies' | 'eroare' | 'data_verificare'>;

/**
 * The date is the one VIES gives, or the present time where it gives none.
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
 * `valid` is null here and not 0: without an answer the number is neither valid nor invalid, and
 * the status keeps it out of both groups.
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

/**
 * Gives one result for each invalid number, each failed look-up and each differing name, in that
 * order, and then the summary, which comes even when the history is empty.
 */
function buildD390ResultsFromHistory(history: Entry[], notAsked: NameList): DeclarationCheckResult[] {
  const [invalid, errors, valid] = (['invalid', 'eroare', 'valid'] as const).map((status) =>
    history.filter((entry) => entry.status === status),
  ) as [Entry[], Entry[], Entry[]];
  // Failed look-ups are not counted as checked: of 10 entries with 1 invalid and 2 failed, the
  // summary says 8 out of 10.
  const answered = invalid.length + valid.length;
  const renamed = valid.filter(hasOtherName);
  // Failed look-ups and partners that could not be asked about also withhold the sentence that all
  // is well, since nothing is known of them.
  const isAllWell = invalid.length + errors.length + renamed.length + notAsked.count === 0;
  const sentences: [isSaid: boolean, sentence: string][] = [
    [true, `${checkedText(answered)} la VIES (din ${fmtWhole(history.length)} cu cod operator).`],
    [invalid.length > 0, `${invalid.length} cu VAT invalid.`],
    [errors.length > 0, `${counted(errors.length, 'eroare', 'erori')} de comunicare.`],
    [notAsked.count > 0, `Nu pot fi verificați la VIES, fiindcă nu au un cod din UE: ${notAsked}.`],
    [isAllWell, 'Fără probleme detectate.'],
  ];
  return [
    ...invalid.map((entry): DeclarationCheckResult => {
      // Empty names are passed over too, hence `||`; the number is the last resort.
      const name = entry.den_vies || entry.den_partener || entry.vat_complet;
      return {
        categorie,
        regula: text`VAT invalid: ${name}`,
        cod_regula: 'D390-001',
        status: 'eroare',
        detalii:
          text`Codul VAT ${entry.vat_complet} (${name}) nu este valid conform VIES. ` +
          text`${counted(entry.nr_operatiuni, 'operațiune', 'operațiuni')}, baza totală: ${entry.baza_totala} RON.`,
        referinta_legala: 'Regulamentul UE 904/2010 - Cooperare administrativă TVA',
      };
    }),
    ...errors.map(({ vat_complet, eroare }) =>
      failed(`Nu s-a putut verifica ${vat_complet}: ${eroare || unknownError}`),
    ),
    ...renamed.map(({ den_partener, den_vies, vat_complet }): DeclarationCheckResult => ({
      categorie,
      regula: text`Nume diferit: ${den_partener}`,
      cod_regula: 'D390-002',
      status: 'avertisment',
      detalii: text`Numele din VIES "${den_vies}" diferă de cel din declarație "${den_partener}" (VAT: ${vat_complet}).`,
      referinta_legala: '',
    })),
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

/** Legal forms and abbreviations differ everywhere: the beginning of one name in the other is enough. */
function hasOtherName({ den_partener, den_vies }: Entry): boolean {
  // 'SC ALFA TRADE' and 'ALFA TRADE SRL' agree: 'SC AL' is not in the second, but 'ALFA ' is in
  // the first. A warning needs both directions to fail.
  const [declared, registered] = [den_partener, den_vies ?? ''].map((name) => name.trim().toUpperCase());
  // Without a name on either side there is nothing to compare, so no warning is given.
  if (!declared || !registered) return false;
  return !registered.includes(declared.slice(0, 5)) && !declared.includes(registered.slice(0, 5));
}

const categorie = 'D390 - VIES';

/**
 * Serves both a request that failed as a whole and a single partner's failed look-up. It warns and
 * is no error, because it says nothing about the partner's number.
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

const noOperations: DeclarationCheckResult = {
  categorie: 'D390',
  regula: 'Nicio operațiune găsită',
  cod_regula: 'D390-000',
  status: 'avertisment',
  detalii: 'Declarația 390 nu conține operațiuni.',
  referinta_legala: '',
};

/**
 * Shares its rule code with noOperations; only the status and the texts tell the two apart.
 */
const noPartners: DeclarationCheckResult = {
  categorie: 'D390',
  regula: 'Niciun partener de verificat',
  cod_regula: 'D390-000',
  status: 'info',
  detalii: 'Nu s-au găsit parteneri cu cod operator valid.',
  referinta_legala: '',
};
