/*
 * Answers a company's history with every filed figure under a readable label. `statementsOf` gives
 * the company, its years and their order; a second query fetches the JSON that the load stored in
 * `raw`, and the two are joined by year.
 */
import type { FiledHistory, FiledIndicator } from '../../../../contract/filedStatements.ts';
import type { StatementYear } from '../../../../contract/publicRegistries.ts';
import { getDatabase } from '../../../config/database.ts';
import { recordOf } from '../../../utils/records.ts';
import { statementsOf } from './search.ts';

/** What the codes of companies' statements stand for; other entities file other forms under the same codes. */
export const SF_LABELS_COMERCIAL: Record<string, string> = Object.fromEntries(
  [
    'Active imobilizate',
    'Active circulante',
    'Stocuri',
    'Creanțe',
    'Casa și conturi la bănci',
    'Cheltuieli în avans',
    'Datorii',
    'Venituri în avans',
    'Provizioane',
    'Capitaluri — total',
    'Capital subscris vărsat',
    'Patrimoniul regiei',
    'Cifra de afaceri netă',
    'Venituri totale',
    'Cheltuieli totale',
    'Profit brut',
    'Pierdere brută',
    'Profit net',
    'Pierdere netă',
    'Număr mediu salariați',
  ].map((label, place) => [`I${place + 1}`, label]),
);

/** Every year that a company filed, newest first, with every figure of the form. */
export async function indicatorsOf(cui: string): Promise<FiledHistory> {
  const { ani, ...company } = await statementsOf(cui);
  const raw = await getDatabase().all<{ an: number; raw: string | null }>(
    'SELECT an, raw FROM sf_situatii WHERE cui = ?',
    [Number(cui)],
  );
  // The load keeps one row for each `cui` and `an`, so no year overwrites another here.
  const filed = new Map(raw.map((year) => [year.an, year.raw]));
  return {
    ...company,
    ani: ani.map((year) => ({ ...year, indicatori: labelled(year, filed.get(year.an) ?? '') })),
  };
}

function labelled({ tip }: StatementYear, raw: string): FiledIndicator[] {
  // With no labels each code stands for itself: I13 reads "Cifra de afaceri netă" for a company,
  // but "I13" for an association.
  const labels = tip === 'comercial' ? SF_LABELS_COMERCIAL : {};
  // `Number` would make 0 of a null, but the load leaves nulls out of `raw`.
  return Object.entries(readRaw(raw)).map(([cod, valoare]) => ({
    cod,
    eticheta: labels[cod] ?? cod,
    valoare: Number(valoare),
  }));
}

function readRaw(raw: string): Record<string, unknown> {
  // Text that is no JSON gives an empty record, so that the year is still listed, without figures.
  try {
    return recordOf(JSON.parse(raw));
  } catch {
    // Rows of early loads hold none.
    return {};
  }
}
