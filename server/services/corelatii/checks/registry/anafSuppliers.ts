import { settings } from '../../../../config/settings.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  checkSuppliers,
  effectiveInactiveDate,
  type AnafSupplierCheck,
} from '../../../registries/anafApi.ts';
import { registryRules } from '../../rules/registry.ts';
import { escaped, optional, plain, report, type Notice, type Run } from '../shared.ts';
import {
  failureOf,
  invoicesInWords,
  invoicesOf,
  namesOf,
  partnersOf,
  referenceDate,
  summarise,
  type Listed,
} from './partners.ts';

type Answer = AnafSupplierCheck<Listed>;
type Found = Answer['found'][number];

/** ANAF-001 to ANAF-005: what the tax authority says of the Romanian suppliers, as of the period's last day. */
export async function verifyAnafSuppliers(run: Run): Promise<void> {
  if (!settings.outside.anaf) return;
  const date = await referenceDate(run);
  const suppliers = (await partnersOf(run, 'suppliers')).filter(({ supplier_id }) =>
    supplier_id.startsWith('00'),
  );
  try {
    const answer = await checkSuppliers(suppliers, date, (done, total) =>
      run.onProgress('verify_anaf', `Interogare ANAF ${done}/${total} furnizori...`),
    );
    for (const { cui, scpTVA } of answer.found) if (scpTVA === true) run.anafVatCuis.add(cui);
    await reportAnswer(run, answer, date);
  } catch (error) {
    report(run, registryRules['ANAF-ERR'], {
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
  const inactive = found.filter(({ statusInactiv }) => statusInactiv === true);
  const cashVat = found.filter(({ statusTvaIncasare }) => statusTvaIncasare === true);
  const findings = {
    'ANAF-001': await findingsOf(inactive, (supplier) => inactivity(run, supplier)),
    'ANAF-002': await findingsOf(
      found.filter(({ scpTVA }) => scpTVA === false),
      (supplier) => deductedVat(run, supplier, date),
    ),
    'ANAF-003': cashVat.map((supplier) => ({
      title: plain`Furnizor cu TVA la încasare: ${nameOf(supplier)}`,
      details:
        `${named(supplier)} aplică sistemul TVA la încasare. ` +
        'TVA-ul se deduce la plata facturii, nu la înregistrare.',
      subject: subjectOf(supplier),
    })),
    'ANAF-004': found
      .filter(({ statusSplitTVA }) => statusSplitTVA === true)
      .map((supplier) => ({
        title: plain`Furnizor cu plata defalcată TVA: ${nameOf(supplier)}`,
        details:
          `${named(supplier)} aplică plata defalcată a TVA. ` +
          'Plătiți TVA-ul separat în contul de TVA al furnizorului.',
        subject: subjectOf(supplier),
      })),
    'ANAF-005': notFound.map(({ cui, suppliers }) => ({
      title: plain`Furnizor negăsit la ANAF: ${namesOf(suppliers)}`,
      details: escaped`CUI ${cui} nu a fost găsit în baza de date ANAF. Verificați corectitudinea CUI-ului.`,
      subject: subjectOf({ suppliers }),
    })),
    'ANAF-ERR': errors.map(({ batch, error }) => ({
      details: escaped`Nu s-a putut interoga ANAF pentru ${batch.length} CUI-uri: ${error}`,
    })),
  };
  for (const [code, notices] of Object.entries(findings)) {
    report(run, registryRules[code as keyof typeof findings], { findings: notices });
  }

  if (found.length === 0) return;
  const problems = (['ANAF-001', 'ANAF-002', 'ANAF-005', 'ANAF-ERR'] as const).some(
    (code) => findings[code].length > 0,
  );
  summarise(
    run,
    registryRules['ANAF-SUM'],
    !problems ? 'ok' : inactive.length > 0 ? 'eroare' : 'avertisment',
    {
      title: `${found.length} furnizori verificați la ANAF`,
      details:
        `Verificat ${found.length} furnizori unici la data ${date}.` +
        (problems || inactive.length > 0 ? '' : ' Toți sunt activi și fără probleme fiscale.') +
        (cashVat.length > 0 ? ` ${cashVat.length} cu TVA la încasare.` : ''),
    },
  );
}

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
  const invoices = from ? await invoicesOf(run, supplier.suppliers, { from }) : [];
  if (from && invoices.length === 0) return null;
  const both =
    published && published !== decided
      ? escaped` (data inactivare: ${decided || 'N/A'}, data publicare în registru: ${published})`
      : '';
  const [first] = invoices;
  const issued =
    invoices.length > 1
      ? ` ${invoices.length} facturi sunt emise la/după această dată.`
      : first
        ? escaped` Factura ${first.invoice_no} (${dayOf(first.invoice_date)}) sunt emise la/după această dată.`
        : '';
  return {
    title: plain`Furnizor INACTIV: ${nameOf(supplier)}`,
    details:
      `${named(supplier)} este INACTIV fiscal din ${from ?? 'N/A'}${both}. ` +
      `Facturile de la furnizori inactivi nu sunt deductibile fiscal.${issued}`,
    subject: subjectOf(supplier),
  };
}

/**
 * VAT that the company itself marks as not deductible (35xxxx) is no fault, nor that of an earlier VAT payer,
 * nor what farmers on the flat-rate scheme are compensated with (308301, 308307).
 */
async function deductedVat(run: Run, supplier: Found, date: string): Promise<Notice | null> {
  const cancelled = dayOf(supplier.dataSfarsitTVA);
  const lines = `(line.tax_code IS NULL
    OR line.tax_code NOT LIKE '35%' AND line.tax_code NOT IN ('308301', '308307'))`;
  const invoices = (await invoicesOf(run, supplier.suppliers, { from: cancelled, lines })).filter(
    ({ vat }) => vat > 0,
  );
  if (invoices.length === 0) return null;
  const vat = round2(invoices.reduce((sum, invoice) => sum + invoice.vat, 0));
  return {
    title: plain`TVA dedus de la furnizor neînregistrat TVA: ${supplier.denumire ?? ''}`,
    details:
      `${named(supplier)} NU este plătitor de TVA la data ${date}` +
      `${optional(' (cod anulat la ', cancelled, ')')}. ${invoicesInWords(invoices)} ` +
      escaped`cu TVA total ${vat} RON (fără sumele marcate nedeductibil, coduri 35xxxx). TVA-ul nu este deductibil.`,
    expected: 0,
    found: vat,
    subject: subjectOf(supplier),
  };
}

const named = ({ cui, denumire }: Found) => escaped`CUI ${cui} (${denumire ?? ''})`;
const nameOf = ({ denumire, suppliers }: Found) => denumire || namesOf(suppliers);
const dayOf = (text: string | null | undefined) => (text ?? '').trim().slice(0, 10);

function subjectOf({ suppliers }: Pick<Found, 'suppliers'>): Notice['subject'] {
  return { kind: 'supplier', code: suppliers[0]?.supplier_id ?? '' };
}
