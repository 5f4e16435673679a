/**
 * The VAT codes of the audit file, as the tax authority's nomenclature lists them. A code is "3", the
 * series, which says how much of the VAT is deductible, and four digits for the operation and its rate.
 */
export interface TaxCode {
  code: string;
  kind: 'purchase' | 'sales' | 'note';
  /** In percent; 0 also where none is charged or several are possible. */
  rate: number;
  name: string;
}

/** Codes that follow each other: the first, what they are for, and the rate of each. */
type Run = [first: string, name: string, ...rates: number[]];

/** Purchases whose VAT is deductible in full; the other series have the same, but for `renumbered`. */
const purchases: Run[] = [
  ['300101', 'Achiziții intracomunitare de bunuri cu taxare inversă', 19, 9, 5, 21, 11],
  ['300201', 'Bunuri de la un furnizor înregistrat în statul de plecare', 19, 9, 5, 21, 11],
  ['300401', 'Regularizări achiziții intracomunitare de bunuri', 19, 9, 5, 21, 11],
  ['300501', 'Alte bunuri și servicii cu TVA datorat de cumpărător', 19, 9, 5, 21, 11],
  ['300601', 'Import de bunuri cu măsuri de simplificare', 19, 9, 5, 21, 11],
  ['300701', 'Achiziții de servicii intracomunitare', 19, 9, 5, 21, 11],
  ['300801', 'Regularizări servicii intracomunitare', 19, 9, 5, 21, 11],
  ['300901', 'Achiziții interne cu taxare inversă', 19, 9, 5, 20, 24, 21, 11],
  ['301101', 'Achiziții de bunuri și servicii taxabile', 19, 9, 5, 21, 11],
  ['301201', 'Import de bunuri', 19, 9, 5, 21, 11],
  ['301301', 'Achiziții cu TVA la încasare', 19, 9, 5],
  ['301304', 'Achiziții declarate în decontul altui stat', 0],
  ['301305', 'Achiziții cu TVA la încasare', 21, 11],
  ['306301', 'Bunuri intracomunitare, înregistrare specială (art. 317)', 19],
  ['306302', 'Mijloace de transport noi din UE (art. 317)', 19],
  ['306303', 'Produse accizabile din UE (art. 317)', 19],
  ['306304', 'Operațiuni cu TVA datorat de beneficiar (art. 307)', 19],
  ['306306', 'Servicii intracomunitare (art. 307 alin. 2)', 19, 9, 5],
  ['306309', 'Operațiuni cu TVA datorat de beneficiar (art. 307)', 9, 5],
  ['306311', 'Bunuri intracomunitare, înregistrare specială (art. 317)', 9, 5, 21, 11],
  ['306315', 'Mijloace de transport noi din UE (art. 317)', 21],
  ['306316', 'Produse accizabile din UE (art. 317)', 21],
  ['306317', 'Operațiuni cu TVA datorat de beneficiar (art. 307)', 21, 11],
  ['306319', 'Servicii intracomunitare (art. 307 alin. 2)', 21, 11],
  ['307301', 'Ajustări după pro-rata', 24],
  ['307302', 'Ajustări de taxă', 24],
  ['307303', 'Facturi primite după o inspecție fiscală', 19, 9, 5],
  ['307311', 'Ajustări după pro-rata', 19, 9, 5, 20],
  ['307321', 'Ajustări de taxă', 19, 9, 5, 20],
  ['307325', 'Facturi primite după o inspecție fiscală', 21, 11],
  ['307327', 'Ajustări după pro-rata', 21, 11],
  ['307329', 'Ajustări de taxă', 21, 11],
  ['308301', 'Achiziții de la agricultori, compensație în cotă forfetară', 8],
  ['308302', 'Achiziții scutite de taxă sau neimpozabile', 0],
  ['308303', 'Servicii intracomunitare scutite de taxă', 0],
  ['308304', 'TVA restituită cumpărătorilor străini', 19, 9, 5],
  ['308307', 'Regularizări compensație în cotă forfetară', 8],
  ['308308', 'TVA restituită cumpărătorilor străini', 21, 11],
  ['309101', 'Regularizări taxă dedusă', 19, 9, 5, 20, 24, 21, 11],
];

/** The series of purchases, by the code's second digit. */
export const purchaseSeries = {
  0: '',
  2: 'deductibil 50%, cu pro-rata',
  3: 'deductibil 50%, pro-rata încă necunoscută',
  4: 'deductibil 50%',
  5: 'nedeductibil',
  6: 'cu pro-rata',
  7: 'pro-rata încă necunoscută',
  9: 'jumătatea nedeductibilă',
} as const;

export type PurchaseSeries = keyof typeof purchaseSeries;

/** How the codes of company cars begin: many programs write the half of the VAT that is deducted, alone or beside the other half. */
export const halfDeducted = ['32', '33', '34'];
export const otherHalf = '39';

