/** A row of the VAT return (D300) and the tax codes whose amounts it takes. */
export interface D300FormRow {
  /** Its number in the XML, where R5_1_2 is the VAT of row 5.1. */
  element: string;
  /** Its number there since August 2025, where the XML has one of its own for it: R69_2 is the VAT of row 9.1. */
  writtenAs?: string;
  /** Its number on the printed form. */
  printed: string;
  /**
   * The caption, in Romanian, and no key: rows 9 and 9.1 share one, as do 5 and 18, where the same
   * purchase is collected and deducted. Tell rows apart by `element`, and mind that `printed`
   * drifts from it: element 17 is printed as 19. The rates within the text matter, since
   * `newRates.test.ts` searches all captions for the rate followed by a percent sign. For 21 it
   * finds "19% / 21% post 01.08.25" in row 9; for a rate of 23 that no caption names, it reports
   * this table as lacking it. So a new rate has to be written into the captions too.
   */
  label: string;
  /** Codes of the first series; the other series of purchases feed the same rows. */
  purchases?: string;
  /**
   * Codes of sales, written as `codesIn` reads them: single codes or ranges with both ends
   * included, parted by spaces. "310303-310307" in row 3 thus stands for five codes. One code may
   * feed several rows: 310307 counts in row 3 and again in 3.1, which details a part of it, so
   * adding up all rows would count it twice. A row that leaves out every list of codes is a total,
   * a balance, or a heading such as row 12, whose codes stand in 12.1 to 12.5. A code for a new
   * rate goes beside its predecessor, as 310344 does beside 310309 in row 9.
   */
  sales?: string;
  /** Sales without an invoice, from the journal. */
  notes?: string;
  /**
   * Codes that have this row only in returns since August 2025, when the rates changed. Where the return
   * has the row, they no longer count in the other rows of its number.
   */
  since?: string;
  /** The form has no base in this row. */
  isVatAlone?: true;
}

/** Codes whose row is not certain: a comparison names what stands under them. */
export const rowNotCertain = '310327 310357 310358 380001-380007';

