/*
 * Asks ANAF about the Romanian suppliers and reports those that are inactive, that charged VAT
 * without being registered, that use cash or split VAT, or that ANAF does not know.
 * verifyAnafSuppliers selects and asks, reportAnswer sorts the answer by status, and inactivity
 * and deductedVat look up the invoices that decide whether a status matters. Suppliers confirmed
 * as VAT payers are also left in run.anafVatCuis for the rest of the run. Nothing is asked while
 * the setting is off, and a failure becomes a finding instead of ending the run.
 */
import { settings } from '../../../../config/settings.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  checkSuppliers,
  effectiveInactiveDate,
  type AnafSupplierCheck,
} from '../../../registries/anafApi.ts';
import { counted, markup, optional, report, rulesOf, text, type Notice, type Run } from '../shared.ts';
import {
  failureOf,
  invoicesInWords,
  invoicesOf,
  link,
  namesOf,
  partnersOf,
  referenceDate,
  summarise,
  type Listed,
} from './partners.ts';

const inactiveTaxpayers = link('https://www.anaf.ro/inactivi/', 'lista contribuabililor inactivi');

export const anafSupplierRules = rulesOf({
  'ANAF-001': {
    finds: 'Furnizori declarați inactivi de ANAF la data tranzacției.',
    needs: 'documents',
    category: 'Verificare ANAF',
    law: 'Cod Fiscal art.11 alin.12 - Contribuabili inactivi',
    tips: [
      'Furnizorul era <strong>inactiv fiscal</strong> la data tranzacției: nici TVA, nici cheltuiala din factură nu sunt deductibile.',
      `Verificați data exactă a inactivării în ${inactiveTaxpayers}: contează dacă factura este emisă înainte sau după ea.`,
      'Scoateți TVA din <code>4426</code> și corectați <strong>D300</strong> și <strong>D394</strong> pentru luna facturii.',
      'Verificați furnizorii noi la ANAF înainte de prima lor factură.',
    ],
  },
  'ANAF-002': {
    finds: 'TVA dedusă de la furnizori care nu sunt înregistrați în scopuri de TVA.',
    needs: 'documents',
    category: 'Verificare ANAF',
    law: 'Cod Fiscal art.297 - Dreptul de deducere a TVA',
    tips: [
      'Verificați pe factură dacă furnizorul a trecut TVA fără să fie înregistrat: cereți-i o factură corectată, fără TVA.',
      'Scoateți suma din <code>4426</code> și corectați <strong>D300</strong> și <strong>D394</strong>: TVA-ul nu este deductibil.',
      'Dacă pe factură nu apare TVA, greșeala este la înregistrare: schimbați codul de taxă al liniilor.',
    ],
  },
  'ANAF-003': {
    finds: 'Furnizori care aplică TVA la încasare.',
    needs: 'documents',
    category: 'Verificare ANAF',
    status: 'info',
    law: 'Cod Fiscal art.282^2 - TVA la încasare',
    tips: [
      'TVA din facturile acestui furnizor se deduce <strong>la plată</strong>: până atunci rămâne în <code>4428</code>.',
      'La fiecare plată înregistrați <code>4426 = 4428</code>, în proporția sumei achitate.',
    ],
  },
  'ANAF-004': {
    finds: 'Furnizori înscriși la plata defalcată a TVA.',
    needs: 'documents',
    category: 'Verificare ANAF',
    status: 'info',
    law: 'OUG 23/2017 - Plata defalcată a TVA',
    tips: [
      'Plata defalcată a TVA a fost desființată în 2022: facturile mai noi se plătesc integral în contul curent al furnizorului.',
      'La facturile mai vechi, verificați în extras că TVA a fost plătit separat, în <strong>contul de TVA</strong> trecut pe factură.',
    ],
  },
  'ANAF-005': {
    finds: 'Furnizori pe care ANAF nu îi găsește după cod.',
    needs: 'documents',
    category: 'Verificare ANAF',
    status: 'avertisment',
    law: 'Verificare manuală recomandată',
    tips: [
      'Comparați codul din <strong>fișa furnizorului</strong> cu cel de pe factură: de regulă lipsește sau este inversată o cifră.',
      'Prefixul <code>00</code> din <code>SupplierID</code> este numai pentru firme românești: persoanele fizice și firmele străine au alt prefix.',
      'Dacă factura poartă chiar acest cod, cereți furnizorului certificatul de înregistrare înainte de a deduce TVA și cheltuiala.',
    ],
  },
  'ANAF-ERR': {
    finds: 'ANAF nu a putut fi întrebat despre furnizori.',
    ofRegistry: true,
    needs: 'documents',
    category: 'Verificare ANAF',
    status: 'avertisment',
    title: 'Eroare comunicare ANAF API',
  },
  'ANAF-SUM': {
    finds: 'Sumar al verificărilor furnizorilor la ANAF.',
    ofRegistry: true,
    needs: 'documents',
    category: 'Verificare ANAF',
    law: 'Cod Fiscal art.11',
  },
});

