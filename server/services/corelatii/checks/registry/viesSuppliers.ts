/*
 * Asks VIES about the VAT numbers of EU suppliers and turns the answer into findings and a
 * summary. The suppliers of the import go to the registry client, whose progress is passed on to
 * the run, and come back in three lists: valid, invalid and errors. Invalid numbers are told apart
 * by whether the supplier charged VAT, valid ones are compared by name, and errors become
 * warnings. One failure rule serves both a call that fails as a whole and single numbers that got
 * no answer.
 */
import { decodeXmlReferences } from '../../../../../contract/xmlReferences.ts';
import { settings } from '../../../../config/settings.ts';
import { isFromAbroad, isReverseCharge, taxCodes } from '../../../../data/taxCodes.ts';
import { round2 } from '../../../../utils/money.ts';
import { checkEuSuppliers, type ViesProgress, type ViesSupplierCheck } from '../../../registries/viesApi.ts';
import { counted, markup, report, rulesOf, text, type Notice, type Run } from '../shared.ts';
import {
  failureOf,
  invoicesInWords,
  invoicesOf,
  link,
  namesOf,
  partnersOf,
  summarise,
  type Listed,
} from './partners.ts';

const viesPage = link('https://ec.europa.eu/taxation_customs/vies/', 'pagina VIES');

/**
 * VIES-002 names no status, unlike the other two numbered rules: an absent one stands for an
 * error, which is also how summarise() passes it on.
 */
export const viesSupplierRules = rulesOf({
  'VIES-001': {
    finds: 'Furnizori din UE cu un cod de TVA care nu este valid în VIES.',
    needs: 'documents',
    category: 'Verificare VIES',
    status: 'avertisment',
    law: 'Directiva 2006/112/CE - Art. 214-215',
    tips: [
      'Codul de TVA al partenerului din UE <strong>nu este valid în VIES</strong>: comparați-l cu cel de pe factură, cu tot cu prefixul țării.',
      'Livrarea intracomunitară este scutită numai când ambele firme au cod de TVA <strong>valid la data facturii</strong>: cereți furnizorului codul corect.',
      `Refaceți verificarea pe ${viesPage} și păstrați dovada, cu data ei, la factură.`,
    ],
  },
  'VIES-002': {
    finds: 'TVA dedusă de la furnizori din UE cu un cod care nu este valid în VIES.',
    needs: 'documents',
    category: 'Verificare VIES',
    law: 'Directiva 2006/112/CE - Art. 214-215',
    tips: [
      'Ați dedus TVA pe baza unui cod care nu este valid în VIES: verificați factura și codul de TVA al furnizorului.',
      'Dacă furnizorul a facturat TVA din țara lui, suma nu se deduce în România: scoateți-o din <code>4426</code> și corectați D300.',
      'Dacă este o achiziție intracomunitară reală, cereți codul valabil și păstrați la factură dovada din VIES.',
    ],
  },
  'VIES-003': {
    finds: 'Furnizori din UE care au în VIES alt nume decât în fișier.',
    needs: 'documents',
    category: 'Verificare VIES',
    status: 'info',
    tips: [
      'Comparați numele din VIES cu cel de pe factură: poate fi o prescurtare, o denumire schimbată sau altă firmă din grup.',
      'Dacă este altă firmă, corectați codul de TVA din <strong>fișa furnizorului</strong>.',
    ],
  },
  'VIES-ERR': {
    finds: 'VIES nu a putut fi întrebat despre furnizorii din UE.',
    ofRegistry: true,
    needs: 'documents',
    category: 'Verificare VIES',
    status: 'avertisment',
    title: 'Eroare la verificarea VIES',
  },
  'VIES-SUM': {
    finds: 'Sumar al verificărilor furnizorilor din UE la VIES.',
    ofRegistry: true,
    needs: 'documents',
    category: 'Verificare VIES',
    law: 'Directiva 2006/112/CE',
  },
});

/** Those whose VAT the supplier charged, rather than the buyer having worked it out. */
const chargedLines = `COALESCE(line.tax_code, '') NOT IN (${[...taxCodes.keys()]
  .filter((code) => isReverseCharge(code) || isFromAbroad(code))
  .map((code) => `'${code}'`)
  .join()})`;

