import { extractCui } from '../../../../../contract/companyCodes.ts';
import type { AnafEntry } from '../../../../../contract/anaf.ts';
import { settings } from '../../../../config/settings.ts';
import { asLongRun } from '../../../../base/outside/outsideService.ts';
import { queryAnaf } from '../../../registries/anafApi.ts';
import { registryRules } from '../../rules/registry.ts';
import { TAX_TYPE_LABELS } from '../../taxTypeLabels.ts';
import { escaped, plain, report, type Run } from '../shared.ts';
import { failureOf, referenceDate } from './partners.ts';

/** TAXTYPE-001 to TAXTYPE-004: the header declares the VAT regime that the tax authority knows. */
export async function verifyCompanyTaxType(run: Run): Promise<void> {
  const company = await run.db.get<{ type: string | null; code: string | null; name: string | null }>(
    'SELECT company_tax_type AS type, cui AS code, company_name AS name FROM imports WHERE id = ?',
    [run.importId],
  );
  const type = company?.type?.trim();
  const cui = extractCui(company?.code);
  if (!type || !cui) return;
  const label = TAX_TYPE_LABELS[type];
  if (label === undefined) {
    report(run, registryRules['TAXTYPE-001'], {
      findings: {
        title: plain`TaxType necunoscut în SAF-T: ${type}`,
        details:
          escaped`Valoarea TaxType "${type}" din secțiunea TaxRegistration a companiei nu este o valoare standard ` +
          '(100010-100050).',
      },
    });
    return;
  }
  if (!settings.outside.anaf) return;

  const date = await referenceDate(run);
  let entry: AnafEntry | undefined;
  try {
    [entry] = (await asLongRun(() => queryAnaf([cui], date))).found;
  } catch (error) {
    const details = `Nu s-a putut interoga ANAF pentru CUI ${cui}: ${failureOf('[TaxType]', error)}`;
    report(run, registryRules['TAXTYPE-ERR'], { findings: { details } });
    return;
  }
  const declared = `TaxType "${type}" (${label})`;
  if (!entry) {
    report(run, registryRules['TAXTYPE-002'], {
      findings: {
        title: `CUI companie ${cui} negăsit la ANAF`,
        details:
          `Nu s-a putut verifica ${declared} — CUI-ul ${cui} nu a fost găsit în baza de date ANAF ` +
          `la data ${date}.`,
      },
    });
    return;
  }

  const accepted = acceptedTypes(entry);
  const [expected = ''] = accepted;
  const isPayer = accepted.length === 1;
  const standing = standingOf(entry);
  if (accepted.includes(type)) {
    report(run, registryRules['TAXTYPE-003'], {
      allClear: {
        title: `TaxType companie corect: ${type}`,
        details:
          `${declared} corespunde stării ANAF la ${date}` +
          `${isPayer ? '' : ' (neînregistrat TVA)'}: ${standing}.`,
        law: registryRules['TAXTYPE-003'].law,
      },
    });
    return;
  }
  const name = entry.date_generale?.denumire || (company?.name ?? '');
  report(run, registryRules['TAXTYPE-004'], {
    findings: isPayer
      ? {
          title: `TaxType companie incorect: ${type} → ar trebui ${expected}`,
          details:
            `${declared} NU corespunde stării ANAF la ${date}. Conform ANAF: ${standing}. ` +
            `Valoarea corectă ar fi "${expected}" (${TAX_TYPE_LABELS[expected]}).`,
        }
      : {
          title: `TaxType companie incorect: ${type}`,
          details:
            `${declared} nu corespunde stării ANAF la ${date}. ` +
            escaped`Compania ${name} (CUI ${cui}) NU este înregistrată în scopuri de TVA. ` +
            `${standing}. Valoarea corectă ar fi "100020" sau "100050".`,
        },
  });
}

/** Who never was a VAT payer, or no longer wants to be one, may be a small enterprise or not taxable at all. */
function acceptedTypes({ inregistrare_scop_Tva: vat, inregistrare_RTVAI: cashVat }: AnafEntry): string[] {
  if (vat?.scpTVA === true) return [cashVat?.statusTvaIncasare === true ? '100040' : '100010'];
  const { ended, message } = lastPeriod(vat);
  const isCancelled = ended !== '' || /anulat|radiat|anularea/i.test(message);
  const isOwnWish = /la\s+cererea\s+persoanei\s+impozabile/i.test(message);
  return vat?.scpTVA === false && isCancelled && !isOwnWish ? ['100030'] : ['100020', '100050'];
}

function standingOf({ inregistrare_scop_Tva: vat, inregistrare_RTVAI: cashVat }: AnafEntry): string {
  const { ended, message } = lastPeriod(vat);
  return [
    `TVA: ${vat?.scpTVA === true ? 'DA' : 'NU'}`,
    ...(cashVat?.statusTvaIncasare === true ? ['TVA la încasare: DA'] : []),
    ...(ended ? [escaped`TVA anulat la: ${ended}`] : []),
    ...(message ? [escaped`Mesaj ANAF: ${message}`] : []),
  ].join(' | ');
}

function lastPeriod(vat: AnafEntry['inregistrare_scop_Tva']) {
  const [period] = vat?.perioade_TVA ?? [];
  return {
    ended: (period?.data_sfarsit_ScpTVA ?? '').trim(),
    message: (period?.mesaj_ScpTVA ?? '').trim(),
  };
}