/**
 * Both types are derived from the registry's own, so they follow it when it changes. Listed is the
 * kind of supplier sent with the question, and it comes back attached to each answer.
 */
type Answer = AnafSupplierCheck<Listed>;
type Found = Answer['found'][number];

/** ANAF-001 to ANAF-005: what the tax authority says of the Romanian suppliers, as of the period's last day. */
export async function verifyAnafSuppliers(run: Run): Promise<void> {
  if (!settings.outside.anaf) return;
  const date = await referenceDate(run);
  // Other prefixes stand for private persons and foreign firms, as the tips of ANAF-005 say, so
  // they are not asked about.
  const suppliers = (await partnersOf(run, 'suppliers')).filter(({ supplier_id }) =>
    supplier_id.startsWith('00'),
  );
  try {
    const answer = await checkSuppliers(suppliers, date, (asked, partners) =>
      run.onProgress('verify_anaf', `Interogare ANAF ${asked}/${partners} furnizori...`, { asked, partners }),
    );
    // Only an explicit true counts, so a supplier whose status is missing is not taken for a VAT
    // payer. The set is filled before anything is reported and stays filled even if reportAnswer
    // fails.
    for (const { cui, scpTVA } of answer.found) if (scpTVA === true) run.anafVatCuis.add(cui);
    // The await matters: reportAnswer queries invoices, and without it a failure there would
    // bypass the catch below.
    await reportAnswer(run, answer, date);
  } catch (error) {
    // Covers a failure of the whole verification. Batches that failed on their own arrive in the
    // answer's errors and are reported one by one in reportAnswer.
    report(run, anafSupplierRules['ANAF-ERR'], {
      findings: {
        title: 'Eroare la verificarea ANAF',
        details:
          `Nu s-a putut contacta API-ul ANAF: ${failureOf('[ANAF Error]', error)}. ` +
          'Verificarea va fi disponibilă la următoarea rulare.',
      },
    });
  }
}

