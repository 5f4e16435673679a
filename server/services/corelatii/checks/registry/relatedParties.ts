/*
 * Looks for partners of an import that share an administrator with the audited company and reports
 * each with the volume traded with it. The codes of both sides are brought to the same digits, the
 * registry is asked for all partners in one call, and its matches are led back to the partners by
 * that code. The check then ends in a registry failure, a notice that administrators are unknown,
 * an all-clear, or one finding per partner followed by a summary. Amounts come from the totals of
 * the books, invoice counts from the database.
 */
import { extractCui } from '../../../../../contract/companyCodes.ts';
import { importPlaces } from '../../../../base/work/places.ts';
import { slicesInTurns } from '../../../../utils/longLists.ts';
import { round2 } from '../../../../utils/money.ts';
import { canVerifyPartners } from '../../../registries/onrcDb.ts';
import {
  relatedPartners,
  unverifiedText,
  type RelatedPartners,
} from '../../../registries/relatedPartners.ts';
import { counted, groupedBy, markup, placeholders, report, rulesOf, text, type Run } from '../shared.ts';
import { codeText, failureOf, legalPartners, subjectOf, summarise } from './partners.ts';

/**
 * AFIL-001 and AFIL-SUM carry no title here: theirs holds a name or a count and comes with the
 * report.
 */
export const relatedPartyRules = rulesOf({
  'AFIL-001': {
    finds: 'Tranzacții cu firme care au un administrator comun cu firma verificată.',
    needs: 'documents',
    category: 'Părți afiliate (administrator comun)',
    status: 'avertisment',
    law: 'Cod Fiscal art.7 pct.26, art.19 alin.(7) - Persoane afiliate / preț de transfer',
    tips: [
      'Partenerul are un <strong>administrator comun</strong> cu firma dumneavoastră: ANAF îl poate trata ca parte afiliată.',
      'Tranzacțiile cu el trebuie făcute <strong>la prețul pieței</strong>: comparați prețurile din facturi cu cele către parteneri independenți.',
      'Marii contribuabili întocmesc <strong>dosarul prețurilor de transfer</strong> când tranzacțiile unui an cu părți afiliate ating, fără TVA, 200.000 EUR la dobânzi, 250.000 EUR la servicii sau 350.000 EUR la bunuri (OPANAF 442/2016).',
      'Ceilalți contribuabili îl prezintă la cererea ANAF, la control, de la 50.000 EUR la dobânzi, 50.000 EUR la servicii sau 100.000 EUR la bunuri pe an.',
      'Fără justificare, ANAF poate <strong>reîncadra</strong> tranzacția și ajusta veniturile sau cheltuielile.',
      'Păstrați contractul, metoda de calcul și prețurile comparabile și sub aceste sume: prețul pieței trebuie dovedit oricum.',
      'La împrumuturi și chirii, verificați contractul și dobânda sau chiria față de piață.',
    ],
  },
  'AFIL-ERR': {
    finds: 'Baza ONRC nu a putut fi întrebată despre administratori.',
    ofRegistry: true,
    needs: 'documents',
    category: 'Părți afiliate (administrator comun)',
    status: 'avertisment',
    title: 'Eroare la interogarea bazei ONRC',
  },
  'AFIL-OK': {
    finds: 'Nicio tranzacție cu firme care au un administrator comun.',
    needs: 'documents',
    category: 'Părți afiliate (administrator comun)',
    title: 'Nicio parte afiliată găsită prin administrator comun',
    law: 'Cod Fiscal art.7 pct.26 - Persoane afiliate',
  },
  'AFIL-SUM': {
    finds: 'Sumar al căutării părților afiliate.',
    ofRegistry: true,
    needs: 'documents',
    category: 'Părți afiliate (administrator comun)',
    law: 'Cod Fiscal art.7 pct.26 - Persoane afiliate',
  },
});

