/*
 * Turns derived D390 and D394 declarations into XML text and names the file they are saved under.
 * Each generator gathers the root attributes from the form first and the import second, then lists
 * its child elements in a fixed order. The text itself is put together by document and element,
 * which both write attributes through one function, so escaping and the leaving out of undefined
 * values happen in one place. For a D394, withActivity comes before the generator, because it
 * supplies the activity code or refuses.
 */
import { romanianDate } from '../../../contract/calendar.ts';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import { periodKindOf } from '../../../contract/declaredMonths.ts';
import {
  d394Types,
  type D390FormData,
  type D394FormData,
  type D394Rates,
  type DerivedD390,
  type DerivedD394,
} from '../../../contract/generatedDeclarations.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { escapeXml } from '../../base/documents/workbookStyles.ts';
import { Refusal } from '../../utils/refusal.ts';
import { mainActivityOf } from '../registries/mainActivity.ts';
import { hasVat } from './d394Generator.ts';

/** The D390 as the tax authority takes it. */
export function generateD390Xml(declaration: DerivedD390, form: D390FormData = {}): string {
  // The form may be left out altogether: month and year then come from the import, and the
  // declarant's fields are written empty or omitted.
  const { import: file, operations, rezumat } = declaration;
  const { total_baza, nrOPI } = rezumat;
  // Month and year of 0 or '' fall through to the import because of ||. Fields ending in ?? '' are
  // always written, even empty, whereas those ending in || undefined disappear when empty.
  return document(
    'declaratie390',
    {
      xmlns: 'mfp:anaf:dgti:d390:declaratie:v3',
      luna: form.luna || file.period_end || 1,
      an: form.an || file.period_end_year || thisYear(),
      d_rec: 0,
      nume_declar: form.nume_declar ?? '',
      prenume_declar: form.prenume_declar ?? '',
      functie_declar: form.functie_declar ?? '',
      cui: cuiCanonic(file.cui),
      den: file.company_name ?? '',
      adresa: form.adresa ?? '',
      telefon: form.telefon || undefined,
      fax: form.fax || undefined,
      mail: form.mail || undefined,
      totalPlata_A: total_baza,
    },
    [
      element('rezumat', {
        nr_pag: Math.max(1, Math.ceil(operations.length / operationsOnPage)),
        nrOPI,
        bazaL: rezumat.bazaL,
        bazaT: rezumat.bazaT,
        bazaA: rezumat.bazaA,
        bazaP: rezumat.bazaP,
        bazaS: rezumat.bazaS,
        bazaR: rezumat.bazaR,
        total_baza,
      }),
      // Changes of a partner's data, of which there are none; the form wants the element.
      element('cos', { tip: 'A', tara_m1: 'DE', cod_m1: '000000000' }),
      ...operations.map(({ tip, tara, codO, denO, baza }) =>
        element('operatie', { tip, tara, codO: codO || undefined, denO, baza }),
      ),
    ],
  );
}

/**
 * Divisor for nr_pag: 25 operations make 1 page and 26 make 2. Without operations the division
 * gives 0, which Math.max raises to 1.
 */
const operationsOnPage = 25;

/** What the declarant left out and the form demands: the firm's activity, from the registers. */
export async function withActivity(file: ImportRow, form: D394FormData): Promise<D394XmlData> {
  // A code typed in the form is taken as it is, without asking the registers.
  const caen = form.caen || (await mainActivityOf(cuiCanonic(file.cui)));
  if (caen) return { ...form, caen };
  // Thrown before any XML is built, and the message tells the user which field to fill in.
  throw new Refusal(
    409,
    'Codul CAEN al firmei nu a fost găsit în registre. Completați câmpul „CAEN principal” la „Date declarant”.',
  );
}

type D394XmlData = D394FormData & Required<Pick<D394FormData, 'caen'>>;

/** The D394 as the tax authority takes it. */
export function generateD394Xml(declaration: DerivedD394, form: D394XmlData): string {
  const { import: file, operations, rezumat1, totals } = declaration;
  // What stays in information is spread directly into the element, so the records by rate must not
  // remain in it; solicit is held back to follow them.
  const { tvaDed, tvaCol, solicit, ...information } = declaration.informatii;
  const [cui, den] = [cuiCanonic(file.cui), file.company_name ?? ''];
  // The attribute order follows ratesOfInformation and not the record, and a rate that is not in
  // that list is not written at all.
  const byRate = (name: string, vat: Record<number, number>) =>
    Object.fromEntries(ratesOfInformation.map((rate) => [`${name}${rate}`, vat[rate] ?? 0]));
  // op_efectuate is derived from the operations and so cannot disagree with the op1 elements
  // below. The preparer's name and code fall back to those of the firm, and the representative's
  // address to the firm's address.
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
function ratesOf(entry: D394Rates): Attributes {
  const attributes: Attributes = { tip_partener: entry.tip_partener, cota: entry.cota };
  for (const tip of d394Types) {
    // The test is on the number of invoices, so a base or VAT amount without any invoice would not
    // be written.
    if (entry[`facturi${tip}`] === 0) continue;
    attributes[`facturi${tip}`] = entry[`facturi${tip}`];
    attributes[`baza${tip}`] = entry[`baza${tip}`];
    if (hasVat(tip)) attributes[`tva${tip}`] = entry[`tva${tip}`];
  }
  return attributes;
}

/** "D390_12345674_2025_3.xml", by the month under which it is filed. */
export function xmlFilename(
  prefix: 'D390' | 'D394',
  file: ImportRow,
  { luna, an }: Pick<D390FormData, 'luna' | 'an'> = {},
): string {
  // Whatever is not a plain letter or digit is dropped, which keeps spaces and slashes out of the
  // file name.
  const code = cuiCanonic(file.cui).replace(/[^A-Za-z0-9]/g, '');
  // Undefined, '', 0 and text that is no number become null, so that ?? can move on to the
  // import's period; "03" becomes 3.
  const numberOf = (written: string | number | undefined) => Number(written) || null;
  // The year stands before the month. A part known from neither side stays empty but keeps its
  // underscore, as in "D390_12345674__3.xml".
  return `${prefix}_${code}_${numberOf(an) ?? file.period_end_year ?? ''}_${numberOf(luna) ?? file.period_end ?? ''}.xml`;
}

/**
 * The year is the first four characters of the date in Romania, so "2025-03-14" gives 2025.
 */
function thisYear(): number {
  return Number(romanianDate().slice(0, 4));
}

/** What is undefined is left out. */
type Attributes = Record<string, string | number | undefined>;

/**
 * The elements are inserted as they are, without escaping, so they must already be finished XML,
 * as element returns them. The lines are joined without a newline at the end.
 */
function document(root: string, attributes: Attributes, elements: string[]): string {
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    `<${root}${written(attributes)}>`,
    ...elements,
    `</${root}>`,
  ].join('\n');
}

/**
 * The element closes itself: all data goes into attributes, and there is no place for text or
 * children.
 */
function element(name: string, attributes: Attributes): string {
  return `  <${name}${written(attributes)}/>`;
}

/**
 * Attributes keep the order in which they were set. Only undefined is skipped, so 0 and '' are
 * written: { cota: 19, tva: undefined, baza: 0 } gives cota="19" baza="0". Forbidden characters
 * are removed before escaping, since escaping could not make them valid.
 */
function written(attributes: Attributes): string {
  return Object.entries(attributes)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => ` ${name}="${escapeXml(String(value).replace(notInXml, ''))}"`)
    .join('');
}

/** Characters that no XML file may hold, not even as references. */
const notInXml = /[^\t\n\r\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/gu;