async function reportAnswer(run: Run, { found, notFound, errors }: Answer, date: string): Promise<void> {
  // Statuses are compared strictly with true or false, so one that ANAF left out leads to no
  // finding. The groups may overlap: one supplier can be both inactive and on cash VAT.
  const inactive = found.filter(({ statusInactiv }) => statusInactiv === true);
  const cashVat = found.filter(({ statusTvaIncasare }) => statusTvaIncasare === true);
  // The findings are collected under their rule codes before any is reported, because the summary
  // at the end depends on which of the lists are empty.
  const findings = {
    'ANAF-001': await findingsOf(inactive, (supplier) => inactivity(run, supplier)),
    'ANAF-002': await findingsOf(
      found.filter(({ scpTVA }) => scpTVA === false),
      (supplier) => deductedVat(run, supplier, date),
    ),
    'ANAF-003': cashVat.map((supplier) => ({
      title: text`Furnizor cu TVA la încasare: ${nameOf(supplier)}`,
      details:
        `${named(supplier)} aplică sistemul TVA la încasare. ` +
        'TVA-ul se deduce la plata facturii, nu la înregistrare.',
      subject: subjectOf(supplier),
    })),
    'ANAF-004': found
      .filter(({ statusSplitTVA }) => statusSplitTVA === true)
      .map((supplier) => ({
        title: text`Furnizor cu plata defalcată TVA: ${nameOf(supplier)}`,
        details:
          `${named(supplier)} aplică plata defalcată a TVA. ` +
          (date < '2022'
            ? 'Plătiți TVA-ul separat în contul de TVA al furnizorului.'
            : 'Sistemul a fost desființat în 2022: facturile mai noi se plătesc integral în contul lui curent.'),
        subject: subjectOf(supplier),
      })),
    'ANAF-005': notFound.map(({ cui, suppliers }) => ({
      title: text`Furnizor negăsit la ANAF: ${namesOf(suppliers)}`,
      details: markup`CUI ${cui} nu a fost găsit în baza de date ANAF. Verificați corectitudinea CUI-ului.`,
      subject: subjectOf({ suppliers }),
    })),
    'ANAF-ERR': errors.map(({ batch, error }) => ({
      details: markup`Nu s-a putut interoga ANAF pentru ${counted(batch.length, 'CUI', 'CUI-uri')}: ${error}`,
    })),
  };
  // Object.entries widens the keys to string, hence the cast. It holds as long as each key of
  // findings is also a code in anafSupplierRules.
  for (const [code, notices] of Object.entries(findings)) {
    report(run, anafSupplierRules[code as keyof typeof findings], { findings: notices });
  }

  // With nobody found there is nothing to sum up; unknown codes and failed batches have been
  // reported by now.
  if (found.length === 0) return;
  // Cash and split VAT are only information and do not count as problems. What counts is the
  // notices, not the suppliers: an inactive one without later invoices leaves the ANAF-001 list
  // empty.
  const problems = (['ANAF-001', 'ANAF-002', 'ANAF-005', 'ANAF-ERR'] as const).some(
    (code) => findings[code].length > 0,
  );
  // The status can be ok although a supplier is inactive, namely when none of his invoices falls
  // on or after the effective date. The sentence saying that all are active is left out in that
  // case, because it would be untrue.
  summarise(
    run,
    anafSupplierRules['ANAF-SUM'],
    !problems ? 'ok' : inactive.length > 0 ? 'eroare' : 'avertisment',
    {
      title: `${counted(found.length, 'furnizor verificat', 'furnizori verificați')} la ANAF`,
      details:
        markup`Verificat ${counted(found.length, 'furnizor unic', 'furnizori unici')} la data ${date}.` +
        (problems || inactive.length > 0
          ? ''
          : found.length === 1
            ? ' Este activ și nu a facturat TVA fără să fie înregistrat.'
            : ' Toți sunt activi și niciunul nu a facturat TVA fără să fie înregistrat.') +
        (cashVat.length > 0 ? ` ${cashVat.length} cu TVA la încasare.` : ''),
    },
  );
}

/**
 * Judges the suppliers one after another, so the notices keep their order and the invoice queries
 * do not run all at once. A null from judge means that the status has no consequence for these
 * books.
 */
async function findingsOf(
  suppliers: Found[],
  judge: (supplier: Found) => Promise<Notice | null>,
): Promise<Notice[]> {
  const notices: Notice[] = [];
  for (const supplier of suppliers) {
    const notice = await judge(supplier);
    if (notice) notices.push(notice);
  }
  return notices;
}

