import type { ImportRow } from '../../../../contract/imports.ts';
import type { ResultFacts } from '../../../../contract/results.ts';
import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import { OutsideError } from '../../../base/outside/httpClient.ts';
import { awayFromPlaces } from '../../../base/work/places.ts';
import { getDatabase } from '../../../config/database.ts';
import { hasFigures, importAsPeriod, periodsBeside, startsWithAny } from '../../books/index.ts';
import { wholeImport } from '../../books/record.ts';
import { currentResults } from '../../books/views/currentResults.ts';
import { lookUpBilant } from '../../registries/bilantApi.ts';
import { statementsOf } from '../../registries/situatii/search.ts';
import { sectorOf, type Sector } from '../../registries/situatii/sector.ts';
import { balanceSheetOf } from '../../statements/balanceSheet.ts';

/** What a valuation is worked out from; amounts in whole lei. */
export interface EvaluareData {
  imp: ImportRow;
  luniSaft: number;
  /** At the end of the import's period; may be below zero. */
  capitaluriSaft: number;
  datoriiFin: number;
  lichiditati: number;
  /** Below zero when there is more money than debt. */
  datoriiNete: number;
  /** Expenses that may be the owner's own (CIP-002), of the period and of a year. */
  cipPerioada: number;
  cipAnualizat: number;
  /** The largest client's share of the sales in percent (CNP-003), 0 where none stands out. */
  concentrareMax: number;
  areAfiliati: boolean;
  parteneriRadiati: number;
  riskScore: number | null;
  /** The years that the company filed, oldest first. */
  istoric: FiledStatement[];
  /** What could not be read of them, as a sentence. */
  bilanturiNecitite: string | null;
  /** The latest year with turnover. */
  baza: { an: number; caen: number | null; ca: number; profit: number } | null;
  /** What turnover grew by in a year, in percent, over five years at most. */
  cagr: number | null;
  sector: Sector | null;
}

export interface FiledStatement {
  an: number;
  caen: number | null;
  cifra_afaceri: number | null;
  profit_net: number | null;
  nr_salariati: number | null;
  capitaluri: number | null;
  datorii: number | null;
  active_total: number | null;
}

export async function gatherEvaluareData(importId: number): Promise<EvaluareData> {
  const imp = await wholeImport(importId, { checked: true, needs: 'ledger' });
  // A file that was cut up has its balances in all segments.
  const beside = await periodsBeside(imp, hasFigures);
  const period =
    beside.find(({ imports }) => imports.some(({ id }) => id === importId)) ?? importAsPeriod(imp);
  const sheet = await balanceSheetOf(period);
  const sum = (side: (typeof sheet)[number]['side'], ...prefixes: string[]) =>
    Math.round(
      sheet
        .filter((one) => one.side === side && startsWithAny(one.account_id, prefixes))
        .reduce((total, { amount }) => total + amount, 0),
    ) + 0;
  const guarantees = Math.round(
    sheet.reduce((total, one) => (one.isGuarantee ? total + one.amount : total), 0),
  );
  // Whoever has drawn more than there was on the account owes it to the bank.
  const datoriiFin = Math.max(0, sum('debts', '16', '519', '512') - guarantees);
  const lichiditati = Math.max(0, sum('assets', '512', '531', '541', '505', '506', '508'));
  const luniSaft = period.months.length || 1;
  const { cipPerioada, ...findings } = await findingsOf(importId);
  const { istoric, bilanturiNecitite } = await filedStatements(cuiCanonic(imp.cui));
  const withTurnover = istoric.filter(hasTurnover);
  const latest = withTurnover.at(-1);
  const baza = latest
    ? { an: latest.an, caen: latest.caen, ca: latest.cifra_afaceri, profit: latest.profit_net ?? 0 }
    : null;
  return {
    imp,
    luniSaft,
    capitaluriSaft: sum('equity', ''),
    datoriiFin,
    lichiditati,
    datoriiNete: datoriiFin - lichiditati,
    cipPerioada,
    cipAnualizat: Math.round((cipPerioada / luniSaft) * 12),
    ...findings,
    riskScore: imp.risk_score || null,
    istoric,
    bilanturiNecitite,
    baza,
    cagr: yearlyGrowth(withTurnover),
    sector: baza?.caen
      ? await sectorOf({ an: baza.an, caen: baza.caen, turnover: baza.ca, profit: baza.profit })
      : null,
  };
}

