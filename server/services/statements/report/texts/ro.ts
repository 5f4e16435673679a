/** The report's own words in Romanian, in the order of its pages. Amounts come as text. */
export const ro = {
  title: 'SITUAȚIE FINANCIARĂ',
  subtitle: 'Raport pentru administrator',
  period: 'Perioada',
  currency: 'Moneda',
  generatedAt: 'Generat',
  source: 'Sursă',
  footerGenerated: 'Raport generat de Corvanta',
  page: 'Pagina',

  turnover: 'CIFRA DE AFACERI',
  netProfit: 'PROFIT NET',
  netLoss: 'PIERDERE NETĂ',
  taxesPayable: 'TAXE DE PLATĂ',
  salariesPayable: 'SALARII DE PLATĂ',
  loansToRepay: 'ÎMPRUMUTURI DE RAMBURSAT',
  financingNeed: 'NECESAR DE FINANȚARE',
  noDeficit: '0 — Fără deficit',
  cashAvailable: 'Disponibil bancă/casă',
  clientsReceivable: 'Clienți de încasat',
  suppliersPayable: 'Furnizori de plată',
  profitMargin: 'Marja profit',

  coverDividendeTitle: 'Dividende și decontări cu asociați / debitori',
  coverDividende: 'Dividende de ridicat (sold ct. 457)',
  coverDividendeNote: 'Notă: nu se poate determina din SAF-T dacă suma este brută sau netă.',
  // The percent sign is added here, so the rate comes bare: "16" reads (16%). The recommendation
  // texts further down do the opposite and expect a percentage with its sign.
  coverImpozitDividende: (rate: string) => `Impozit estimat pe dividende (${rate}%)`,
  coverImpozitDividendeNote:
    'Calculat pe baza soldului ct. 457 — valabil doar dacă impozitul nu a fost deja reținut sau achitat.',
  coverDebitoriDiversi: 'Debitori diverși (sold ct. 461)',
  coverAvansuriTrezorerie: 'Avansuri de trezorerie (sold ct. 542)',
  // The amount is the smaller of the two sides. Dividends of 1,000 against 300 in account 461 and
  // 400 in 542 give 700, since no more than the debtors owe can be set off.
  coverCompensareNote: (amount: string) =>
    'Verificați posibilitatea compensării dividendelor de plată (ct. 457) cu sumele de încasat din ct. 461 / 542. ' +
    `Suma maximă ce poate fi compensată: ${amount} RON (minimul dintre dividende și debitori/avansuri).`,

  sec1Title: '1. Cifra de Afaceri',
  sec1Sub: 'Veniturile din activitatea curentă (conturi 701–708)',
  otherRevenues: 'Alte venituri',
  totalRevenues: 'Total venituri',
  discountsGranted: 'Reduceri acordate (709)',
  discountsGrantedFull: '− Reduceri comerciale acordate (ct. 709)',
  turnoverAccounts: 'Cifra de afaceri (ct. 701–708)',
  revenueReconciliation: 'De la cifra de afaceri la totalul veniturilor',
  revenueAccountsDetail: 'Cifra de afaceri pe conturi',
  account: 'Cont',
  description: 'Denumire',
  valueRON: 'Valoare (RON)',
  totalTurnover: 'TOTAL CIFRĂ DE AFACERI',
  otherRevenuesDetail: 'Alte venituri (financiare, extraordinare etc.)',
  // The first sentence holds only for a table cut from a list sorted by size. The amount is the
  // sum of the rows left out: seventeen accounts of 100 to 116 with fifteen shown leave 100 + 101
  // = 201.
  othersLeftOut: (amount: string) => `Tabelul arată sumele cele mai mari. Celelalte însumează ${amount} RON.`,

  sec2Title: '2. Situația Profit / Pierdere',
  sec2Sub: 'Rezultatul financiar al perioadei',
  totalRevenuesClass7: 'Total venituri (cl. 7)',
  totalExpensesClass6: 'Total cheltuieli (cl. 6)',
  expenseStructure: 'Structura cheltuielilor',
  group: 'Grupă',
  expenseCategory: 'Categoria de cheltuieli',
  pctOfTotal: '% din total',
  pctOfRevenue: '% din CA',
  totalExpenses: 'TOTAL CHELTUIELI',
  exp601: 'Materii prime',
  exp602: 'Materiale consumabile',
  exp603: 'Obiecte inventar',
  exp604: 'Materiale nestocate',
  exp605: 'Energie, apă',
  exp606: 'Active biologice',
  exp607: 'Mărfuri',
  exp608: 'Ambalaje',
  exp609: 'Reduceri comerciale primite',
  exp611: 'Întreținere, reparații',
  exp612: 'Redevențe, chirii',
  exp613: 'Prime asigurare',
  exp614: 'Studii, cercetări',
  exp615: 'Pregătirea personalului',
  exp616: 'Drepturi de proprietate intelectuală',
  exp617: 'Management',
  exp618: 'Consultanță',
  exp621: 'Colaboratori',
  exp622: 'Comisioane, onorarii',
  exp623: 'Protocol, reclamă, publicitate',
  exp624: 'Transport',
  exp625: 'Deplasări',
  exp626: 'Poștă, telecomunicații',
  exp627: 'Servicii bancare',
  exp628: 'Alte servicii',
  exp635: 'Cheltuieli cu impozite',
  exp641: 'Salarii',
  exp642: 'Tichete și avantaje în natură',
  exp643: 'Remunerare în instrumente de capital',
  exp644: 'Participarea personalului la profit',
  exp645: 'Cheltuieli asigurări sociale',
  exp646: 'Contribuție asiguratorie pentru muncă',
  exp652: 'Protecția mediului',
  exp654: 'Pierderi din creanțe',
  exp655: 'Reevaluarea imobilizărilor',
  exp658: 'Alte cheltuieli exploatare',
  exp663: 'Pierderi din creanțe legate de participații',
  exp664: 'Investiții financiare cedate',
  exp665: 'Cheltuieli din diferențe curs',
  exp666: 'Cheltuieli privind dobânzile',
  exp667: 'Sconturi acordate',
  exp668: 'Alte cheltuieli financiare',
  exp681: 'Amortizări și provizioane',
  exp686: 'Cheltuieli financiare provizioane',
  exp691: 'Cheltuieli impozit pe profit',
  exp695: 'Impozit specific',
  exp698: 'Impozit pe microîntreprinderi',

  sec3Title: '3. Obligații Fiscale de Plată',
  sec3Sub: 'Taxe, contribuții și TVA — situația la sfârșitul perioadei',
  taxesPaidInPeriod: 'Scăderea datoriilor fiscale în perioadă',
  fiscalObligations: 'Obligații fiscale de plată',
  fiscalDetail: 'Obligații fiscale pe conturi',
  toPayRON: 'De plată (RON)',
  totalFiscalObligations: 'TOTAL OBLIGAȚII FISCALE',
  stateReceivables: 'Creanțe de la stat — TVA de recuperat și alte creanțe',
  totalStateReceivables: 'Total de recuperat de la stat',
  toRecoverRON: 'De recuperat (RON)',
  totalStateReceivablesFooter: 'TOTAL CREANȚE DE LA STAT',

  sec4Title: '4. Împrumuturi de Rambursat',
  noLoansFound: 'Nu au fost identificate conturi de împrumuturi (cls. 161-168, 519) în datele SAF-T.',
  longTermLoans: 'Împrumuturi pe termen lung',
  shortTermCredits: 'Credite pe termen scurt',
  totalLoans: 'Total împrumuturi',
  // The amount is what was repaid less what was taken back: instalments of 3,000 and 2,000 with
  // 1,000 returned make 4,000. The tick is part of the text, not drawn apart.
  repaidInPeriod: (amount: string) => `✓ În această perioadă s-au rambursat ${amount} RON din împrumuturi.`,
  loanDetail: 'Împrumuturi pe conturi',
  openingBalance: 'Sold inițial',
  closingBalance: 'Sold final',
  variation: 'Variație',

  sec5Title: '5. Necesar de Finanțare — Bani de Adus în Firmă',
  sec5Sub: 'Analiză obligații pe termen scurt vs. disponibilități',
  taxesPayableLbl: 'Taxe și contribuții de plată',
  salariesPayableLbl: 'Salarii de plată',
  suppliersPayableLbl: 'Furnizori de plată',
  shortTermCreditsLbl: 'Credite pe termen scurt',
  dividendsPayableLbl: 'Dividende de plată',
  sundryCreditorsLbl: 'Creditori diverși',
  sundryDebtorsLbl: 'Debitori diverși',
  totalObligations: 'TOTAL OBLIGAȚII',
  cashBankAvailable: 'Disponibil în casă și la bancă',
  clientsReceivableLbl: 'Clienți de încasat',
  totalAvailable: 'TOTAL DISPONIBIL',
  obligations: 'Obligații',
  amountRON: 'Sumă (RON)',
  availabilities: 'Disponibilități',
  financingDeficit: 'DEFICIT DE FINANȚARE — BANI DE ADUS ÎN FIRMĂ',
  financingDeficitText:
    'Suma de mai sus reprezintă diferența dintre obligațiile pe termen scurt și disponibilitățile imediate (casă, ' +
    'bancă, clienți de încasat). Este necesar fie aport de capital, fie încasarea creanțelor restante.',
  balancedFinance: 'SITUAȚIE FINANCIARĂ ECHILIBRATĂ',
  noAdditionalContrib: 'Nu este necesar aport suplimentar',
  // The word surplus already gives the direction, so the amount is what remains after the
  // short-term obligations and reads properly only when it is positive.
  surplusText: (amount: string) =>
    `Firma dispune de un surplus de ${amount} RON față de obligațiile pe termen scurt.`,
  associateSettlements: 'Decontări cu asociații',
  interpretation: 'Ce înseamnă',
  owesToAssociates: 'Firma datorează asociaților',
  associatesOwe: 'Asociații datorează firmei',
  zeroBalance: 'Sold zero',
  balance: 'Sold (RON)',

  sec6Title: '6. Salarii de Plată',
  personnelExpenses: 'Cheltuieli cu personalul',
  outstandingSalaries: 'Salarii rămase de plată',
  personnelExpensesDetail: 'Cheltuieli cu personalul în perioadă (cl. 641–646)',
  totalPersonnelExpenses: 'TOTAL CHELTUIELI PERSONAL',
  salaryObligations: 'Obligații salariale la sfârșitul perioadei (ct. 421–428)',
  si: 'SI',
  sf: 'SF',
  outstandingRON: 'De plată (RON)',
  totalSalariesPayable: 'TOTAL SALARII DE PLATĂ',

  sec7Title: '7. Disponibilități Bănești',
  sec7Sub: 'Casă și conturi bancare',
  totalAvailableLbl: 'TOTAL DISPONIBIL',

  sec8Title: '8. EBITDA & Indicatori Financiari',
  sec8Sub: 'Earnings Before Interest, Taxes, Depreciation & Amortization — calculat din SAF-T',
  ebitdaDecomposition: 'De la venituri la EBITDA',
  totalRevenuesClass7Full: 'Total venituri (clasa 7)',
  totalExpensesClass6Full: '− Total cheltuieli (clasa 6)',
  profitLossResult: '= Profit / Pierdere',
  profitLbl: 'Profit',
  lossLbl: 'Pierdere',
  depreciationProvisions: '+ Amortizări și provizioane (ct. 681x)',
  financialProvisions: '+ Provizioane financiare (ct. 686x)',
  interestExpenses: '+ Cheltuieli cu dobânzile (ct. 666x)',
  incomeTax: '+ Impozit pe profit (ct. 691x)',
  microTax: '+ Impozit micro (ct. 698x)',
  ebitdaResult: '= EBITDA',
  positive: 'Pozitiv',
  negative: 'Negativ',
  element: 'Element',
  obs: 'Observații',
  ebitdaFinal: 'EBITDA FINAL',
  totalRevenuesLbl: 'Total venituri',
  totalExpensesLbl: 'Total cheltuieli',
  depreciationLbl: 'Amortizări (681x)',
  interestLbl: 'Dobânzi (666x)',
  incomeTaxLbl: 'Impozit profit (691x)',
  microTaxLbl: 'Impozit micro (698x)',

  sec81Title: "8.1 Scor Altman Z' — calculat din SAF-T",
  sec81Sub: "Model Altman Z' (1993) pentru companii private — date din balanța de verificare SAF-T",
  totalAssets: 'Active luate în calcul',
  equity: 'Capitaluri proprii',
  totalDebts: 'Datorii luate în calcul',
  zoneSafe: 'SIGURĂ',
  zoneGrey: 'GRI',
  zoneDanger: 'PERICOL',
  variable: 'Var.',
  descriptionLbl: 'Raport',
  numerator: 'Numărător',
  denominator: 'Numitor',
  value: 'Valoare',
  coefficient: 'Coef.',
  contribution: 'Contribuție',
  x1Desc: 'Capital de lucru / Total Active',
  x2Desc: 'Rezultat reportat / Total Active',
  x3Desc: 'EBIT / Total Active',
  x4Desc: 'Capitaluri / Datorii',
  x5Desc: 'Cifra de afaceri / Total Active',
  altmanFinalScore: 'SCOR FINAL ALTMAN',
  year: 'An',
  zone: 'Zonă',
  balanceSheetStructure: 'Structura bilanțului',
  fixedAssets: 'Active imobilizate (cls. 2)',
  inventories: 'Stocuri (cls. 3)',
  receivables: 'Creanțe',
  treasury: 'Trezorerie (cls. 5, fără 519)',
  totalAssetsEquals: '= TOTAL ACTIVE',
  equityNoLT: 'Capitaluri proprii',
  shareCapital: '  din care: Capital social (101x)',
  retainedEarnings: '  din care: Rezultat reportat (117x)',
  longTermDebts: 'Datorii termen lung (16x)',
  currentDebts: 'Datorii curente',
  totalLiabilities: '= TOTAL PASIVE',
  balanceSheetElement: 'Element de bilanț',
  altmanLegend: "Legendă: Z'>2,9 Zonă sigură | 1,23<Z'<2,9 Zonă gri | Z'<1,23 Zonă de pericol",
  altmanSourceSaft:
    "Model Altman Z' (1993) pentru companii private. Date extrase din balanța de verificare SAF-T.",
  altmanFromAnaf: "Scor Altman Z' — model pentru companii private (date ANAF bilanț)",
  // The year is text like the amounts, so it is printed just as the caller wrote it, without
  // separators for thousands.
  altmanCalcDetail: (year: string) => `Detalierea calculului Altman Z' — ${year}`,
  altmanVariable: 'Variabilă',
  altmanDesc: 'Raport',
  altmanValue: 'Valoare',
  altmanCoefficient: 'Coeficient',
  altmanContrib: 'Contribuție',
  x4DescFull: 'Capitaluri proprii / Datorii totale',
  altmanFinalZ: 'SCOR FINAL',
  altmanSourceAnaf: "Sursa datelor: bilanțuri ANAF depuse. Model Altman Z' (1993) pentru companii private.",
  // The singular is chosen by comparing with the text "1", so a single month has to come in
  // exactly that form; "1,00" would take the plural. Months "3" and factor "4" read as 3 luni and
  // × 4, since a quarter is a fourth of a year.
  altmanYearly: (months: string, factor: string) =>
    `Datele acoperă ${months === '1' ? 'o singură lună' : `${months} luni`}: EBIT și cifra de afaceri sunt raportate la un an întreg (× ${factor}).`,
  // The sentence says that the two totals differ, not which one is larger, so the amount is best
  // given as a plain distance without a sign.
  altmanOthers: (amount: string) =>
    'Modelul nu cuprinde cheltuielile și veniturile în avans, subvențiile pentru investiții și provizioanele: de aici ' +
    `diferența de ${amount} RON dintre cele două totaluri. Bilanțul întreg este în anexă.`,
  // Several years may be joined into the one text by the caller. The colon follows them directly,
  // and the test of filed statements looks for the year and the colon together in the English
  // wording.
  altmanUnanswered: (years: string) =>
    `Serviciul de bilanțuri ANAF nu a răspuns pentru ${years}: acești ani lipsesc din raport.`,

  sec9Title: '9. Recomandări pentru Administrator',
  sec9Sub: 'Analiză automată bazată pe indicatorii financiari din acest raport',
  recNetLoss: 'Pierdere netă',
  // The word for loss stands in for the minus sign. A result of -1,856.59 therefore belongs here
  // as 1.856,59; with its sign it would read as a negative loss.
  recNetLossText: (amount: string) =>
    `Firma înregistrează o pierdere de ${amount} RON. Analizați structura cheltuielilor și identificați componentele ` +
    'neproductive. Prioritizați reducerea costurilor fixe și renegocierea contractelor cu furnizorii.',
  recNoRevenue: 'Perioadă fără venituri',
  // One amount serves as both loss and expenses, which is true only when revenues are zero: 0 -
  // 500 of expenses is a loss of 500. With any revenue the two would part and the sentence would
  // be false.
  recNoRevenueText: (amount: string) =>
    `În această perioadă firma nu a avut venituri: pierderea de ${amount} RON este suma cheltuielilor ei.`,
  recLowMargin: 'Marjă de profit foarte mică',
  // The percentage brings its own sign, as in "2,1%". The 3-5% threshold is fixed in the words, so
  // a change to the condition that selects this advice has to be made here as well.
  recLowMarginText: (pct: string) =>
    `Marja de profit este de doar ${pct}, sub pragul minim de siguranță (3-5%). Orice fluctuație negativă a ` +
    'veniturilor sau creștere a costurilor poate genera pierderi. Luați măsuri de optimizare a costurilor și ' +
    'diversificarea surselor de venit.',
  recExcellentProfit: 'Profitabilitate excelentă',
  // The sentence states that the margin is over 20%, whatever is passed in. It fits 25% but would
  // contradict itself at 18%, so the bound in the calling code and this one must agree.
  recExcellentProfitText: (pct: string) =>
    `Marja de profit este de ${pct}, peste 20%. Folosiți surplusul pentru a constitui rezerve, a investi în ` +
    'dezvoltare sau a reduce datoriile pe termen lung.',
  recAdequateProfit: 'Profitabilitate adecvată',
  // This is the advice between the low margin and the excellent one. It names no bounds, so it
  // stays true when the limits of its neighbours move.
  recAdequateProfitText: (pct: string) =>
    `Marja de profit de ${pct} se încadrează într-un interval sănătos. Mențineți controlul costurilor și ` +
    'monitorizați evoluția lunară.',
  recNegativeEbitda: 'EBITDA negativ în această perioadă',
  // Unlike the net loss text, this one does not call the amount a loss, so the minus has to come
  // with it: an EBITDA of -500 is told as -500,00 RON.
  recNegativeEbitdaText: (amount: string) =>
    `EBITDA este ${amount} RON: activitatea a costat mai mult decât a adus. Dacă situația se repetă, scad lichiditatea ` +
    'și capacitatea de a rambursa datorii: revedeți prețurile și cheltuielile de exploatare.',
  recLowEbitdaMargin: 'Marja EBITDA scăzută',
  // The margin arrives with its percent sign. An EBITDA of 2,843.41 on revenues of 97,943.41 is
  // 2,9%, which is low enough for the test of the troubled company to expect this advice.
  recLowEbitdaMarginText: (pct: string) =>
    `Marja EBITDA de ${pct} indică o capacitate limitată de generare de cash operațional. Vizați creșterea ` +
    'eficienței operaționale și reducerea cheltuielilor fixe.',
  recLiquidityDeficit: 'Deficit de lichiditate',
  // The third amount is the first less the second: obligations of 99,500 against 52,300 of money
  // and receivables leave 47,200 to find. All three are plain strings, so the compiler does not
  // notice when they are swapped.
  recLiquidityDeficitText: (obligations: string, available: string, needed: string) =>
    `Obligațiile pe termen scurt (${obligations} RON) depășesc disponibilul + creanțe (${available} RON). Necesarul ` +
    `suplimentar este de ${needed} RON. Accelerați încasarea clienților, negociați termene mai lungi cu furnizorii ` +
    'sau accesați o linie de credit.',
  recLowCashReserve: 'Rezerva de cash scăzută',
  // Two conditions are told as facts: there is no deficit, and cash covers less than 30% of the
  // obligations. Cash of 250 against obligations of 1,000 fits, provided receivables make up the
  // other 750. The amount is cash alone, without those receivables.
  recLowCashReserveText: (cashAmount: string) =>
    `Deși nu există deficit, disponibilul în bancă (${cashAmount} RON) acoperă sub 30% din obligațiile curente. ` +
    'Mențineți un buffer de siguranță de minimum 2-3 luni de cheltuieli fixe.',
  recGoodLiquidity: 'Lichiditate bună',
  recGoodLiquidityText:
    'Disponibilul împreună cu creanțele acoperă obligațiile pe termen scurt. Mențineți acest echilibru.',
  recHighDSO: 'Termen de încasare foarte mare',
  // Both the tilde and the word for days are written here, so the argument is a bare number. The
  // text speaks of a delay over 90 days and would be wrong for a shorter one.
  recHighDSOText: (days: string) =>
    `Estimativ, clienții plătesc în ~${days} zile (DSO). Un DSO peste 90 de zile blochează capitalul de lucru. ` +
    'Implementați penalități de întârziere, facturare proactivă sau factoring.',
  recMediumDSO: 'Termen de încasare ridicat',
  // The period's own length counts, not a whole year: clients owing 50,000 after a quarter that
  // sold 100,000 owe about half a quarter, 46 days. The test compares the opening words and the
  // number exactly.
  recMediumDSOText: (days: string) =>
    `DSO estimat: ~${days} zile. Monitorizați debitorii restanți și luați în considerare reducerea termenelor de ` +
    'plată sau oferirea de discount pentru plata rapidă.',
  recHighSupplierDebt: 'Datorii mari către furnizori',
  // Suppliers come first, clients second. A difference alone is not enough for the word
  // "significantly": in the test of the troubled company, 90,000 owed to suppliers against 50,000
  // from clients does not bring up this advice.
  recHighSupplierDebtText: (suppliers: string, clients: string) =>
    `Datoriile către furnizori (${suppliers} RON) sunt semnificativ mai mari decât creanțele clienți (${clients} ` +
    'RON). Riscul de blocaje în lanțul de aprovizionare crește. Prioritizați plata furnizorilor strategici.',
  recVeryHighDebt: 'Grad de îndatorare foarte ridicat',
  // The comparison is with the revenues of a year. For a report on a month or a quarter the caller
  // has to bring the revenues to a full year before choosing this text, or the claim does not
  // hold.
  recVeryHighDebtText: (loans: string) =>
    `Împrumuturile totale (${loans} RON) depășesc veniturile anuale. Evaluați capacitatea de rambursare și luați în ` +
    'calcul refinanțarea sau restructurarea datoriilor.',
  recHighDebt: 'Nivel ridicat de îndatorare',
  // The percentage is loans divided by revenues, with its sign included. A loan of 6,000 beside
  // revenues of 97,943.41 is some 6%, and the troubled company gets neither this advice nor the
  // one above.
  recHighDebtText: (pct: string) =>
    `Împrumuturile reprezintă ${pct} din venituri. Limitați contractarea de noi credite și focalizați-vă pe ` +
    'reducerea datoriilor existente.',
  recWeakInterestCoverage: 'Capacitate slabă de acoperire a dobânzilor',
  // The ratio is EBITDA divided by interest, given without the x that follows it here. An EBITDA
  // of 2,843.41 over interest of 700 is about 4, above the recommended 3, so that company is
  // spared this text.
  recWeakInterestCoverageText: (ratio: string) =>
    `EBITDA acoperă dobânzile de doar ${ratio}x (recomandat: minim 3x). Firma riscă dificultăți în serviciul ` +
    'datoriei. Renegociați rata dobânzii sau accelerați rambursarea.',
  recHighSalaryWeight: 'Pondere salarială foarte mare',
  // The percentage is personnel costs over revenues, so costs of 60 on revenues of 100 read 60%.
  // The 50% threshold is part of the sentence and has to match the condition that picks it.
  recHighSalaryWeightText: (pct: string) =>
    `Cheltuielile salariale (${pct} din venituri) depășesc pragul de 50%. Evaluați productivitatea echipei, ` +
    'automatizarea proceselor și raportul cost/beneficiu per angajat.',
  recUncoveredTaxes: 'Obligații fiscale neacoperite',
  // Taxes are set against money in hand only, not against what clients owe. The troubled company
  // has 8,000 of VAT to pay and 2,000 in the bank, so it is warned although its receivables are
  // larger.
  recUncoveredTaxesText: (taxes: string, cash: string) =>
    `Taxele de plată (${taxes} RON) depășesc disponibilul curent (${cash} RON). Asigurați banii până la ` +
    'termenul de plată, de regulă 25 a lunii următoare: după el curg dobânzi și penalități.',
  recStateReceivablesHigh: 'Creanțe semnificative de la stat',
  // The amount is a claim on the state and so is told as a positive figure. In the test it comes
  // from 12,000 of VAT to recover in account 4424.
  recStateReceivablesHighText: (amount: string) =>
    `Aveți ${amount} RON de recuperat de la bugetul de stat (TVA, alte creanțe). Depuneți cererile de rambursare cât ` +
    'mai repede pentru a elibera lichiditatea.',
  recInsolvencyRisk: "Risc de insolvență (Altman Z' < 1,23)",
  // The details are joined straight to the next sentence, with no space between, so they must
  // bring their own closing mark and space. The three fragments near the end of this object do:
  // negative working capital followed by the operating loss ends in a full stop and a space.
  recInsolvencyRiskText: (score: string, details: string) =>
    `Scorul Altman Z' de ${score} plasează firma în zona de pericol. Factori principali: ${details}Este necesară o ` +
    'strategie urgentă de recapitalizare și reducere a datoriilor.',
  recLowScore: "Scor Altman Z' mic",
  // This is the milder text for the same zone under 1,23. It asserts that neither working capital
  // nor equity is negative, so it may not be used where either of those two fragments would apply.
  recLowScoreText: (score: string) =>
    `Scorul Altman Z' este ${score}, sub pragul de 1,23, dar capitalul de lucru și capitalurile proprii nu sunt ` +
    'negative. Urmăriți scorul pe un an întreg: modelul subestimează firmele cu imobilizări mari și lunile slabe.',
  recGreyZone: 'Zonă gri Altman (1,23 – 2,9)',
  // The limits 1,23 and 2,9 stand in the title above, in the legend and in the insolvency texts as
  // well; moving a limit means changing all of them. The score comes with a decimal comma to
  // match.
  recGreyZoneText: (score: string) =>
    `Scorul Z' de ${score} indică un risc moderat. Monitorizați evoluția trimestrială și lucrați la îmbunătățirea ` +
    'capitalului de lucru și profitabilității operaționale.',
  recAssociateBalances: 'Solduri semnificative asociați',
  // The wording does not tell who owes whom, only that the accounts have a balance. The warning
  // about withdrawn money is therefore conditional and stays correct for either direction.
  recAssociateBalancesText: (amount: string) =>
    `Conturile de asociați au sold de ${amount} RON. Dacă reprezintă sume retrase nejustificate, atenție la ` +
    'implicațiile fiscale (impozit pe dividende, condiții de creditare). Reglementați situația cu consultantul fiscal.',
  recTreasuryDrop: 'Scădere semnificativă a trezoreriei',
  // The minus before the percentage is written here, so the drop comes as a positive share: from
  // 50,000 to 2,000 is 48,000 of 50,000, a fall of 96%.
  recTreasuryDropText: (from: string, to: string, pct: string) =>
    `Disponibilul s-a redus de la ${from} RON la ${to} RON (−${pct}). Identificați cauzele: investiții, rambursări ` +
    'de credite, dividende sau pierderi din exploatare.',
  negativeWorkingCapital: 'capital de lucru negativ, ',
  negativeEquity: 'capitaluri proprii negative, ',
  operatingLoss: 'pierdere din exploatare. ',

  disclaimer:
    'Acest raport a fost generat automat de Corvanta pe baza datelor din fișierul SAF-T (D.406). Cifrele prezentate ' +
    'reflectă situația contabilă așa cum rezultă din evidențele importate. Nu constituie un raport de audit sau ' +
    'consultanță fiscală. Verificați datele cu contabilul firmei înainte de a lua decizii financiare.',
};
