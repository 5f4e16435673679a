/** What results are grouped under. Errors of high risk weigh more in the risk score. */
const categories = {
  Balanță: {},
  Jurnal: {},
  'Corelație Balanță-Jurnal': {},
  'Erori contabile': {},
  'Continuitate solduri': {},
  Legislație: {},
  TVA: { highRisk: true },
  'Conturi eronate': {},
  'TaxCode eronat': {},
  'Facturi dublate': {},
  Furnizori: {},
  'Erori corelații': {},
  Plăți: {},
  'Teste ANAF': {},
  'Verificare ANAF': { highRisk: true },
  'Verificare ONRC': {},
  'Verificare VIES': {},
  'Părți afiliate (administrator comun)': {},
  'Alerte antifrauda': { highRisk: true },
  'Alerte contabile': { highRisk: true },
  Alerte: {},
  'Alerte Legea 31/1990': {},
  'Alerte fiscale': {},
  'Corelații contabile': {},
  'Completitudine contabilitate': {},
  'Tranzacții suspecte': {},
  'Parteneri cu sold zero': {},
  'Solduri parteneri': {},
  'Concentrare parteneri': {},
  'Analiză sume rotunde': {},
  'Sold casă zilnic': {},
  'Cheltuieli deductibilitate limitată': {},
  'Plăți cash peste limită': { highRisk: true },
  'Cheltuieli interes personal': { highRisk: true },
  'Facturi emise — numerotare': {},
  'Datarea înregistrărilor': {},
  'Stornări vânzări': {},
  'Facturare finală de trimestru': {},
  'Compensări client-furnizor': {},
  'Facturi recurente identice': {},
  'Activitate fără salariați': {},
  'Chirii persoane fizice': {},
  'Diurne și deplasări': {},
  'Colaboratori persoane fizice': {},
  'Cheltuieli în avans': {},
  'Profil rambursare TVA': {},
  'Amortizare vs active': {},
  'Stoc marfă': {},
  'Sold casă': {},
  'Verificări neefectuate': {},
  'e-Factura (SPV)': {},
} satisfies Record<string, CategoryRecord>;

/**
 * `satisfies` checks each entry against this shape, so a misspelt flag fails to compile, yet the
 * table keeps its exact keys. Annotating the table with the Record type instead would widen
 * `Category` to string.
 */
interface CategoryRecord {
  highRisk?: boolean;
}

/**
 * Derived from the keys of the table, so a new category is added there and nowhere else. Renaming
 * a key changes this type and also the text that stored results are compared with.
 */
export type Category = keyof typeof categories;

/**
 * Takes any string, as results carry their category as plain text. A name that isn't in the table
 * counts as not high risk instead of failing: 'TVA' gives true, 'Furnizori' gives false. The
 * comparison is exact, diacritics and case included.
 */
export function isHighRisk(category: string): boolean {
  return highRiskCats.has(category);
}

/**
 * Built once when the module loads. The type argument lets `highRisk` be read from entries that
 * are written as empty objects, and flatMap drops those by returning an empty list. Since this
 * const comes after `isHighRisk`, that function can be called only once the module has finished
 * loading.
 */
const highRiskCats = new Set(
  Object.entries<CategoryRecord>(categories).flatMap(([name, { highRisk }]) => (highRisk ? [name] : [])),
);