/**
 * Each entry keeps the partners behind its number, so that a finding can lead back to the codes of
 * the file.
 */
type Answer = ViesSupplierCheck<Listed>;

/** VIES-001 to VIES-003: suppliers of other member states have the VAT numbers that they invoice with. */
export async function verifyViesSuppliers(run: Run): Promise<void> {
  // Without an address for VIES in the settings the check leaves neither a finding nor a summary.
  if (!settings.outside.vies) return;
  // No choice by country is made here; the whole list goes to checkEuSuppliers().
  const suppliers = await partnersOf(run, 'suppliers');
  try {
    const answer = await checkEuSuppliers(suppliers, (asked, partners, detail) => {
      const latest = newsOf(detail);
      run.onProgress('verify_vies', `Interogare VIES ${asked}/${partners}: ${latest}`, {
        asked,
        partners,
        latest,
      });
    });
    // Three empty lists mean that there was nobody to ask about. The summary has to be left out
    // then, because it would come out as a warning with 0 verified.
    if (answer.valid.length + answer.invalid.length + answer.errors.length > 0) {
      await reportAnswer(run, answer);
    }
  } catch (error) {
    const details = `Nu s-a putut contacta API-ul VIES: ${failureOf('[VIES]', error)}`;
    report(run, viesSupplierRules['VIES-ERR'], { findings: { details } });
  }
}

function newsOf({ vat, name, status, error }: ViesProgress): string {
  const mark = { valid: '✓', invalid: '✗', error: '⚠' }[status];
  return text`${mark} ${vat} (${name})${error ? ` — ${error}` : ''}`;
}

async function reportAnswer(run: Run, { valid, invalid, errors }: Answer): Promise<void> {
  // Turns true with the first supplier who charged VAT under an invalid number, and alone raises
  // the summary to an error.
  let isDeducted = false;
  for (const { fullVat, suppliers } of invalid) {
    const names = namesOf(suppliers);
    // The invoices are read twice: first without a filter on lines, then with only the lines on
    // which the supplier charged VAT. An invoice with 190 RON of VAT under a reverse-charge code
    // is in the first list but not in the second, so its supplier gets VIES-001, in the wording
    // that the buyer worked the VAT out.
    const taxed = (await invoicesOf(run, suppliers)).filter(({ vat }) => vat > 0);
    const invoices = (await invoicesOf(run, suppliers, { lines: chargedLines })).filter(({ vat }) => vat > 0);
    // Invoices with zero or negative VAT were filtered out before, so they neither count nor lower
    // the sum: 190, 0 and -50 give 190.
    const vat = round2(invoices.reduce((sum, invoice) => sum + invoice.vat, 0));
    const subject = subjectOf(suppliers);
    const notValid = markup`${fullVat} (${names}) NU are VAT valid în VIES.`;
    if (invoices.length > 0) {
      isDeducted = true;
      report(run, viesSupplierRules['VIES-002'], {
        findings: {
          title: text`VAT invalid UE cu TVA dedus: ${names}`,
          details:
            `${notValid} ${invoicesInWords(invoices)} ` +
            markup`cu TVA total ${vat} RON. TVA-ul nu este deductibil.`,
          expected: 0,
          found: vat,
          subject,
        },
      });
    } else {
      report(run, viesSupplierRules['VIES-001'], {
        findings: {
          title: text`VAT invalid UE: ${names}`,
          details:
            taxed.length > 0
              ? `${notValid} TVA-ul din facturile lui este calculat de dumneavoastră, prin taxare inversă.`
              : `${notValid} Nu s-a dedus TVA.`,
          subject,
        },
      });
    }
  }
  for (const { fullVat, name, suppliers } of valid) {
    // Partners who share a number have their names joined, so the name in VIES may agree with any
    // of them.
    const local = suppliers.map((supplier) => supplier.name).join(', ');
    // A name missing on either side is no difference. It must not reach isSameName() anyway, since
    // an empty text stands in every other.
    if (!name || !local || isSameName(name, local)) continue;
    report(run, viesSupplierRules['VIES-003'], {
      findings: {
        title: text`Nume diferit VIES vs SAF-T: ${local}`,
        details: markup`${fullVat}: VIES="${name}", SAF-T="${local}". Verificați dacă e același furnizor.`,
        subject: subjectOf(suppliers),
      },
    });
  }
  // One call takes the whole list, with a warning for each number that got no answer.
  report(run, viesSupplierRules['VIES-ERR'], {
    findings: errors.map(({ countryCode, vatNumber, suppliers, error }) => ({
      title: text`VIES indisponibil: ${namesOf(suppliers)}`,
      details:
        markup`Nu s-a putut verifica ${countryCode}${vatNumber} (${namesOf(suppliers)}). ${explained(error)} ` +
        markup`Recomandăm reverificarea manuală pe ${settings.outside.vies}/taxation_customs/vies/ ` +
        'sau relansarea verificării.',
      subject: subjectOf(suppliers),
    })),
  });

  // Numbers without an answer are not verified. With 3 valid, none invalid and 2 errors the
  // summary is "ok" for 3; with only the 2 errors it is a warning, as nothing was confirmed.
  const verified = valid.length + invalid.length;
  const status = isDeducted ? 'eroare' : invalid.length > 0 || verified === 0 ? 'avertisment' : 'ok';
  summarise(run, viesSupplierRules['VIES-SUM'], status, {
    title: `${counted(verified, 'furnizor', 'furnizori')} UE ${verified === 1 ? 'verificat' : 'verificați'} la VIES`,
    details: summaryOf({ valid, invalid, errors }),
  });
}

