/*
 * Writes the declaration as XML from the derived figures and from what the user typed. The typed
 * form is first completed with proposals, then everything that stands in the way is gathered and
 * thrown as one Refusal, before any element is built. After that the header is written, followed
 * by the general information, the two summaries, the invoice series and the operations. Checks and
 * output read the same completed form through the same helpers, so a change to countryOf, countyOf
 * or phoneOf affects both.
 */
import { cleanCui, extractCnp, extractValidRoCui } from '../../../../contract/companyCodes.ts';
import {
  d394Counties,
  d394Fields,
  d394VersionOf,
  hasVat,
  requiredFields,
  typesOfPartner,
  type D394Version,
} from '../../../../contract/d394Form.ts';
import type {
  D394FormData,
  D394Operation,
  D394Rates,
  D394RateSummary,
  DerivedD394,
} from '../../../../contract/generatedDeclarations.ts';
import { caenRev2 } from '../../../data/caen.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { isFirmOnCashVat } from './d394Generator.ts';
import { document, element, wrongCodeOf } from './declarationXml.ts';
import { isoCountry } from './formPartners.ts';

/** The D394 as the tax authority takes it; refused where it would not. */
export function generateD394Xml(declaration: DerivedD394, typed: D394FormData): string {
  const { import: file, operations, perioada, informatii, propuneri } = declaration;
  // A proposal fills a field only where the user left it empty; without the filter it would
  // overwrite his answer, as the later spread wins. For functie_reprez the declarant's own
  // position comes before the proposal.
  const form: D394FormData = {
    ...typed,
    ...Object.fromEntries(Object.entries(propuneri).filter(([name]) => !typed[name as 'caen'])),
    denR: typed.denR || typed.nume_declar,
    functie_reprez: typed.functie_reprez || typed.functie_declar || propuneri.functie_reprez,
  };
  const version = d394VersionOf(perioada.an, perioada.luna);
  // All sentences are collected before refusing, so the user sees in one go everything that is to
  // be mended.
  const obstacles = [...lacksOf(form, operations, version), wrongCodeOf(file), ...declaration.piedici].filter(
    (sentence) => sentence !== null,
  );
  if (!version || obstacles.length > 0) throw new Refusal(409, obstacles.join(' '));

  const [cui, den] = [cleanCui(file.cui), (file.company_name || `CUI ${cleanCui(file.cui)}`).slice(0, 200)];
  // Without operations op_efectuate is 0, and prsAfiliat is 0 too, whatever the form says.
  const hasTrade = operations.length > 0;
  // Sets sistemTVA and also decides whether informationOf adds the VAT fields of a firm on cash
  // VAT; the two must agree.
  const onCashVat = isFirmOnCashVat(file, form);
  return document(
    'declaratie394',
    {
      xmlns: version.namespace,
      ...perioada,
      sistemTVA: onCashVat ? 1 : 0,
      op_efectuate: hasTrade ? 1 : 0,
      prsAfiliat: hasTrade && isYes(form.prsAfiliat) ? 1 : 0,
      optiune: isYes(form.optiune) ? 1 : 0,
      cui,
      caen: form.caen,
      den,
      adresa: form.adresa,
      telefon: form.telefon && phoneOf(form.telefon),
      fax: form.fax || undefined,
      mail: form.mail || undefined,
      totalPlata_A: declaration.totals.totalPlata,
      cifR: representativeOf(form) ?? undefined,
      denR: form.denR,
      functie_reprez: form.functie_reprez,
      adresaR: form.adresaR || form.adresa,
      telefonR: form.telefonR || undefined,
      mailR: form.mailR || undefined,
      ...preparerOf(form, { cui, den }),
    },
    [
      element('informatii', informationOf(informatii, version, onCashVat)),
      ...declaration.rezumat1.map(partnerSummary),
      ...declaration.rezumat2.map(rateSummary),
      // The import tells which numbers were used, not which the firm had set aside for the year.
      ...['1', '2'].flatMap((tip) =>
        declaration.serieFacturi.map(({ serieI, nrI, nrF }) =>
          element('serieFacturi', { tip, serieI: serieI || undefined, nrI, nrF }),
        ),
      ),
      ...operations.map((one) => operation(one, form)),
    ],
  );
}

/**
 * The form may hold the number 1 or the text "1". A missing value becomes NaN and so counts as no.
 */
const isYes = (value: D394FormData['optiune']) => Number(value) === 1;

/** Registers write several numbers, and people blanks between the digits, or a slash behind the area code. */
function phoneOf(written: string | number): string {
  // Blanks, dots and hyphens go first, then the text is cut at separators: "021/312.34.56" gives
  // "021" and "3123456".
  const [first = '', next = ''] = String(written)
    .replace(/[\s.-]/g, '')
    .split(/[;,/]/);
  // A first piece as short as an area code is joined with the next, so "021" and "3123456" become
  // "0213123456". A full number stays alone, and the others behind it are dropped.
  return /^((\+|00)?40)?0?\d{2,3}$/.test(first) ? first + next : first;
}

