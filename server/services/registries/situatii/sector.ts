import { getDatabase } from '../../../config/database.ts';

/** Where a company stands among all that filed statements for the same activity and year. */
export interface Sector {
  /** "CAEN 3109", or "diviziunea CAEN 31" where too few filed for the code itself. */
  nivel: string;
  nrFirme: number;
  an: number;
  medianaCA: number;
  /** Of a hundred companies, how many have less turnover. */
  pctCA: number;
  /** Of a hundred, how many keep less of it; null where nobody can be compared. */
  pctMarja: number | null;
  /** In percent of its turnover. */
  marjaFirma: number;
}

export interface FiledYear {
  an: number;
  caen: number;
  turnover: number;
  profit: number;
}

/** Null where too few companies filed to compare with. An index holds all that is read. */
export async function sectorOf(company: FiledYear): Promise<Sector | null> {
  const { an, caen, turnover, profit } = company;
  const division = Math.floor(caen / 100);
  const levels = [
    { nivel: `CAEN ${String(caen).padStart(4, '0')}`, from: caen, to: caen, least: 30 },
    {
      nivel: `diviziunea CAEN ${String(division).padStart(2, '0')}`,
      from: division * 100,
      to: division * 100 + 99,
      least: 20,
    },
  ];
  for (const { nivel, from, to, least } of levels) {
    const counts = await countsAmong(company, from, to);
    if (counts.all < least) continue;
    return {
      nivel,
      nrFirme: counts.all,
      an,
      medianaCA: await medianTurnover(an, from, to, counts.all),
      pctCA: (counts.smaller / counts.all) * 100,
      pctMarja: counts.compared > 0 ? (counts.poorer / counts.compared) * 100 : null,
      marjaFirma: (profit / turnover) * 100,
    };
  }
  return null;
}

/** Companies that hardly worked that year are nobody's measure. */
const comparable = 'an = ? AND caen BETWEEN ? AND ? AND cifra_afaceri > 1000';

const profitOf = 'COALESCE(profit_net, 0)';
/** One that lost or won more than it sold is an exception. */
const isMeasure = `ABS(${profitOf}) < cifra_afaceri`;

async function countsAmong({ an, turnover, profit }: FiledYear, from: number, to: number) {
  // Margins are compared crosswise, which leaves the company itself exactly as profitable as it is.
  const counts = await getDatabase().get<Record<'firms' | 'smaller' | 'compared' | 'poorer', number | null>>(
    `SELECT COUNT(*) AS firms, SUM(cifra_afaceri < ?) AS smaller, SUM(${isMeasure}) AS compared,
       SUM(${isMeasure} AND ${profitOf} * 1.0 * ? < ? * 1.0 * cifra_afaceri) AS poorer
     FROM sf_situatii WHERE ${comparable}`,
    [turnover, turnover, profit, an, from, to],
  );
  return {
    all: Number(counts?.firms),
    smaller: Number(counts?.smaller),
    compared: Number(counts?.compared),
    poorer: Number(counts?.poorer),
  };
}

/** The sum keeps SQLite from reading the whole year by turnover, which would spare it the sorting. */
async function medianTurnover(an: number, from: number, to: number, count: number): Promise<number> {
  const middle = await getDatabase().get<{ turnover: number }>(
    `SELECT cifra_afaceri AS turnover FROM sf_situatii WHERE ${comparable}
     ORDER BY cifra_afaceri + 0 LIMIT 1 OFFSET ${Math.floor(count / 2)}`,
    [an, from, to],
  );
  return middle?.turnover ?? 0;
}
