import type { BilantIndicators, BilantReply, BilantYear } from '../../../contract/bilant.ts';
import { acceptedJson, isSilence, OutsideError } from '../../base/outside/httpClient.ts';
import { noteFailure, outsidePause, outsideService } from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import { currentYear } from '../../utils/clock.ts';
import { groupedBy } from '../../utils/lists.ts';
import { recordOf } from '../../utils/records.ts';
import { calculateAltmanZScore } from './altmanScore.ts';
import { evaluateFinancialRisk } from './financialRisk.ts';

export { calculateAltmanZScore, evaluateFinancialRisk };

const statements = outsideService({
  name: 'Serviciul de bilanțuri ANAF',
  address: () => settings.outside.anaf,
  timeout: 10_000,
  atOnce: 4,
});
/** Between the years of one company. */
const DELAY_MS = 500;

/** What the lookups reply: the filed statements of some years, the last five unless told otherwise. */
export async function lookUpBilant(
  cui: string,
  startYear = currentYear() - 4,
  endYear = currentYear(),
): Promise<BilantReply> {
  // Refused as "neconfigurat"; a list of silent years would say that somebody was asked.
  if (!statements.configured) await getBilant(cui, startYear);
  const { years, aniFaraRaspuns } = await getBilantMultiYear(cui, startYear, endYear);
  if (years.length === 0 && aniFaraRaspuns.length > 0) {
    // "No statements filed" would be said of a company that nobody could ask about.
    const told = `${statements.name} nu a răspuns pentru ${aniFaraRaspuns.join(', ')}. Încercați din nou în câteva minute.`;
    throw new OutsideError(told, { failure: 'unusable', isLogged: true });
  }
  const indicators = years.map(extractIndicators);
  return {
    cui,
    indicators,
    risk: evaluateFinancialRisk(indicators),
    altman: calculateAltmanZScore(indicators),
    ani_fara_raspuns: aniFaraRaspuns,
  };
}

export interface FiledYears {
  /** Those with figures, oldest first. */
  years: BilantYear[];
  /** Those of which nothing is known, because the service did not answer. */
  aniFaraRaspuns: number[];
}

/** After so many silent years in a row the others are not asked about. */
const patience = 2;

export async function getBilantMultiYear(
  cui: string | number,
  startYear: number,
  endYear: number,
): Promise<FiledYears> {
  const years: BilantYear[] = [];
  const aniFaraRaspuns: number[] = [];
  const failures: { an: number; error: OutsideError }[] = [];
  let silent = 0;
  for (let an = startYear; an <= endYear; an += 1) {
    if (silent >= patience) {
      aniFaraRaspuns.push(an);
      continue;
    }
    if (an > startYear) await outsidePause(DELAY_MS);
    try {
      const year = await getBilant(cui, an);
      if (year.i?.length) years.push(year);
      silent = 0;
    } catch (error) {
      if (!(error instanceof OutsideError)) throw error;
      failures.push({ an, error });
      aniFaraRaspuns.push(an);
      silent = isSilence(error) ? silent + 1 : 0;
    }
  }
  // One line tells of all years that failed alike.
  for (const alike of groupedBy(failures, ({ error }) => error.message).values()) {
    const years = alike.map(({ an }) => an).join(', ');
    noteFailure(`[Bilant] Error for CUI ${cui}, year ${years}:`, alike[0]?.error);
  }
  return { years, aniFaraRaspuns };
}

/**
 * The same with the filed years among them by which a company is judged: until last year's statements are filed, they
 * begin a year earlier.
 */
export async function getLastFiled(
  cui: string | number,
  startYear: number,
  endYear: number,
  filed = 2,
): Promise<FiledYears> {
  const recent = await getBilantMultiYear(cui, startYear, endYear);
  if (recent.years.length >= filed || recent.aniFaraRaspuns.length > 0) return recent;
  await outsidePause(DELAY_MS);
  const earlier = await getBilantMultiYear(cui, startYear - 1, startYear - 1);
  return { years: [...earlier.years, ...recent.years], aniFaraRaspuns: earlier.aniFaraRaspuns };
}

/** One year as the service answers it. */
export async function getBilant(cui: string | number, an: number): Promise<BilantYear> {
  const reply = await statements.call(`/bilant?an=${an}&cui=${encodeURIComponent(cui)}`);
  const year = recordOf(acceptedJson(reply, statements.name));
  if (!('an' in year) && !('i' in year)) {
    const told = `${statements.name} a trimis altceva decât datele cerute.`;
    throw new OutsideError(told, { failure: 'unusable', status: reply.status });
  }
  return year as unknown as BilantYear;
}

type Figure = Exclude<keyof BilantIndicators, 'an' | 'cui' | 'denumire' | 'caen' | 'denCaen' | 'schema'>;

/** Where each figure stands in the form that was filed; several codes are added, none is 0. */
const places: Record<Figure, Record<BilantIndicators['schema'], number[]>> = {
  activeImobilizate: { srl: [1], ong: [1], broker: [1] },
  activeCirculante: { srl: [2], ong: [2], broker: [5] },
  stocuri: { srl: [3], ong: [3], broker: [] },
  creante: { srl: [4], ong: [4], broker: [7] },
  casaSiConturi: { srl: [5], ong: [5], broker: [6] },
  cheltuieliAvans: { srl: [6], ong: [6], broker: [8] },
  datorii: { srl: [7], ong: [7], broker: [9] },
  venituriAvans: { srl: [8], ong: [8], broker: [11] },
  provizioane: { srl: [9], ong: [9], broker: [10] },
  capitaluri: { srl: [10], ong: [10], broker: [12] },
  capitalSubscris: { srl: [11], ong: [11], broker: [13] },
  patrimoniulRegiei: { srl: [12], ong: [12], broker: [] },
  cifraAfaceri: { srl: [13], ong: [30], broker: [] },
  venituriTotale: { srl: [14], ong: [38], broker: [20] },
  cheltuieliTotale: { srl: [15], ong: [40], broker: [21] },
  profitBrut: { srl: [16], ong: [42], broker: [18] },
  pierdereBruta: { srl: [17], ong: [44], broker: [19] },
  profitNet: { srl: [18], ong: [42], broker: [22] },
  pierdereNeta: { srl: [19], ong: [44], broker: [23] },
  nrMediuSalariati: { srl: [20], ong: [45, 46], broker: [26] },
};

/** One year as named figures. */
export function extractIndicators(year: BilantYear): BilantIndicators {
  const figures = new Map((year.i ?? []).map((one) => [one.indicator, Number(one.val_indicator) || 0]));
  const schema = schemaOf(year, figures);
  const named = Object.entries(places).map(([name, place]) => [
    name,
    place[schema].reduce((sum, code) => sum + (figures.get(`I${code}`) ?? 0), 0),
  ]);
  const { an, cui, deni, caen, den_caen } = year;
  return {
    an,
    cui,
    denumire: deni,
    caen,
    denCaen: den_caen,
    schema,
    ...(Object.fromEntries(named) as Record<Figure, number>),
    ...(schema === 'broker' ? { cifraAfaceri: null } : {}),
  };
}

function schemaOf(year: BilantYear, figures: Map<string, number>): BilantIndicators['schema'] {
  // Associations split their income by kind of activity and carry the totals behind it.
  if (['I38', 'I40', 'I46'].some((code) => figures.has(code))) return 'ong';
  // Insurance brokers file 26 figures, which the service labels as if they were the usual form's.
  return [6621, 6622].includes(Number(year.caen)) && figures.has('I26') ? 'broker' : 'srl';
}
