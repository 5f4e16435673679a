import { digitsOfCode } from '../../../../contract/companyCodes.ts';
import type { AddressFirm, CountyFirm } from '../../../../contract/publicRegistries.ts';
import type { OnrcAdresaRow, OnrcGeoFirma } from '../../../../contract/tradeRegister.ts';
import { getDatabase } from '../../../config/database.ts';
import { messageOf } from '../../../utils/errors.ts';
import { placeholders } from '../../../utils/lists.ts';
import { getCaenDenumiri } from '../onrcDb.ts';

/*
 * What the latest filed statements add to a list of firms. The lists also go out without it.
 */

/** The main activity of each firm, which the trade register does not mark. */
export async function atasCaenPrincipal(firms: OnrcGeoFirma[]): Promise<CountyFirm[]> {
  try {
    const classes = await filedActivities(firms);
    const codes = [...classes.values()].map(({ cod }) => cod);
    // Rev. 3 gave some numbers to other activities, from 2025.
    const [rev2, rev3] = await Promise.all([getCaenDenumiri(codes, 2), getCaenDenumiri(codes, 3)]);
    return firms.map((firm) => {
      const main = classes.get(numberOf(firm));
      if (!main) return firm;
      const { cod, an } = main;
      return { ...firm, caen_principal: { cod, denumire: (an > 2024 ? rev3 : rev2).get(cod) ?? null, an } };
    });
  } catch (error) {
    console.warn('[ONRC geo firme] CAEN principal indisponibil:', messageOf(error));
    return firms;
  }
}

/** The class that each firm's latest statements name, by company code. */
export async function filedActivities(
  firms: { cui: string | null }[],
): Promise<Map<number, { an: number; cod: string }>> {
  const latest = await latestOf<{ caen: number | null }>(firms, 'caen');
  return new Map(
    [...latest].flatMap(([code, { an, caen }]) =>
      // The statements hold 0111 as 111.
      caen && caen > 0 ? [[code, { an, cod: String(caen).padStart(4, '0') }]] : [],
    ),
  );
}

/** Turnover, result and debts of each firm; null for one that filed nothing. */
export async function attachBilant(firms: OnrcAdresaRow[]): Promise<AddressFirm[]> {
  if (!firms.some(numberOf)) return firms;
  try {
    type Figures = Record<'cifra_afaceri' | 'profit_net' | 'datorii', number | null>;
    const latest = await latestOf<Figures>(firms, 'cifra_afaceri, profit_net, datorii');
    return firms.map((firm) => {
      const year = latest.get(numberOf(firm));
      return {
        ...firm,
        bilant: year
          ? {
              an: year.an,
              cifra_afaceri: Number(year.cifra_afaceri),
              profit_net: Number(year.profit_net),
              datorii: Number(year.datorii),
            }
          : null,
      };
    });
  } catch (error) {
    console.warn('[ONRC top-adrese] bilanțuri:', messageOf(error));
    return firms;
  }
}

/** One query for the whole list: the latest year of each company code. */
async function latestOf<Figures>(firms: { cui: string | null }[], columns: string) {
  const codes = [...new Set(firms.map(numberOf))].filter((code) => code > 0);
  if (codes.length === 0) return new Map<number, { cui: number; an: number } & Figures>();
  const rows = await getDatabase().all<{ cui: number; an: number } & Figures>(
    `SELECT s.cui, s.an, ${columns} FROM sf_situatii s
     JOIN (SELECT cui, MAX(an) AS an FROM sf_situatii WHERE cui IN (${placeholders(codes)}) GROUP BY cui) latest
       ON latest.cui = s.cui AND latest.an = s.an`,
    codes,
  );
  return new Map(rows.map((row) => [Number(row.cui), row]));
}

function numberOf({ cui }: { cui: string | null }): number {
  const code = Number(digitsOfCode(cui));
  return Number.isSafeInteger(code) ? code : 0;
}