/** Operations that have another number outside the first series; null where they have none. */
const renumbered: Record<string, string | null> = {
  '7325': '7306',
  '7326': '7307',
  '7327': '7315',
  '7328': '7316',
  '7329': '7325',
  '7330': '7326',
  '8307': null,
  '8308': '8307',
  '8309': '8308',
};

const sales: Run[] = [
  ['310301', 'Livrări intracomunitare de bunuri scutite', 0],
  ['310302', 'Regularizări livrări intracomunitare scutite', 0],
  ['310303', 'Livrări intracomunitare scutite (art. 294 alin. 2 lit. b și c)', 0],
  ['310304', 'Bunuri livrate în afara României', 0],
  ['310305', 'Servicii prestate în afara UE', 0],
  ['310306', 'Servicii intracomunitare scutite în statul beneficiarului', 0],
  ['310307', 'Servicii intracomunitare către firme', 0],
  ['310308', 'Regularizări servicii intracomunitare', 0],
  ['310309', 'Livrări de bunuri și servicii taxabile', 19, 9, 5],
  ['310312', 'Livrări cu taxare inversă', 0],
  ['310313', 'Exporturi scutite cu drept de deducere', 0],
  ['310314', 'Alte livrări scutite cu drept de deducere', 0],
  ['310315', 'Regularizări taxă colectată', 24, 20, 19, 9, 5],
  ['310320', 'Vânzări la distanță și servicii electronice către persoane', 19],
  ['310321', 'Regularizări vânzări la distanță și servicii electronice', 19],
  ['310322', 'Facturi emise după o inspecție fiscală', 19],
  ['310323', 'Facturi pentru perioada fără cod de TVA', 24],
  ['310324', 'Operațiuni în afara sferei TVA', 0],
  ['310325', 'Livrări declarate în decontul altui stat', 0],
  ['310326', 'Livrări scutite fără drept de deducere', 0],
  ['310327', 'Livrări pentru care se arată numai TVA colectat', 0],
  ['310328', 'Vânzări la distanță și servicii electronice către persoane', 5],
  ['310329', 'Regularizări vânzări la distanță și servicii electronice', 5],
  ['310330', 'Facturi pentru perioada fără cod de TVA', 20, 19, 9, 5, 0],
  ['310335', 'Livrări cu TVA la încasare', 19, 9, 5],
  ['310338', 'Facturi emise după o inspecție fiscală', 9, 5],
  ['310340', 'Livrări din România în regimuri speciale', 0],
  ['310341', 'Livrări scutite cu drept de deducere (art. 294 alin. 5 lit. a și b)', 0],
  ['310342', 'Livrări scutite cu drept de deducere (art. 294 alin. 5 lit. c și d)', 0],
  ['310343', 'Vânzări la distanță și servicii electronice către persoane', 9],
  ['310344', 'Livrări de bunuri și servicii taxabile', 21],
  ['310345', 'Regularizări taxă colectată', 21],
  ['310346', 'Vânzări la distanță și servicii electronice către persoane', 21],
  ['310347', 'Regularizări vânzări la distanță și servicii electronice', 21],
  ['310348', 'Facturi emise după o inspecție fiscală', 21],
  ['310349', 'Facturi pentru perioada fără cod de TVA', 21],
  ['310350', 'Livrări cu TVA la încasare', 21],
  ['310351', 'Livrări de bunuri și servicii taxabile', 11],
  ['310352', 'Regularizări taxă colectată', 11],
  ['310353', 'Facturi pentru perioada fără cod de TVA', 11],
  ['310354', 'Livrări cu TVA la încasare', 11],
  ['310355', 'Facturi emise după o inspecție fiscală', 11],
  ['310356', 'Vânzări la distanță și servicii electronice către persoane', 11],
  ['310357', 'Locuințe în perioada de tranziție', 9],
  ['310358', 'Locuințe în perioada de tranziție, TVA la încasare', 9],
  ['310359', 'Regularizări vânzări la distanță și servicii electronice', 11],
];

/** Ledger entries without an invoice. */
const notes: Run[] = [
  ['380001', 'TVA din autofacturare', 19, 9, 5, 20, 24, 21, 11],
  ['380101', 'TVA neexigibilă', 19, 9, 5, 20, 24, 21, 11],
  ['380200', 'Notă de închidere TVA', 0],
  ['380301', 'Vânzări fără factură (casă de marcat)', 19, 9, 5],
  ['380304', 'Vânzări fără factură, fără TVA', 0],
  ['380305', 'Vânzări fără factură (casă de marcat)', 21, 11],
];