/** What the declarant still has to fill in or to choose, in a sentence for each. */
function lacksOf(form: D394FormData, operations: D394Operation[], version: D394Version | null): string[] {
  // The code may be typed as a number, while the checks below need text.
  const caen = String(form.caen || '');
  const missing = requiredFields(form).filter((name) => !String(form[name] ?? '').trim());
  // Only partners of kind 2 without a code are declared by place, so country and county are asked
  // for just when there are such rows. Each is named once, however many rows lack it.
  const places = operations.filter(({ tip_partener, cuiP }) => tip_partener === 2 && cuiP === '');
  const open = [
    places.some((one) => !countryOf(one, form)) && ('taraP' as const),
    places.some((one) => countryOf(one, form) === 'RO' && !countyOf(one, form)) && ('judP' as const),
  ].filter((name) => name !== false);
  const fields = [...missing, ...open].map((name) => `„${d394Fields[name]}”`);
  // An empty field is not reported as wrong here. The telephone is measured after phoneOf has
  // shortened it, so two numbers in one field are no mistake. Without a known version the CAEN
  // code need only have four digits.
  const wrong = [
    caen && !(version?.isCaenRev2 ? caenRev2.has(caen) : /^\d{4}$/.test(caen)) && 'caen',
    phoneOf(form.telefon ?? '').length > 15 && 'telefon',
    form.cifR && !representativeOf(form) && 'cifR',
    form.intocmit === 'contabilitate' && form.cif_intocmit && !companyOf(form) && 'cif_intocmit',
    form.intocmit === 'persoana' && form.cif_intocmit && !personOf(form) && 'cif_intocmit',
  ].flatMap((name) => (name ? `„${d394Fields[name as keyof typeof d394Fields]}”` : []));
  // An empty codPR means that nobody has chosen the goods yet. Since this refuses the declaration,
  // operation never writes a line without a code.
  const undecided = operations.filter(({ bunuri = [] }) => bunuri.some(({ codPR }) => codPR === ''));
  return [
    fields.length > 0 && `Completați la „Date declarant”: ${fields.join(', ')}.`,
    wrong.length > 0 && `Corectați la „Date declarant”: ${wrong.join(', ')}.`,
    undecided.length > 0 &&
      `Alegeți bunurile facturate cu taxare inversă: ${undecided.map(({ denP }) => `„${denP}”`).join(', ')}.`,
  ].filter((sentence) => sentence !== false);
}

const companyOf = ({ cif_intocmit }: D394FormData) => extractValidRoCui(String(cif_intocmit));
const personOf = ({ cif_intocmit }: D394FormData) => extractCnp(String(cif_intocmit));
/** No field of the page, but programs send it. */
const representativeOf = ({ cifR = '' }: D394FormData) =>
  extractCnp(String(cifR)) ?? (cleanCui(extractValidRoCui(String(cifR))) || null);

/**
 * Tells who prepared the declaration. Without a choice of accountants or a person it is the firm
 * itself, with its own name and code. The type is 1 for a person and 0 for both others; names are
 * cut to 75 characters.
 */
function preparerOf(form: D394FormData, firm: { cui: string; den: string }) {
  const { intocmit, den_intocmit, calitate_intocmit } = form;
  if (intocmit !== 'contabilitate' && intocmit !== 'persoana') {
    const itself = { den_intocmit: firm.den.slice(0, 75), cif_intocmit: firm.cui };
    return { tip_intocmit: 0, ...itself, calitate_intocmit: 'Contribuabil' };
  }
  // A typed code that does not suit the chosen kind of preparer has already been refused by
  // lacksOf.
  return {
    tip_intocmit: intocmit === 'persoana' ? 1 : 0,
    den_intocmit: String(den_intocmit).slice(0, 75),
    cif_intocmit: (intocmit === 'persoana' ? personOf(form) : cleanCui(companyOf(form))) ?? undefined,
    calitate_intocmit: String(calitate_intocmit).slice(0, 75),
  };
}

function informationOf(
  { tvaDedAI, tvaDed, tvaCol, ...counts }: DerivedD394['informatii'],
  { rates }: D394Version,
  onCashVat: boolean,
) {
  // Writes one attribute for each rate of the form's version, with 0 where there was no VAT: for a
  // rate of 19, tvaDedAI[19] becomes tvaDedAI19.
  const byRate = (name: string, vat: Record<number, number>) =>
    Object.fromEntries(rates.map((rate) => [`${name}${rate}`, vat[rate] ?? 0]));
  return {
    ...counts,
    // Of the cash register, and of invoices that others issued: the import has none.
    nr_BF_i1: 0,
    incasari_i1: 0,
    incasari_i2: 0,
    nrFacturi_terti: 0,
    nrFacturi_benef: 0,
    ...byRate('tvaDedAI', tvaDedAI),
    ...(onCashVat && { ...byRate('tvaDed', tvaDed), ...byRate('tvaCol', tvaCol) }),
    solicit: 0,
  };
}