/** Invoices from before the inactivity was published stay deductible. */
async function inactivity(run: Run, supplier: Found): Promise<Notice | null> {
  const [decided, published] = [dayOf(supplier.dataInactivare), dayOf(supplier.dataPublicare)];
  const from = effectiveInactiveDate(supplier);
  // With a known date only the invoices from that day on matter, and without any the supplier is
  // not reported. If no date is known the lookup is skipped and he is reported all the same, with
  // N/A as the date and no invoice mentioned.
  const invoices = from ? await invoicesOf(run, supplier.suppliers, { from }) : [];
  if (from && invoices.length === 0) return null;
  // Both dates are spelled out only when a publication date exists and differs from the decision.
  // Decided on 2024-03-01 and published on 2024-03-10 shows both; equal dates add nothing.
  const both =
    published && published !== decided
      ? markup` (data inactivare: ${decided || 'N/A'}, data publicare în registru: ${published})`
      : '';
  const [first] = invoices;
  // Several invoices are counted and a single one is named by number and date. The empty case
  // arises only when no inactivity date is known.
  const issued =
    invoices.length > 1
      ? ` ${counted(invoices.length, 'factură', 'facturi')} sunt emise la/după această dată.`
      : first
        ? markup` Factura ${first.invoice_no} (${dayOf(first.invoice_date)}) este emisă la/după această dată.`
        : '';
  return {
    title: text`Furnizor INACTIV: ${nameOf(supplier)}`,
    details:
      `${named(supplier)} este INACTIV fiscal din ` +
      markup`${from ?? 'N/A'}` +
      `${both}. ` +
      `Facturile de la furnizori inactivi nu sunt deductibile fiscal.${issued}`,
    subject: subjectOf(supplier),
  };
}

/**
 * VAT that the company itself marks as not deductible (35xxxx) is no fault, nor that of an earlier VAT payer,
 * nor what farmers on the flat-rate scheme are compensated with (308301, 308307).
 */
async function deductedVat(run: Run, supplier: Found, date: string): Promise<Notice | null> {
  // The day the registration ended becomes the start of the invoice search, so VAT charged while
  // the supplier was still registered is not held against him.
  const cancelled = dayOf(supplier.dataSfarsitTVA);
  // The NULL test is needed because NOT LIKE yields NULL for a line without a tax code, which
  // would drop it. AND binds more tightly than OR, so both exclusions apply to coded lines only,
  // and the outer brackets keep the OR from affecting conditions joined to this fragment. A line
  // coded 308301 is left out, an uncoded one stays in.
  const lines = `(line.tax_code IS NULL
    OR line.tax_code NOT LIKE '35%' AND line.tax_code NOT IN ('308301', '308307'))`;
  const invoices = (await invoicesOf(run, supplier.suppliers, { from: cancelled, lines })).filter(
    ({ vat }) => vat > 0,
  );
  if (invoices.length === 0) return null;
  // Only invoices with VAT above zero are left here: amounts of 190, 0 and 57 give 247. The sum is
  // rounded once at the end, as adding fractions leaves residue.
  const vat = round2(invoices.reduce((sum, invoice) => sum + invoice.vat, 0));
  return {
    title: text`TVA dedus de la furnizor neînregistrat TVA: ${supplier.denumire ?? ''}`,
    details:
      `${named(supplier)} ` +
      markup`NU este plătitor de TVA la data ${date}` +
      `${optional(' (cod anulat la ', text`${cancelled}`, ')')}. ${invoicesInWords(invoices)} ` +
      markup`cu TVA total ${vat} RON (fără sumele marcate nedeductibil, coduri 35xxxx). TVA-ul nu este deductibil.`,
    expected: 0,
    found: vat,
    subject: subjectOf(supplier),
  };
}

/**
 * Identifies the supplier by his code even when ANAF gave no name; the brackets are empty then.
 */
const named = ({ cui, denumire }: Found) => markup`CUI ${cui} (${denumire ?? ''})`;
/**
 * Uses || and not ??, so an empty name from ANAF also falls back to the names in the books.
 */
const nameOf = ({ denumire, suppliers }: Found) => denumire || namesOf(suppliers);
/**
 * Cuts a timestamp down to its day, so 2024-03-01T00:00:00 becomes 2024-03-01. A missing date
 * becomes an empty string, which callers test as false.
 */
const dayOf = (text: string | null | undefined) => (text ?? '').trim().slice(0, 10);

/**
 * Asks only for the suppliers list, so entries that ANAF did not find, which have no status, can
 * be passed as well. When several suppliers share one code, the finding points to the first.
 */
function subjectOf({ suppliers }: Pick<Found, 'suppliers'>): Notice['subject'] {
  return { kind: 'supplier', code: suppliers[0]?.supplier_id ?? '' };
}
