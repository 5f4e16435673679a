/*
 * Merges the answers of the registries into one flat profile. A single call to `companyFacts`
 * brings everything; after that the values are only picked, translated and calculated. Where both
 * registers know a value, the trade register's goes first and the tax authority's fills the gap.
 * The yearly statements feed the Altman score, the figures and the pre-insolvency result, which a
 * `lite` profile lacks.
 */
import type { BilantIndicators } from '../../../../contract/bilant.ts';
import type { CompanyProfile, ProfileFigures } from '../../../../contract/serviceApis.ts';
import { currentYear } from '../../../utils/clock.ts';
import { calculateAltmanZScore } from '../bilantApi.ts';
import { companyFacts } from '../companyFacts.ts';
import { calcPreinsolventa, onrcStareLabel, resultOf } from './preInsolvency.ts';

export { olderRecords } from './olderRecords.ts';

/** A company as all registries see it; `lite` leaves the statements out, which take seconds. */
export async function companyProfile(cui: string, lite: boolean): Promise<CompanyProfile> {
  // In 2026 this asks for the statements of 2023 to 2026.
  const last = currentYear();
  const facts = await companyFacts(
    cui,
    'private/firma',
    lite ? undefined : { first: last - 3, last, filed: 3 },
  );
  // `silent` names the sources that gave no answer. It is passed on to callers, and it also tells
  // the pre-insolvency calculation whether the statements are complete.
  const { day, anaf, onrc, years, silent } = facts;
  const general = anaf?.date_generale;
  const current = onrc?.current;
  const altman = calculateAltmanZScore(years);
  const stare_onrc = onrcStareLabel(onrc);
  // Takes the boolean as well as the text "true" in any case. A missing value becomes "undefined"
  // and so counts as not inactive.
  const inactive = String(anaf?.stare_inactiv?.statusInactivi).toLowerCase() === 'true';
  // `||` rather than `??` below: an empty text from one register also gives way to the other's
  // value, and in the end to null.
  return {
    cui,
    denumire: current?.denumire || general?.denumire || null,
    adresa: current?.adresa_completa || general?.adresa || null,
    judet: current?.adr_judet || null,
    localitate: current?.adr_localitate || null,
    cod_caen_principal: general?.cod_CAEN || null,
    nr_inmatriculare: current?.cod_inmatriculare || general?.nrRegCom || null,
    data_inmatriculare: current?.data_inmatriculare || general?.data_inregistrare || null,
    stare_anaf: general?.stare_inregistrare || null,
    stare_tva: chosen(anaf?.inregistrare_scop_Tva?.scpTVA, 'PLATITOR', 'NEPLATITOR'),
    stare_tva_la_incasare: chosen(anaf?.inregistrare_RTVAI?.statusTvaIncasare, 'DA', 'NU'),
    // Callers know these two values of a silent tax authority as well.
    stare_inactivi: inactive ? 'INACTIV' : 'ACTIV',
    stare_split_tva: anaf?.inregistrare_SplitTVA?.statusSplitTVA === true ? 'DA' : 'NU',
    stare_onrc,
    onrc_disponibil: onrc !== null,
    reprezentant_legal: (onrc?.reprezentanti_legali ?? []).map((person) => ({
      nume: person.persoana_imputernicita,
      calitate: person.calitate || null,
      localitate: person.localitate || null,
      judet: person.judet || null,
    })),
    ...(!lite && {
      date_financiare: figuresOf(years),
      pre_insolventa: calcPreinsolventa({
        label: stare_onrc,
        inactive,
        years,
        altman,
        complete: !silent.includes('Situații financiare'),
        isKnown: anaf !== null || onrc !== null,
      }),
    }),
    sursa: {
      anaf: anaf !== null,
      onrc: onrc !== null,
      bilant_ani_disponibili: lite ? null : years.map(({ an }) => an),
      lite,
      data_interogare: day,
    },
    surse_fara_raspuns: silent,
  };
}

/**
 * Keeps "no" apart from "not known": false gives the `no` word, while a missing value gives null.
 * The type parameters keep the literal words in the result's type.
 */
function chosen<Yes extends string, No extends string>(
  value: boolean | undefined,
  yes: Yes,
  no: No,
): Yes | No | null {
  if (typeof value !== 'boolean') return null;
  return value ? yes : no;
}

/**
 * Relies on `years` running from oldest to newest, as the last entry is taken for the current
 * figures. Without any statement the result is null rather than a row of zeros.
 */
function figuresOf(years: BilantIndicators[]): ProfileFigures | null {
  const newest = years.at(-1);
  if (!newest) return null;
  const score = calculateAltmanZScore(years)?.at(-1);
  return {
    an: newest.an,
    venituri_totale: newest.venituriTotale,
    cifra_afaceri: newest.cifraAfaceri ?? 0,
    profit_net: resultOf(newest),
    numar_angajati: newest.nrMediuSalariati,
    capitaluri_proprii: newest.capitaluri,
    datorii_totale: newest.datorii,
    active_imobilizate: newest.activeImobilizate,
    active_circulante: newest.activeCirculante,
    altman_z_score: score?.zScore ?? null,
    altman_zona: score?.zona ?? null,
  };
}
