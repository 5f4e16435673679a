import { decodeXmlReferences } from '../../../../../contract/xmlReferences.ts';
import { settings } from '../../../../config/settings.ts';
import { round2 } from '../../../../utils/money.ts';
import { checkEuSuppliers, type ViesProgress, type ViesSupplierCheck } from '../../../registries/viesApi.ts';
import { registryRules } from '../../rules/registry.ts';
import { escaped, plain, report, type Notice, type Run } from '../shared.ts';
import {
  failureOf,
  invoicesInWords,
  invoicesOf,
  namesOf,
  partnersOf,
  summarise,
  type Listed,
} from './partners.ts';

type Answer = ViesSupplierCheck<Listed>;

/** VIES-001 to VIES-003: suppliers of other member states have the VAT numbers that they invoice with. */
export async function verifyViesSuppliers(run: Run): Promise<void> {
  if (!settings.outside.vies) return;
  const suppliers = await partnersOf(run, 'suppliers');
  try {
    const answer = await checkEuSuppliers(suppliers, (done, total, detail) =>
      run.onProgress('verify_vies', `Interogare VIES ${done}/${total}: ${newsOf(detail)}`),
    );
    if (answer.valid.length + answer.invalid.length + answer.errors.length > 0) {
      await reportAnswer(run, answer);
    }
  } catch (error) {
    const details = `Nu s-a putut contacta API-ul VIES: ${failureOf('[VIES]', error)}`;
    report(run, registryRules['VIES-ERR'], { findings: { details } });
  }
}

function newsOf({ vat, name, status, error }: ViesProgress): string {
  const mark = { valid: '✓', invalid: '✗', error: '⚠' }[status];
  return plain`${mark} ${vat} (${name})${error ? ` — ${error}` : ''}`;
}

async function reportAnswer(run: Run, { valid, invalid, errors }: Answer): Promise<void> {
  let isDeducted = false;
  for (const { fullVat, suppliers } of invalid) {
    const names = namesOf(suppliers);
    const invoices = (await invoicesOf(run, suppliers)).filter(({ vat }) => vat > 0);
    const vat = round2(invoices.reduce((sum, invoice) => sum + invoice.vat, 0));
    const subject = subjectOf(suppliers);
    const notValid = escaped`${fullVat} (${names}) NU are VAT valid în VIES.`;
    if (invoices.length > 0) {
      isDeducted = true;
      report(run, registryRules['VIES-002'], {
        findings: {
          title: plain`VAT invalid UE cu TVA dedus: ${names}`,
          details:
            `${notValid} ${invoicesInWords(invoices)} ` +
            escaped`cu TVA total ${vat} RON. TVA-ul nu este deductibil.`,
          expected: 0,
          found: vat,
          subject,
        },
      });
    } else {
      report(run, registryRules['VIES-001'], {
        findings: {
          title: plain`VAT invalid UE: ${names}`,
          details: `${notValid} Nu s-a dedus TVA.`,
          subject,
        },
      });
    }
  }
  for (const { fullVat, name, suppliers } of valid) {
    const local = suppliers.map((supplier) => supplier.name).join(', ');
    if (!name || !local || isSameName(name, local)) continue;
    report(run, registryRules['VIES-003'], {
      findings: {
        title: plain`Nume diferit VIES vs SAF-T: ${local}`,
        details: escaped`${fullVat}: VIES="${name}", SAF-T="${local}". Verificați dacă e același furnizor.`,
        subject: subjectOf(suppliers),
      },
    });
  }
  report(run, registryRules['VIES-ERR'], {
    findings: errors.map(({ countryCode, vatNumber, suppliers, error }) => ({
      title: plain`VIES indisponibil: ${namesOf(suppliers)}`,
      details:
        escaped`Nu s-a putut verifica ${countryCode}${vatNumber} (${namesOf(suppliers)}). ${explained(error)} ` +
        escaped`Recomandăm reverificarea manuală pe ${settings.outside.vies}/taxation_customs/vies/ ` +
        'sau relansarea verificării.',
      subject: subjectOf(suppliers),
    })),
  });

  const verified = valid.length + invalid.length;
  const status = isDeducted ? 'eroare' : invalid.length > 0 || verified === 0 ? 'avertisment' : 'ok';
  summarise(run, registryRules['VIES-SUM'], status, {
    title: `${verified} furnizori UE verificați la VIES`,
    details: summaryOf({ valid, invalid, errors }),
  });
}

/** Long names are shortened on either side: the first ten letters of one stand in the other. */
function isSameName(one: string, other: string): boolean {
  const [first, second] = [one, other].map((name) => decodeXmlReferences(name).toUpperCase().trim()) as [
    string,
    string,
  ];
  return first.includes(second.slice(0, 10)) || second.includes(first.slice(0, 10));
}

function explained(error: string): string {
  if (/MS_MAX_CONCURRENT_REQ/i.test(error)) {
    return (
      'Serviciul VIES al țării respective este supraîncărcat (prea multe cereri simultane). ' +
      'Verificarea nu a reușit nici după reîncercare automată.'
    );
  }
  if (/MS_UNAVAILABLE/i.test(error)) {
    return 'Serviciul fiscal al țării respective este momentan indisponibil în VIES.';
  }
  if (/timeout|abort|în timp util/i.test(error)) {
    return 'Conexiunea către VIES a expirat (timeout). Posibil probleme de rețea sau serviciul VIES e lent.';
  }
  return `Eroare tehnică: ${error}`;
}

/** The page styles these classes. */
function summaryOf({ valid, invalid, errors }: Answer): string {
  const list = (kind: 'valid' | 'invalid', entries: Answer['valid']) => {
    const items = entries.map(
      ({ fullVat, suppliers }) => escaped`<li><strong>${fullVat}</strong> — ${namesOf(suppliers)}</li>`,
    );
    return `<ul class="vies-list vies-list--${kind}">${items.join('')}</ul>`;
  };
  return [
    `<div class="vies-sum"><strong>Verificat ${valid.length + invalid.length} furnizori UE la VIES.</strong></div>`,
    ...(invalid.length > 0
      ? [
          `<div class="vies-invalid-head">❌ ${invalid.length} cu VAT invalid:</div>`,
          list('invalid', invalid),
        ]
      : valid.length > 0
        ? ['<div class="vies-ok">✅ Toate numerele VAT sunt valide.</div>']
        : []),
    ...(valid.length > 0
      ? [`<div class="vies-valid-head">✅ ${valid.length} valide:</div>`, list('valid', valid)]
      : []),
    ...(errors.length > 0
      ? [`<div class="vies-err-head">⚠️ ${errors.length} erori de comunicare.</div>`]
      : []),
  ].join('');
}

function subjectOf([supplier]: Listed[]): Notice['subject'] {
  return { kind: 'supplier', code: supplier?.supplier_id ?? '' };
}