/** Totals and balances take no codes. */
export const d300Rows: readonly D300FormRow[] = [
  {
    element: '1',
    printed: '1',
    label: 'Livrări intracomunitare de bunuri scutite (art. 294 alin.(2) lit.a) și d))',
    sales: '310301',
  },
  { element: '2', printed: '2', label: 'Regularizări livrări intracomunitare scutite', sales: '310302' },
  {
    element: '3',
    printed: '3',
    label:
      'Livrări/prestări cu locul în afara României + livrări intracom scutite (art. 294 alin.(2) lit.b) și c))',
    sales: '310303-310307',
  },
  {
    element: '3.1',
    printed: '3.1',
    label: 'Prestări de servicii intracomunitare nescutite în statul membru',
    sales: '310307',
  },
  {
    element: '4',
    printed: '4',
    label: 'Regularizări prestări de servicii intracomunitare nescutite',
    sales: '310308',
  },
  {
    element: '5',
    printed: '5',
    label: 'Achiziții intracomunitare de bunuri (taxare inversă)',
    purchases: '300101-300105 300201-300205',
  },
  {
    element: '5.1',
    printed: '5.1',
    label: 'Achiziții intracom — furnizor înregistrat în SM de plecare',
    purchases: '300201-300205',
  },
  {
    element: '6',
    printed: '6',
    label: 'Regularizări achiziții intracomunitare (taxare inversă)',
    purchases: '300401-300405',
  },
  {
    element: '7',
    printed: '7',
    label: 'Achiziții bunuri (altele decât rd.5/6) și servicii — taxare inversă',
    purchases: '300501-300505 300601-300605 300701-300705',
  },
  {
    element: '7.1',
    printed: '7.1',
    label: 'Achiziții servicii intracomunitare — taxare inversă',
    purchases: '300701-300705',
  },
  {
    element: '8',
    printed: '8',
    label: 'Regularizări achiziții servicii intracomunitare',
    purchases: '300801-300805',
  },
  {
    element: '9',
    printed: '9',
    label: 'Livrări de bunuri și prestări de servicii cu cota standard (19% / 21% post 01.08.25)',
    sales: '310309 310335 310344 310350',
    notes: '380301 380305',
  },
  {
    element: '9.1',
    writtenAs: '69',
    printed: '9.1',
    label: 'Livrări de bunuri și prestări de servicii cu cota standard (19% / 21% post 01.08.25)',
    since: '310309 310335 380301',
  },
  {
    element: '10',
    printed: '10',
    label: 'Livrări de bunuri și prestări de servicii cu cota redusă (9% / 11% post 01.08.25)',
    sales: '310310 310336 310351 310354',
    notes: '380302 380306',
  },
  {
    element: '10.1',
    writtenAs: '70',
    printed: '10.1',
    label: 'Livrări de bunuri și prestări de servicii cu cota redusă (9% / 11% post 01.08.25)',
    since: '310310 310336 380302',
  },
  {
    element: '11',
    printed: '11',
    label: 'Livrări de bunuri și prestări de servicii cu cota 5%',
    sales: '310311 310337',
    notes: '380303',
  },
  {
    element: '11.1',
    writtenAs: '71',
    printed: '11.1',
    label: 'Livrări de bunuri și prestări de servicii cu cota 5%',
    since: '310311 310337 380303',
  },
  {
    element: '12',
    printed: '12',
    label: 'Achiziții de bunuri/servicii supuse măsurilor de simplificare (taxare inversă)',
  },
  {
    element: '12.1',
    printed: '12.1',
    label: 'Achiziții taxare inversă, cota standard (19% / 21% post 01.08.25)',
    purchases: '300901 300904-300906',
  },
  {
    element: '12.2',
    printed: '12.2',
    label: 'Achiziții taxare inversă, cota redusă (9% / 11% post 01.08.25)',
    purchases: '300902 300907',
  },
  {
    element: '12.3',
    printed: '12.3',
    label: 'Achiziții taxare inversă, cota 5%',
    purchases: '300903',
    since: '300901 300904 300905',
  },
  {
    element: '12.4',
    writtenAs: '72',
    printed: '12.4',
    label: 'Achiziții taxare inversă, cota 9% (post 01.08.25)',
    since: '300902',
  },
  {
    element: '12.5',
    writtenAs: '73',
    printed: '12.5',
    label: 'Achiziții taxare inversă, cota 5% (post 01.08.25)',
    since: '300903',
  },
  {
    element: '13',
    printed: '13',
    label: 'Livrări supuse măsurilor de simplificare (taxare inversă)',
    sales: '310312',
  },
  {
    element: '14',
    printed: '14',
    label: 'Livrări scutite cu drept de deducere (altele decât rd.1-3)',
    sales: '310313 310314 310341 310342',
  },
  { element: '67', printed: '14.1', label: 'Livrări scutite cu drept de deducere — detaliere' },
  { element: '15', printed: '15', label: 'Livrări scutite fără drept de deducere', sales: '310326' },
  {
    element: '16',
    printed: '16',
    label: 'Regularizări taxă colectată',
    sales: '310315-310319 310345 310352',
  },
  {
    element: '64',
    printed: '17',
    label: 'Prestări servicii intracom (art.278 alin.(8)) — locul prestării în România',
    sales: '310320 310328 310343 310346 310356',
  },
  {
    element: '65',
    printed: '18',
    label: 'Regularizări prestări servicii intracom (art.278 alin.(8))',
    sales: '310321 310329 310347 310359',
  },
  { element: '17', printed: '19', label: 'TOTAL TAXĂ COLECTATĂ' },
  {
    element: '18',
    printed: '20',
    label: 'Achiziții intracomunitare de bunuri (taxare inversă)',
    purchases: '300101-300105 300201-300205',
  },
  {
    element: '18.1',
    printed: '20.1',
    label: 'Achiziții intracom — furnizor înregistrat în SM de plecare',
    purchases: '300201-300205',
  },
  {
    element: '19',
    printed: '21',
    label: 'Regularizări achiziții intracomunitare (taxare inversă)',
    purchases: '300401-300405',
  },
  {
    element: '20',
    printed: '22',
    label: 'Achiziții bunuri (altele decât rd.20/21) și servicii — taxare inversă',
    purchases: '300501-300505 300601-300605 300701-300705',
  },
  {
    element: '20.1',
    printed: '22.1',
    label: 'Achiziții servicii intracomunitare — taxare inversă',
    purchases: '300701-300705',
  },
  {
    element: '21',
    printed: '23',
    label: 'Regularizări achiziții servicii intracomunitare',
    purchases: '300801-300805',
  },
  {
    element: '22',
    printed: '24',
    label: 'Achiziții de bunuri și servicii cu cota standard (19% / 21% post 01.08.25, altele decât rd.27)',
    purchases: '301101 301104 301201 301204 301301 301305 307303 307325',
  },
  {
    element: '22.1',
    writtenAs: '74',
    printed: '24.1',
    label: 'Achiziții de bunuri și servicii cu cota 19% (post 01.08.25)',
    since: '301101 301201 301301 307303',
  },
  {
    element: '23',
    printed: '25',
    label: 'Achiziții de bunuri și servicii cu cota redusă (9% / 11% post 01.08.25)',
    purchases: '301102 301105 301202 301205 301302 301306 307304 307326',
  },
  {
    element: '23.1',
    writtenAs: '75',
    printed: '25.1',
    label: 'Achiziții de bunuri și servicii cu cota 9% (post 01.08.25)',
    since: '301102 301202 301302 307304',
  },
  {
    element: '24',
    printed: '26',
    label: 'Achiziții de bunuri și servicii cu cota 5%',
    purchases: '301103 301203 301303 307305',
  },
  { element: '25', printed: '27', label: 'Achiziții supuse măsurilor de simplificare (taxare inversă)' },
  {
    element: '25.1',
    printed: '27.1',
    label: 'Achiziții taxare inversă, cota standard (19% / 21% post 01.08.25)',
    purchases: '300901 300904-300906',
  },
  {
    element: '25.2',
    printed: '27.2',
    label: 'Achiziții taxare inversă, cota redusă (9% / 11% post 01.08.25)',
    purchases: '300902 300907',
  },
  {
    element: '25.3',
    printed: '27.3',
    label: 'Achiziții taxare inversă, cota 5%',
    purchases: '300903',
    since: '300901 300904 300905',
  },
  {
    element: '25.4',
    writtenAs: '76',
    printed: '27.4',
    label: 'Achiziții taxare inversă, cota 9% (post 01.08.25)',
    since: '300902',
  },
  {
    element: '25.5',
    writtenAs: '77',
    printed: '27.5',
    label: 'Achiziții taxare inversă, cota 5% (post 01.08.25)',
    since: '300903',
  },
  {
    element: '43',
    printed: '28',
    label: 'Compensație în cotă forfetară pentru achiziții de la agricultori',
    purchases: '308301',
    isVatAlone: true,
  },
  {
    element: '44',
    printed: '29',
    label: 'Regularizări compensație în cotă forfetară',
    purchases: '308307',
    isVatAlone: true,
  },
  {
    element: '26',
    printed: '30',
    label: 'Achiziții de bunuri și servicii scutite de taxă sau neimpozabile',
    purchases: '308302 308303',
  },
  {
    element: '26.1',
    printed: '30.1',
    label: 'Achiziții servicii intracomunitare scutite de taxă',
    purchases: '308303',
  },
  { element: '27', printed: '31', label: 'TOTAL TAXĂ DEDUCTIBILĂ' },
  { element: '28', printed: '32', label: 'SUB-TOTAL TAXĂ DEDUSĂ conform art. 297/298/300' },
  {
    element: '29',
    printed: '33',
    label: 'TVA efectiv restituită cumpărătorilor străini',
    purchases: '308304-308306 308308 308309',
    isVatAlone: true,
  },
  { element: '30', printed: '34', label: 'Regularizări taxă dedusă', purchases: '309101-309107' },
  {
    element: '31',
    printed: '35',
    label: 'Ajustări conform pro-rata / ajustări de taxă',
    purchases: '307301 307302 307311-307314 307321-307324 307327-307330',
    isVatAlone: true,
  },
  { element: '32', printed: '36', label: 'TOTAL TAXĂ DEDUSĂ (rd.32+rd.33+rd.34+rd.35)' },
  { element: '33', printed: '37', label: 'Suma negativă a TVA în perioada de raportare' },
  { element: '34', printed: '38', label: 'TVA de plată în perioada de raportare' },
  { element: '35', printed: '39', label: 'Soldul TVA de plată din decontul perioadei precedente' },
  { element: '36', printed: '40', label: 'Diferențe TVA de plată stabilite de organele fiscale' },
  { element: '37', printed: '41', label: 'TVA de plată cumulat' },
  { element: '38', printed: '42', label: 'Sold sumă negativă TVA reportată din perioada precedentă' },
  { element: '39', printed: '43', label: 'Diferențe negative TVA stabilite de organele fiscale' },
  { element: '40', printed: '44', label: 'Suma negativă a TVA cumulată' },
  { element: '41', printed: '45', label: 'Sold TVA de plată la sfârșitul perioadei de raportare' },
  { element: '42', printed: '46', label: 'Sold sumă negativă TVA la sfârșitul perioadei de raportare' },
];