/** AFIL-001: partners that are led by the same people as the company itself. */
export async function verifyRelatedPartiesByAdministrator(run: Run): Promise<void> {
  // Leaves without any report, so that a run that cannot verify partners does not read as an
  // all-clear.
  if (!canVerifyPartners()) return;
  const company = await run.db.get<{ cui: string | null }>('SELECT cui FROM imports WHERE id = ?', [
    run.importId,
  ]);
  const code = extractCui(company?.cui);
  const partners = await legalPartners(run);
  // Without an own code, or without a partner that has a valid Romanian one, there is nothing to
  // compare, and no all-clear is given either.
  if (!code || partners.size === 0) return;
  // Written like the keys of the partners, so that both sides of the question have one form:
  // "0012345" becomes "12345".
  const own = codeText(code);
  let related: RelatedPartners;
  // Only the question to the registry is guarded. Its failure ends in one AFIL-ERR warning, while
  // errors from the reads before and after it go on to the caller.
  try {
    related = await importPlaces.away(() => relatedPartners(own, [...partners.keys()]));
  } catch (error) {
    const details = `Nu s-a putut interoga baza ONRC: ${failureOf('[Related admin]', error)}`;
    report(run, relatedPartyRules['AFIL-ERR'], { findings: { details } });
    return;
  }
  const { matches, isKnown, unverified } = related;
  const verified = partners.size - unverified.length;
  // Silence of the registry proves nothing, so this goes out as information and not as an
  // all-clear. With 12 partners of which 12 are unverified, verified is 0 and the check ends here;
  // with 11 unverified, the one that remains is enough to go on.
  if (!isKnown || verified === 0) {
    const whose = isKnown ? 'partenerilor' : 'firmei';
    report(run, relatedPartyRules['AFIL-ERR'], {
      findings: {
        status: 'info',
        title: `Părți afiliate neverificate: administratorii ${whose} nu sunt cunoscuți`,
        details:
          `Registrul comerțului nu are administratori cu dată de naștere pentru ${isKnown ? 'niciun partener' : `CUI ${own}`}, deci nu se ` +
          'poate spune dacă partenerii au administrator comun cu firma auditată.',
      },
    });
    return;
  }
  // Appended to the all-clear and to the summary alike, since a verdict drawn from fewer partners
  // than the file holds has to say so.
  const left = unverifiedText(unverified.length);
  if (matches.length === 0) {
    const { title, law } = relatedPartyRules['AFIL-OK'];
    const details =
      `Verificat ${counted(verified, 'partener', 'parteneri')} (furnizori + clienți). Niciunul nu are administrator comun cu firma ` +
      `auditată (criteriu: nume + dată naștere, cu normalizare a diacriticelor și localității).${left}`;
    report(run, relatedPartyRules['AFIL-OK'], { allClear: { title, law, details } });
    return;
  }

  const total = { count: 0, base: 0, vat: 0 };
  // A partner can match through several people. Grouping by code gives it one finding that names
  // them all, and its volume enters the totals once. The code has to take the form of the map's
  // keys, or the lookup would miss.
  for (const [code, shared] of groupedBy(matches, ({ cui_partener }) => codeText(cui_partener))) {
    const partner = partners.get(code);
    if (!partner) continue;
    // The same company may be supplier and customer, under several codes of the file on each side.
    const bought = await volumeOf(run, 'purchases', partner.suppliers);
    const sold = await volumeOf(run, 'sales', partner.customers);
    // Purchases and sales are added, not set off against each other: 1,000 bought and 400 sold
    // make a base of 1,400.
    const base = round2(bought.base + sold.base);
    total.count += 1;
    total.base += base;
    total.vat += bought.vat + sold.vat;
    // A side is mentioned only if it has invoices; with neither, the text says that the partner
    // has a balance only.
    const volumes = [
      ...(bought.count > 0 ? [`Furnizor: ${inWords(bought)}`] : []),
      ...(sold.count > 0 ? [`Client: ${inWords(sold)}`] : []),
    ];
    // The registry's name goes first. The file's name steps in for an empty one, and may itself be
    // just the partner's code.
    const name = shared[0]?.denumire_partener || partner.name;
    const people = shared.map(({ admin_nume }) => admin_nume).join('; ');
    report(run, relatedPartyRules['AFIL-001'], {
      findings: {
        title: text`Tranzacții cu parte afiliată: ${name}`,
        details:
          markup`CUI ${partner.cui} (${name}) are administrator comun cu firma auditată: ${people}. ` +
          `${volumes.join(' | ') || 'Partener fără facturi în perioada importată (doar sold)'}. ` +
          'Tranzacțiile cu părți afiliate trebuie să poată fi justificate la prețul pieței (preț de transfer): altfel ' +
          'ANAF le poate reîncadra.',
        found: base,
        subject: subjectOf(partner),
      },
    });
  }
  const base = round2(total.base);
  // A match whose code is not among the partners was skipped above, so the count can still be 0
  // here; the summary then goes out as all clear.
  summarise(run, relatedPartyRules['AFIL-SUM'], total.count > 0 ? 'avertisment' : 'ok', {
    title: counted(total.count, 'partener afiliat detectat', 'parteneri afiliați detectați'),
    details:
      `Verificat ${counted(verified, 'partener', 'parteneri')}. Cu administrator comun: ${total.count} (potrivire pe ` +
      'nume + dată naștere, normalizate pentru diacritice/format). ' +
      markup`Volum total tranzacții: bază ${base} RON, TVA ${total.vat} RON.` +
      left,
    found: base,
  });
}

interface Volume {
  count: number;
  base: number;
  vat: number;
}

function inWords({ count, base, vat }: Volume): string {
  return markup`${counted(count, 'factură', 'facturi')}, bază ${base} RON, TVA ${vat} RON`;
}

/**
 * Count and amounts have different sources: distinct invoice numbers from the invoice table, base
 * and VAT from the totals that the books give by partner. The codes are asked about in slices and
 * the counts of the slices added up.
 */
async function volumeOf(
  { db, importId, books }: Run,
  kind: 'purchases' | 'sales',
  ids: string[],
): Promise<Volume> {
  // Table and column come from these fixed pairs, so they may stand in the SQL text itself; codes
  // and import go in as parameters.
  const [table, code] =
    kind === 'purchases' ? ['purchase_invoices', 'supplier_id'] : ['sales_invoices', 'customer_id'];
  const totals = await books[kind].totalsByPartner();
  const volume = { count: 0, base: 0, vat: 0 };
  for await (const part of slicesInTurns(ids)) {
    const row = await db.get<{ count: number }>(
      `SELECT COUNT(DISTINCT invoice_no) AS count FROM ${table}
       WHERE import_id = ? AND ${code} IN (${placeholders(part)})`,
      [importId, ...part],
    );
    volume.count += row?.count ?? 0;
  }
  for (const id of ids) {
    // A code without totals adds 0; without the fallback one such code would turn the whole sum
    // into NaN.
    volume.base += totals.get(id)?.base ?? 0;
    volume.vat += totals.get(id)?.vat ?? 0;
  }
  return { count: volume.count, base: round2(volume.base), vat: round2(volume.vat) };
}
