/*
 * Builds the XML text of a D394 from the derived declaration and the form. withActivity has to run
 * first, since generateD394Xml accepts only a form whose caen is filled in. Values from the form
 * win over those of the import, and the figures by rate and by kind of operation are flattened
 * into numbered or suffixed attributes.
 */
import { romanianDate } from '../../../contract/calendar.ts';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import { periodKindOf } from '../../../contract/declaredMonths.ts';
import {
  d394Types,
  type D394FormData,
  type D394Rates,
  type DerivedD394,
} from '../../../contract/generatedDeclarations.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { Refusal } from '../../utils/refusal.ts';
import { mainActivityOf } from '../registries/mainActivity.ts';
import { hasVat } from './d394Generator.ts';
import { document, element, thisYear } from './declarationXml.ts';

/** What the declarant left out and the form demands: the firm's activity, from the registers. */
export async function withActivity(file: ImportRow, form: D394FormData): Promise<D394XmlData> {
  // An empty caen counts as missing, and the registers are asked only in that case.
  const caen = form.caen || (await mainActivityOf(cuiCanonic(file.cui)));
  if (caen) return { ...form, caen };
  throw new Refusal(
    409,
    'Codul CAEN al firmei nu a fost găsit în registre. Completați câmpul „CAEN principal” la „Date declarant”.',
  );
}

/**
 * Makes caen compulsory, so that a form which has not passed through withActivity does not compile
 * unless it already has one.
 */
type D394XmlData = D394FormData & Required<Pick<D394FormData, 'caen'>>;

/** The D394 as the tax authority takes it. */
export function generateD394Xml(declaration: DerivedD394, form: D394XmlData): string {
  const { import: file, operations, rezumat1, totals } = declaration;
  // The two VAT records are keyed by rate and cannot be written as attributes, so they are taken
  // out and flattened. solicit is taken out too, to be written after them.
  const { tvaDed, tvaCol, solicit, ...information } = declaration.informatii;
  const [cui, den] = [cuiCanonic(file.cui), file.company_name ?? ''];
  // Every listed rate gets an attribute, with 0 where the record has none: { 19: 50 } under tvaDed
  // gives tvaDed19 as 50 and tvaDed24, tvaDed21 and the rest as 0.
  const byRate = (name: string, vat: Record<number, number>) =>
    Object.fromEntries(ratesOfInformation.map((rate) => [`${name}${rate}`, vat[rate] ?? 0]));
  // The fallbacks use ||, so an empty string or 0 in the form also gives way to the next value.
  // Ending in undefined leaves the attribute out, while ending in '' writes it empty. Without a
  // month in form or import, the current one is cut from the date: "2025-03-14" gives 3.
  return document(
    'declaratie394',
    {
      xmlns: 'mfp:anaf:dgti:d394:declaratie:v5',
      luna: form.luna || file.period_end || Number(romanianDate().slice(5, 7)),
      an: form.an || file.period_end_year || thisYear(),
      tip_D394: form.tip_D394 || periodKindOf(file),
      sistemTVA: form.sistemTVA || 0,
      op_efectuate: operations.length > 0 ? 1 : 0,
      cui,
      caen: form.caen,
      den,
      adresa: form.adresa ?? '',
      telefon: form.telefon ?? '',
      fax: form.fax || undefined,
      mail: form.mail || undefined,
      totalPlata_A: totals.totalPlata,
      cifR: form.cifR || undefined,
      denR: form.denR || form.nume_declar || '',
      functie_reprez: form.functie_reprez || form.functie_declar || 'Administrator',
      adresaR: form.adresaR || form.adresa || '',
      telefonR: form.telefonR || undefined,
      mailR: form.mailR || undefined,
      tip_intocmit: form.tip_intocmit || 1,
      den_intocmit: form.den_intocmit || den,
      cif_intocmit: form.cif_intocmit || cui,
      calitate_intocmit: form.calitate_intocmit || undefined,
      functie_intocmit: form.functie_intocmit || undefined,
      optiune: form.optiune || 0,
      prsAfiliat: form.prsAfiliat || 0,
    },
    [
      element('informatii', {
        ...information,
        ...byRate('tvaDed', tvaDed),
        ...byRate('tvaCol', tvaCol),
        solicit,
      }),
      ...rezumat1.map((entry) => element('rezumat1', ratesOf(entry))),
      ...operations.map(({ tip, tip_partener, cota, cuiP, denP, taraP, nrFact, baza, tva }) =>
        element('op1', {
          tip,
          tip_partener,
          cota,
          cuiP: cuiP || undefined,
          denP,
          taraP,
          nrFact,
          baza,
          tva: tva || undefined,
        }),
      ),
    ],
  );
}

/** In the order of the form, which has none for operations without VAT. */
const ratesOfInformation = [24, 21, 11, 20, 19, 9, 5];

/** The figures of the operations that there are. */
function ratesOf(entry: D394Rates): Record<string, number> {
  const attributes: Record<string, number> = { tip_partener: entry.tip_partener, cota: entry.cota };
  for (const tip of d394Types) {
    // A kind without invoices loses all its attributes, not just the count; a kind with invoices
    // keeps a base of 0.
    if (entry[`facturi${tip}`] === 0) continue;
    attributes[`facturi${tip}`] = entry[`facturi${tip}`];
    attributes[`baza${tip}`] = entry[`baza${tip}`];
    // For kinds without VAT the attribute is absent rather than 0.
    if (hasVat(tip)) attributes[`tva${tip}`] = entry[`tva${tip}`];
  }
  return attributes;
}
