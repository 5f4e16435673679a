import { extractCui } from '../../../../../contract/companyCodes.ts';
import type { OnrcAdminMatch } from '../../../../../contract/tradeRegister.ts';
import { importPlaces } from '../../../../base/work/background.ts';
import { round2 } from '../../../../utils/money.ts';
import { canVerifyPartners, getPartnersSharingAdministrator } from '../../../registries/onrcDb.ts';
import { registryRules } from '../../rules/registry.ts';
import { escaped, groupedBy, placeholders, plain, report, slicesOf, type Run } from '../shared.ts';
import { codeText, failureOf, legalPartners, subjectOf, summarise } from './partners.ts';

/** AFIL-001: partners that are led by the same people as the company itself. */
export async function verifyRelatedPartiesByAdministrator(run: Run): Promise<void> {
  if (!canVerifyPartners()) return;
  const company = await run.db.get<{ cui: string | null }>('SELECT cui FROM imports WHERE id = ?', [
    run.importId,
  ]);
  const own = extractCui(company?.cui);
  const partners = await legalPartners(run);
  if (!own || partners.size === 0) return;
  let matches: OnrcAdminMatch[];
  try {
    matches = await importPlaces.away(() => getPartnersSharingAdministrator(own, [...partners.keys()]));
  } catch (error) {
    const details = `Nu s-a putut interoga baza ONRC: ${failureOf('[Related admin]', error)}`;
    report(run, registryRules['AFIL-ERR'], { findings: { details } });
    return;
  }
  if (matches.length === 0) {
    const { title, law } = registryRules['AFIL-OK'];
    const details =
      `Verificat ${partners.size} parteneri (furnizori + clienți). Niciunul nu are administrator comun cu firma ` +
      'auditată (criteriu: nume + dată naștere, cu normalizare a diacriticelor și localității).';
    report(run, registryRules['AFIL-OK'], { allClear: { title, law, details } });
    return;
  }

  const total = { count: 0, base: 0, vat: 0 };
  for (const [code, shared] of groupedBy(matches, ({ cui_partener }) => codeText(cui_partener))) {
    const partner = partners.get(code);
    if (!partner) continue;
    const bought = await volumeOf(run, 'purchases', partner.suppliers);
    const sold = await volumeOf(run, 'sales', partner.customers);
    const base = round2(bought.base + sold.base);
    total.count += 1;
    total.base += base;
    total.vat += bought.vat + sold.vat;
    const volumes = [
      ...(bought.count > 0 ? [`Furnizor: ${inWords(bought)}`] : []),
      ...(sold.count > 0 ? [`Client: ${inWords(sold)}`] : []),
    ];
    const name = shared[0]?.denumire_partener || partner.name;
    const people = shared.map(({ admin_nume }) => admin_nume).join('; ');
    report(run, registryRules['AFIL-001'], {
      findings: {
        title: plain`Tranzacții cu parte afiliată: ${name}`,
        details:
          escaped`CUI ${partner.cui} (${name}) are administrator comun cu firma auditată: ${people}. ` +
          `${volumes.join(' | ') || 'Partener fără facturi în perioada importată (doar sold)'}. ` +
          'Tranzacțiile cu părți afiliate trebuie justificate la prețul pieței (preț de transfer) și documentate în ' +
          'dosarul tranzacțiilor afiliate. Riscul fiscal de reîncadrare este ridicat.',
        found: base,
        subject: subjectOf(partner),
      },
    });
  }
  const base = round2(total.base);
  summarise(run, registryRules['AFIL-SUM'], total.count > 0 ? 'avertisment' : 'ok', {
    title: `${total.count} parteneri afiliați detectați`,
    details:
      `Verificat ${partners.size} parteneri. ${total.count} au administrator comun cu firma auditată (potrivire pe ` +
      'nume + dată naștere, normalizate pentru diacritice/format). ' +
      escaped`Volum total tranzacții: bază ${base} RON, TVA ${round2(total.vat)} RON.`,
    found: base,
  });
}

interface Volume {
  count: number;
  base: number;
  vat: number;
}

function inWords({ count, base, vat }: Volume): string {
  return escaped`${count} facturi, bază ${base} RON, TVA ${vat} RON`;
}

async function volumeOf(
  { db, importId, books }: Run,
  kind: 'purchases' | 'sales',
  ids: string[],
): Promise<Volume> {
  const [table, code] =
    kind === 'purchases' ? ['purchase_invoices', 'supplier_id'] : ['sales_invoices', 'customer_id'];
  const totals = await books[kind].totalsByPartner();
  const volume = { count: 0, base: 0, vat: 0 };
  for (const part of slicesOf(ids, 500)) {
    const row = await db.get<{ count: number }>(
      `SELECT COUNT(DISTINCT invoice_no) AS count FROM ${table}
       WHERE import_id = ? AND ${code} IN (${placeholders(part)})`,
      [importId, ...part],
    );
    volume.count += row?.count ?? 0;
  }
  for (const id of ids) {
    volume.base += totals.get(id)?.amount ?? 0;
    volume.vat += totals.get(id)?.tax ?? 0;
  }
  return { count: volume.count, base: round2(volume.base), vat: round2(volume.vat) };
}