/** Long names are shortened on either side: the first ten letters of one stand in the other. */
function isSameName(one: string, other: string): boolean {
  const [first, second] = [one, other].map((name) => decodeXmlReferences(name).toUpperCase().trim()) as [
    string,
    string,
  ];
  // "NORDIC TOOLS AB" and "Nordic Tools" agree, because "NORDIC TOO" stands in both. A name of
  // fewer than ten letters is searched for whole. Either direction suffices, so it does not matter
  // which side was shortened.
  return first.includes(second.slice(0, 10)) || second.includes(first.slice(0, 10));
}

/**
 * The patterns are tried in turn, ignoring case, and the first that fits decides; an error that
 * fits none is told in its own words. The result is plain text, which the caller puts through
 * markup.
 */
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
  // Codes and names go through markup item by item; the list around them is fixed text, apart from
  // the class, which takes one of two values.
  const list = (kind: 'valid' | 'invalid', entries: Answer['valid']) => {
    const items = entries.map(
      ({ fullVat, suppliers }) => markup`<li><strong>${fullVat}</strong> — ${namesOf(suppliers)}</li>`,
    );
    return `<ul class="vies-list vies-list--${kind}">${items.join('')}</ul>`;
  };
  // That all numbers are valid is said only if none failed to get an answer: 3 valid and 1 error
  // show the list of the valid and the line on errors, but not that sentence.
  return [
    `<div class="vies-sum"><strong>Verificat ${counted(valid.length + invalid.length, 'furnizor', 'furnizori')} UE la VIES.</strong></div>`,
    ...(invalid.length > 0
      ? [
          `<div class="vies-invalid-head">❌ ${invalid.length} cu VAT invalid:</div>`,
          list('invalid', invalid),
        ]
      : valid.length > 0 && errors.length === 0
        ? ['<div class="vies-ok">✅ Toate numerele VAT sunt valide.</div>']
        : []),
    ...(valid.length > 0
      ? [
          `<div class="vies-valid-head">✅ ${valid.length} ${valid.length === 1 ? 'valid' : 'valide'}:</div>`,
          list('valid', valid),
        ]
      : []),
    ...(errors.length > 0
      ? [`<div class="vies-err-head">⚠️ ${counted(errors.length, 'eroare', 'erori')} de comunicare.</div>`]
      : []),
  ].join('');
}

/**
 * A finding leads to one subject, so the first partner stands for all who share the number; the
 * text of the finding names the others.
 */
function subjectOf([supplier]: Listed[]): Notice['subject'] {
  return { kind: 'supplier', code: supplier?.supplier_id ?? '' };
}