/** The code of a purchase in another series; null where that series lacks the operation. */
export function inSeries(code: string, series: PurchaseSeries): string | null {
  const operation = code.slice(2);
  if (series === 0) return code;
  // Goods from the Union begin one number later there.
  if (series === 4 && /^0[12]/.test(operation))
    return `34${String(Number(operation) + 100).padStart(4, '0')}`;
  // Nor has the last series them under their usual numbers, but for the rates of today.
  if (series === 9 && /^010[123]$/.test(operation)) return `3903${operation.slice(2)}`;
  const known = operation in renumbered ? renumbered[operation] : operation;
  return known ? `3${series}${known}` : null;
}

export const taxCodes: ReadonlyMap<string, TaxCode> = new Map(
  [
    ...Object.entries(purchaseSeries).flatMap(([digit, deduction]) =>
      codesOf('purchase', purchases).flatMap((one) => {
        const code = inSeries(one.code, Number(digit) as PurchaseSeries);
        return code ? [{ ...one, code, name: deduction ? `${one.name} (${deduction})` : one.name }] : [];
      }),
    ),
    ...codesOf('sales', sales),
    ...codesOf('note', notes),
  ]
    .sort((a, b) => Number(a.code) - Number(b.code))
    .map((one) => [one.code, one]),
);

function codesOf(kind: TaxCode['kind'], runs: Run[]): TaxCode[] {
  return runs.flatMap(([first, name, ...rates]) =>
    rates.map((rate, i) => ({
      code: String(Number(first) + i),
      kind,
      rate,
      name: rate === 0 ? name : `${name}, ${rate}%`,
    })),
  );
}

function codesNamed(name: RegExp): string[] {
  return [...taxCodes.values()].flatMap((one) => (name.test(one.name) ? one.code : []));
}

/** Those of ordinary taxable purchases, deductible in full, and sales. */
export const ordinaryVatCodes: readonly TaxCode[] = [...taxCodes.values()].filter(({ name }) =>
  /^(Achiziții|Livrări) de bunuri și servicii taxabile, \d+%$/.test(name),
);

/** Those of new sales, whatever their rate: corrections and special cases have others. */
export const newSaleCodes: readonly TaxCode[] = [...taxCodes.values()].filter(
  ({ kind, name }) =>
    kind === 'sales' && /^Livrări (de bunuri și servicii taxabile|cu TVA la încasare),/.test(name),
);

/** Those of what a till takes in, which the journal alone has. */
export const receiptCodes: readonly TaxCode[] = [...taxCodes.values()].filter(
  ({ kind, name, rate }) => kind === 'note' && rate > 0 && name.startsWith('Vânzări fără factură'),
);

/**
 * Sales whose VAT is due on the margin, as of used goods and journeys: their invoices show the price alone, the journal
 * the VAT. The rate is open.
 */
export const marginCodes: readonly string[] = ['310327'];

/**
 * Sales and purchases with the VAT of another state, such as a web shop's sales to persons abroad under the one-stop
 * scheme: it stands in the returns of that state or scheme, never in the Romanian one.
 */
export const foreignVatCodes: readonly string[] = [...taxCodes.keys()].filter((code) =>
  /^(310325|310340|3[02-79]1304)$/.test(code),
);

/** Deducted VAT that is adjusted, by the pro rata or otherwise: the expense is the VAT itself. */
export const adjustedVatCodes: readonly string[] = codesNamed(/^Ajustări/);

/** What corrects the VAT of earlier sales and purchases, adjustments included. */
export const correctionCodes: readonly string[] = codesNamed(/^(Ajustări|Regularizări)/);

/** Purchases from firms on cash VAT: the VAT is deductible once the invoice is paid. */
export const CASH_VAT_CODES: ReadonlySet<string> = new Set(codesNamed(/^Achiziții cu TVA la încasare/));

/** Domestic trade, and purchases from abroad but for the Union's, on which the buyer owes the VAT. */
export function isReverseCharge(code: string): boolean {
  return code === '310312' || (/^3[02-79]0[59]/.test(code) && taxCodes.has(code));
}

/** Purchases within the Union, also of firms that are registered for them alone, and imports of goods. */
export function isFromAbroad(code: string): boolean {
  return /^3[02-79](0[1-4678]|12|63|8303)/.test(code) && taxCodes.has(code);
}

/** Goods and services to the Union's other states. */
export const isSoldToUnion = (code: string) => /^31030[123678]$/.test(code);

/** Purchases whose VAT the buyer owes in his supplier's place. Of imported goods the customs collect it. */
export function isOwedByBuyer(code: string): boolean {
  return code !== '310312' && (isReverseCharge(code) || (isFromAbroad(code) && !/^3.12/.test(code)));
}

/**
 * Sales and purchases with Romanian VAT. A partner abroad may have them too: a guest of a hotel, or a supplier who is
 * registered here.
 */
export function isTaxedHere(code: string): boolean {
  const known = taxCodes.get(code);
  return known?.kind === 'sales' ? known.rate > 0 : /^3[0-79]1[13]/.test(code) && Boolean(known?.rate);
}