/** All groups that the form has for such partners at such a rate, whether anything was done or not. */
function partnerSummary({ tip_partener, cota, document_N, sume, bunuri }: D394Rates): string {
  const attributes: Record<string, number | undefined> = { tip_partener, cota, document_N };
  for (const tip of typesOfPartner[tip_partener]) {
    // Types with VAT belong to rates above 0 and the others to rate 0, so a group has only those
    // that fit its rate. LS is further limited to document 1, or to groups that are not split by
    // document.
    if (hasVat(tip) !== cota > 0 || (tip === 'LS' && (document_N ?? 1) > 1)) continue;
    const { facturi, baza, tva } = sume[tip] ?? { facturi: 0, baza: 0, tva: 0 };
    attributes[`facturi${tip}`] = facturi;
    attributes[`baza${tip}`] = baza;
    if (hasVat(tip)) attributes[`tva${tip}`] = tva;
  }
  const details = Object.entries(bunuri).map(([bun, { nr, baza, tva }]) => {
    // The kind of partner and the rate are enough to pick the names, as hasGoods in d394Rows lets
    // through only N from persons, and C or V with registered partners.
    if (tip_partener === 2) return element('detaliu', { bun, nrN: nr, valN: baza });
    if (cota === 0) return element('detaliu', { bun, nrLivV: nr, bazaLivV: baza });
    return element('detaliu', { bun, nrAchizC: nr, bazaAchizC: baza, tvaAchizC: tva });
  });
  return element('rezumat1', attributes, details);
}

function rateSummary({ cota, ...sums }: D394RateSummary): string {
  // Simplified invoices and receipts are not told apart in the import, and the cash register's sales not in it.
  const none = ['FSLcod', 'FSL', 'FSA', 'FSAI', 'BFAI'].flatMap((kind) => [`baza${kind}`, `TVA${kind}`]);
  // These names follow no common pattern of base and VAT prefixes, so they are listed in full.
  const till = ['baza_incasari_i1', 'tva_incasari_i1', 'baza_incasari_i2', 'tva_incasari_i2'];
  const zeros = (names: string[]) => Object.fromEntries(names.map((name) => [name, 0]));
  return element('rezumat2', { cota, ...zeros(none), ...sums, ...zeros(till) });
}

function operation(one: D394Operation, form: D394FormData): string {
  const { tip, tip_partener, cota, nrFact, baza, tva, cuiP, denP, tip_document, bunuri = [] } = one;
  // Country and county are written only for a partner without a code; with one, the code alone
  // identifies him.
  const isNameless = tip_partener === 2 && cuiP === '';
  const taraP = isNameless ? countryOf(one, form) : undefined;
  return element(
    'op1',
    {
      tip,
      tip_partener,
      cota,
      cuiP: cuiP || undefined,
      denP,
      taraP,
      judP: taraP === 'RO' ? countyOf(one, form) : undefined,
      tip_document,
      nrFact,
      baza,
      tva: hasVat(tip) ? tva : undefined,
    },
    goodsOf(bunuri).map(({ codPR, nrFact, baza, tva }) =>
      element('op11', {
        nrFactPR: nrFact,
        codPR,
        bazaPR: baza,
        tvaPR: tip === 'C' ? tva : undefined,
      }),
    ),
  );
}

/** Several texts may have been put under one code. */
function goodsOf(bunuri: NonNullable<D394Operation['bunuri']>) {
  // Adds up goods by code, in the order in which the codes first appear: two texts under one code
  // with bases 100 and 50 give a single op11 of 150. New objects are made at each step, so the
  // declaration's own goods stay unchanged.
  const byCode = new Map<string, Pick<(typeof bunuri)[number], 'codPR' | 'nrFact' | 'baza' | 'tva'>>();
  for (const { codPR, nrFact, baza, tva } of bunuri) {
    const known = byCode.get(codPR) ?? { codPR, nrFact: 0, baza: 0, tva: 0 };
    byCode.set(codPR, {
      codPR,
      nrFact: known.nrFact + nrFact,
      baza: known.baza + baza,
      tva: known.tva + tva,
    });
  }
  return [...byCode.values()];
}

/**
 * The partner's own country comes first; the one typed in the form serves all rows that have none.
 */
const countryOf = ({ taraP }: D394Operation, form: D394FormData) =>
  taraP ?? isoCountry(String(form.taraP ?? ''));

function countyOf({ judP }: D394Operation, form: D394FormData): string | undefined {
  // Counties are compared as two digits, so a typed "5" finds "05". If nothing matches the result
  // is undefined, which lacksOf reports for places in Romania.
  const typed = String(form.judP ?? '').padStart(2, '0');
  return judP ?? d394Counties.find((county) => county.judP === typed)?.judP;
}