/** What the import's checks say of its owner, clients and partners. */
async function findingsOf(importId: number) {
  const rows = await getDatabase().all<{
    cod_regula: string;
    gasit: number | null;
    detalii: string | null;
    facts: string | null;
  }>(
    `SELECT cod_regula, valoare_gasita AS gasit, detalii, facts FROM ${currentResults}
     WHERE import_id = ? AND status <> 'ok' AND cod_regula IN ('CIP-002', 'CNP-003', 'AFIL-SUM', 'ONRC-002')`,
    [importId],
  );
  const of = (code: string) => rows.filter(({ cod_regula }) => cod_regula === code);
  const shares = of('CNP-003').map(({ detalii, facts }) =>
    facts ? ((JSON.parse(facts) as ResultFacts).share ?? 0) : shareInWords(detalii ?? ''),
  );
  return {
    cipPerioada: Math.round(Math.max(0, ...of('CIP-002').map(({ gasit }) => Number(gasit)))),
    concentrareMax: Math.max(0, ...shares),
    areAfiliati: of('AFIL-SUM').length > 0,
    parteneriRadiati: of('ONRC-002').length,
  };
}

/** From the sentence that older results have, behind the client's name. */
function shareInWords(details: string): number {
  return Number(/.*reprezintă ([\d,.]+)%/s.exec(details)?.[1]?.replace(',', '.') ?? 0);
}

type Filed = Pick<EvaluareData, 'istoric' | 'bilanturiNecitite'>;

/** From the published statements; where none are loaded or the company is not among them, from the tax authority. */
async function filedStatements(cui: string): Promise<Filed> {
  if (!/^\d{2,10}$/.test(cui)) return { istoric: [], bilanturiNecitite: null };
  const { ani } = await statementsOf(cui);
  const { istoric, bilanturiNecitite } =
    ani.length > 0 ? { istoric: ani.toReversed(), bilanturiNecitite: null } : await askedStatements(cui);
  const isActive = (year: FiledStatement) => hasTurnover(year) || (year.active_total ?? 0) > 0;
  return { istoric: istoric.filter(isActive), bilanturiNecitite };
}

async function askedStatements(cui: string): Promise<Filed> {
  try {
    const { indicators, ani_fara_raspuns: silent } = await awayFromPlaces(() => lookUpBilant(cui));
    return {
      istoric: indicators.map((year) => ({
        an: year.an,
        caen: Number(year.caen) || null,
        cifra_afaceri: year.cifraAfaceri,
        profit_net: year.profitNet - year.pierdereNeta,
        nr_salariati: year.nrMediuSalariati,
        capitaluri: year.capitaluri,
        datorii: year.datorii,
        active_total: year.activeImobilizate + year.activeCirculante,
      })),
      bilanturiNecitite:
        silent.length > 0
          ? `Serviciul de bilanțuri ANAF nu a răspuns pentru ${silent.join(', ')}: evaluarea folosește numai ceilalți ani.`
          : null,
    };
  } catch (error) {
    // Its silence says nothing of the company.
    if (!(error instanceof OutsideError)) throw error;
    return { istoric: [], bilanturiNecitite: error.message };
  }
}

function hasTurnover(year: FiledStatement): year is FiledStatement & { cifra_afaceri: number } {
  return (year.cifra_afaceri ?? 0) > 0;
}

function yearlyGrowth(years: { an: number; cifra_afaceri: number }[]): number | null {
  const [first, last] = [years.slice(-5)[0], years.at(-1)];
  if (!first || !last || last.an <= first.an) return null;
  return ((last.cifra_afaceri / first.cifra_afaceri) ** (1 / (last.an - first.an)) - 1) * 100;
}
