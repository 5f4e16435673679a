/*
 * Checks whether the taxpayer type in the imported file's header fits the VAT regime that ANAF has
 * on record for the company. verifyCompanyTaxType goes step by step and stops at the first one
 * that settles the matter: no type or code, a type that is not standard, ANAF switched off, a
 * failed query, an unknown code. Only then does it compare. acceptedTypes derives from the ANAF
 * entry the types that would fit, standingOf puts the same entry into words, and both read the VAT
 * history through lastPeriod.
 */
import { extractCui } from '../../../../../contract/companyCodes.ts';
import type { AnafEntry } from '../../../../../contract/anaf.ts';
import { settings } from '../../../../config/settings.ts';
import { asLongRun } from '../../../../base/outside/outsideService.ts';
import { queryAnaf } from '../../../registries/anafApi.ts';
import { TAX_TYPE_LABELS } from '../../taxTypeLabels.ts';
import { markup, report, rulesOf, text, type Run } from '../shared.ts';
import { codeText, failureOf, referenceDate } from './partners.ts';

export const companyTaxTypeRules = rulesOf({
  'TAXTYPE-001': {
    finds: 'Tipul de contribuabil din antetul fișierului nu este unul dintre cele standard.',
    needs: 'books',
    category: 'Verificare ANAF',
    status: 'avertisment',
    law: 'OMFP 3189/2021 - SAF-T',
    tips: [
      'Alegeți în <strong>datele firmei</strong> din program unul dintre cele cinci tipuri standard, de la 100010 la 100050.',
      'Corectați <code>TaxRegistration / TaxType</code> din antet și exportați din nou fișierul.',
    ],
  },
  'TAXTYPE-002': {
    finds: 'CUI al firmei din antetul fișierului nu este găsit la ANAF.',
    needs: 'books',
    category: 'Verificare ANAF',
    status: 'avertisment',
    tips: [
      'Verificați CUI din antetul fișierului (<code>Company / RegistrationNumber</code>) față de certificatul de înregistrare.',
      'Dacă firma este nou înființată, repetați verificarea peste câteva zile: datele ANAF apar cu întârziere.',
    ],
  },
  'TAXTYPE-003': {
    finds: 'Tipul de contribuabil din antet, comparat cu regimul de TVA de la ANAF.',
    needs: 'books',
    category: 'Verificare ANAF',
    law: 'OMFP 3189/2021 - SAF-T',
  },
  'TAXTYPE-004': {
    finds: 'Tipul de contribuabil din antet nu corespunde regimului de TVA de la ANAF.',
    needs: 'books',
    category: 'Verificare ANAF',
    law: 'OMFP 3189/2021 - SAF-T, Cod Fiscal art.316',
    tips: [
      'Tipul din antet nu corespunde regimului de TVA de la ANAF: de exemplu, s-a declarat 100010 în loc de <strong>100040</strong>, la TVA la încasare.',
      'Cu un regim greșit, fișierul poate fi <strong>respins</strong>.',
      'Corectați regimul de TVA în datele firmei din program și exportați din nou fișierul.',
    ],
  },
  'TAXTYPE-ERR': {
    finds: 'ANAF nu a putut fi întrebat despre regimul de TVA al firmei.',
    ofRegistry: true,
    needs: 'books',
    category: 'Verificare ANAF',
    status: 'avertisment',
    title: 'Eroare la verificarea TaxType ANAF',
  },
});

/** TAXTYPE-001 to TAXTYPE-004: the header declares the VAT regime that the tax authority knows. */
export async function verifyCompanyTaxType(run: Run): Promise<void> {
  const company = await run.db.get<{ type: string | null; code: string | null; name: string | null }>(
    'SELECT company_tax_type AS type, cui AS code, company_name AS name FROM imports WHERE id = ?',
    [run.importId],
  );
  const type = company?.type?.trim();
  const code = extractCui(company?.code);
  // Without both a type and a usable code there is nothing to compare, and the check ends without
  // a finding. This also covers an import row that was not found.
  if (!type || !code) return;
  const cui = codeText(code);
  const label = TAX_TYPE_LABELS[type];
  // The table of labels doubles as the list of standard types: a type without a label is reported
  // as unknown.
  if (label === undefined) {
    report(run, companyTaxTypeRules['TAXTYPE-001'], {
      findings: {
        title: text`TaxType necunoscut în SAF-T: ${type}`,
        details:
          markup`Valoarea TaxType "${type}" din secțiunea TaxRegistration a companiei nu este o valoare standard ` +
          '(100010-100050).',
      },
    });
    return;
  }
  // Comes after the check of the type itself, which needs no registry and so works with ANAF
  // switched off too.
  if (!settings.outside.anaf) return;

  const date = await referenceDate(run);
  // Declared outside the try because it is used after it. It stays undefined when ANAF answers
  // without finding the code, which is how the TAXTYPE-002 case below is recognised.
  let entry: AnafEntry | undefined;
  let onDay = text`la ${date}`;
  try {
    const { found, _days: days = {} } = await asLongRun(() => queryAnaf([cui], date));
    [entry] = found;
    // The answer may date from an earlier day than the one asked about. Asked for 2024-05-31 but
    // last answered for 2024-05-20, the wording names the 20th and says so; without an entry for
    // the code the requested day is assumed.
    const lastKnown = days[Number(cui)] ?? date;
    if (lastKnown !== date) onDay = text`la ${lastKnown}, când a răspuns ultima dată`;
  } catch (error) {
    const details = `Nu s-a putut interoga ANAF pentru CUI ${cui}: ${failureOf('[TaxType]', error)}`;
    report(run, companyTaxTypeRules['TAXTYPE-ERR'], { findings: { details } });
    // Returning here keeps a failed query from being reported below as a code that ANAF does not
    // know.
    return;
  }
  const declared = `TaxType "${type}" (${label})`;
  if (!entry) {
    report(run, companyTaxTypeRules['TAXTYPE-002'], {
      findings: {
        title: `CUI companie ${cui} negăsit la ANAF`,
        details:
          `Nu s-a putut verifica ${declared} — CUI-ul ${cui} nu a fost găsit în baza de date ANAF ` +
          `${onDay}.`,
      },
    });
    return;
  }

  const accepted = acceptedTypes(entry);
  // acceptedTypes returns at least one type, so the default merely satisfies the compiler.
  const [expected = ''] = accepted;
  // True whenever exactly one type fits, which includes 100030 for a cancelled registration as
  // well as 100010 and 100040. The finding can then name the right value; with two candidates it
  // has to offer both.
  const isPayer = accepted.length === 1;
  const standing = standingOf(entry);
  if (accepted.includes(type)) {
    report(run, companyTaxTypeRules['TAXTYPE-003'], {
      allClear: {
        title: `TaxType companie corect: ${type}`,
        details:
          `${declared} corespunde stării ANAF ${onDay}` +
          `${isPayer ? '' : ' (neînregistrat TVA)'}: ${standing}.`,
        law: companyTaxTypeRules['TAXTYPE-003'].law,
      },
    });
    return;
  }
  // ANAF's name is preferred, and an empty one falls back to the name in the import.
  const name = entry.date_generale?.denumire || (company?.name ?? '');
  report(run, companyTaxTypeRules['TAXTYPE-004'], {
    findings: isPayer
      ? {
          title: `TaxType companie incorect: ${type} → ar trebui ${expected}`,
          details:
            `${declared} NU corespunde stării ANAF ${onDay}. Conform ANAF: ${standing}. ` +
            `Valoarea corectă ar fi "${expected}" (${TAX_TYPE_LABELS[expected]}).`,
        }
      : {
          title: `TaxType companie incorect: ${type}`,
          details:
            `${declared} nu corespunde stării ANAF ${onDay}. ` +
            markup`Compania ${name} (CUI ${cui}) NU este înregistrată în scopuri de TVA. ` +
            `${standing}. Valoarea corectă ar fi "100020" sau "100050".`,
        },
  });
}

/** Who never was a VAT payer, or no longer wants to be one, may be a small enterprise or not taxable at all. */
function acceptedTypes({ inregistrare_scop_Tva: vat, inregistrare_RTVAI: cashVat }: AnafEntry): string[] {
  // For a registered payer only the cash VAT status decides: 100040 with it, 100010 without.
  if (vat?.scpTVA === true) return [cashVat?.statusTvaIncasare === true ? '100040' : '100010'];
  const { ended, message } = lastPeriod(vat);
  // Either sign is enough: an end date on the period, or a message that speaks of cancelling or
  // striking off.
  const isCancelled = ended !== '' || /anulat|radiat|anularea/i.test(message);
  // The pattern allows any run of white space between the words, so irregular spacing in ANAF's
  // message does not matter.
  const isOwnWish = /la\s+cererea\s+persoanei\s+impozabile/i.test(message);
  // Not registered, with a period ended on 2023-06-30 and no message, gives 100030. The same with
  // a message that it was at the taxpayer's own request gives 100020 or 100050, and so does an
  // entry where scpTVA is missing, since only an explicit false can count as cancelled.
  return vat?.scpTVA === false && isCancelled && !isOwnWish ? ['100030'] : ['100020', '100050'];
}

/**
 * Parts without content are left out, so a company that never had a VAT period reads simply TVA:
 * NU. The end date and the message are ANAF's own text and therefore go through markup.
 */
function standingOf({ inregistrare_scop_Tva: vat, inregistrare_RTVAI: cashVat }: AnafEntry): string {
  const { ended, message } = lastPeriod(vat);
  return [
    `TVA: ${vat?.scpTVA === true ? 'DA' : 'NU'}`,
    ...(cashVat?.statusTvaIncasare === true ? ['TVA la încasare: DA'] : []),
    ...(ended ? [markup`TVA anulat la: ${ended}`] : []),
    ...(message ? [markup`Mesaj ANAF: ${message}`] : []),
  ].join(' | ');
}

/**
 * Reads only the first entry of perioade_TVA, so the order in which ANAF lists the periods decides
 * which one counts. Without periods both fields are empty strings, which lets the callers test
 * them without handling null.
 */
function lastPeriod(vat: AnafEntry['inregistrare_scop_Tva']) {
  const [period] = vat?.perioade_TVA ?? [];
  return {
    ended: (period?.data_sfarsit_ScpTVA ?? '').trim(),
    message: (period?.mesaj_ScpTVA ?? '').trim(),
  };
}
