/*
 * Draws what the company owes and what it can pay with: taxes, loans, the need for money, salaries
 * and cash. Each exported function handles one section and can be called without the others.
 * Totals come ready from the shared figures, while the rows of single accounts are worked out from
 * the data by openingDebt and closingDebt. Debts are positive throughout, so the treasury turns
 * the sign round before it prints. Most tables are awaited before the next thing is drawn, since
 * all of it goes to the same PDF in order.
 */
import {
  drawBars,
  drawIndicators,
  drawStatBoxes,
  ensureSpace,
  fmt,
  moveDown,
  paragraph,
  pdfPalette as colours,
  type TableCell,
} from '../../../../base/documents/pdf.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  accountTable,
  balanceTable,
  caption,
  drawAccountBars,
  goodAbove,
  lei,
  openSection,
  signed,
  table,
  type Report,
} from '../report.ts';
import { closingDebt, isAmount, openingDebt } from '../reportFigures.ts';

/* What the company owes, and what it has to pay with. */

export async function drawTaxes(report: Report): Promise<void> {
  const { pdf, t, figures } = report;
  const { taxeDePlata, totalTaxeDePlata, creanteStat, totalCreanteStat } = figures;
  // Opened even when nothing is owed: the boxes then say so with a green zero, and the table and
  // the bars are left out.
  openSection(report, t('sec3Title'), t('sec3Sub'), taxeDePlata.length);
  drawStatBoxes(pdf, [
    { label: t('taxesPaidInPeriod'), value: lei(figures.totalTaxePlatite), colour: colours.success },
    { label: t('fiscalObligations'), value: lei(totalTaxeDePlata), colour: badAbove(totalTaxeDePlata) },
  ]);
  if (taxeDePlata.length > 0) {
    caption(report, t('fiscalDetail'), taxeDePlata.length);
    await accountTable(report, 'toPayRON', taxeDePlata, [t('totalFiscalObligations'), totalTaxeDePlata]);
    // Takes the first eight accounts as they come, not the eight largest; the table above has them
    // all. An account with an empty description is labelled by its number.
    const bars = taxeDePlata.slice(0, 8).map(({ account_id, account_description, sold }) => ({
      label: account_description || account_id,
      value: sold,
      text: fmt(sold),
    }));
    drawBars(pdf, bars, colours.warning, 190, t('fiscalDetail'));
  }
  if (creanteStat.length > 0) {
    // With the box between.
    caption(report, t('stateReceivables'), creanteStat.length + 3);
    drawStatBoxes(pdf, [
      { label: t('totalStateReceivables'), value: lei(totalCreanteStat), colour: colours.success },
    ]);
    await accountTable(report, 'toRecoverRON', creanteStat, [
      t('totalStateReceivablesFooter'),
      totalCreanteStat,
    ]);
  }
}

export async function drawLoans(report: Report): Promise<void> {
  const { pdf, t, data, figures } = report;
  // Long-term accounts come first, and the tables keep that order.
  const loans = [...data.imprumuturiLT, ...data.imprumuturiST];
  openSection(report, t('sec4Title'), null, loans.length);
  // No loan account at all. Accounts that exist but are settled go on to the boxes below and lose
  // just the detail table.
  if (loans.length === 0) {
    paragraph(pdf, t('noLoansFound'), { colour: colours.gray600, after: 4 });
    return;
  }
  drawStatBoxes(pdf, [
    { label: t('longTermLoans'), value: lei(figures.totalImprumuturiLT), colour: colours.teal },
    { label: t('shortTermCredits'), value: lei(figures.totalImprumuturiST), colour: colours.warning },
    { label: t('totalLoans'), value: lei(figures.totalImprumuturi), colour: colours.danger },
  ]);
  if (figures.rambursatInPerioda > 0) {
    const text = t('repaidInPeriod')(fmt(figures.rambursatInPerioda));
    paragraph(pdf, text, { face: 'Italic', size: 8, colour: colours.success, after: 2 });
  }
  // The closing balance decides: a loan that stood at 5000 and ended at 0 gets no row. A balance
  // below zero does get one, though the totals in the boxes count it as 0.
  const open = loans.map(withDebts).filter(({ closing }) => isAmount(closing));
  if (open.length > 0) {
    caption(report, t('loanDetail'), open.length);
    await balanceTable(report, open);
  }
}

export async function drawFinancingNeed(report: Report): Promise<void> {
  const { pdf, t, data, figures } = report;
  const { obligatiiPeTL, disponibil, baniDeAdus, totalAsociati } = figures;
  openSection(report, t('sec5Title'), t('sec5Sub'), 5);
  // The same six amounts that make up obligatiiPeTL. A debt added to that sum needs its line here,
  // or the rows no longer come to the total under them.
  const owed: [label: string, amount: number][] = [
    [t('taxesPayableLbl'), figures.totalTaxeDePlata],
    [t('salariesPayableLbl'), figures.totalSalariiDePlata],
    [t('suppliersPayableLbl'), figures.totalFurnizori],
    [t('shortTermCreditsLbl'), figures.totalImprumuturiST],
    [t('dividendsPayableLbl'), figures.totalDividende],
    [t('sundryCreditorsLbl'), figures.totalCreditoriDiversi],
  ];
  // These three make up disponibil, and the same holds for them.
  const available: [label: string, amount: number][] = [
    [t('cashBankAvailable'), figures.totalCashSF],
    [t('clientsReceivableLbl'), figures.totalClienti],
    [t('sundryDebtorsLbl'), figures.totalDebitoriDiversi],
  ];
  // Debts of zero are left out. On the other side just an exact zero is, because overdrawn cash is
  // negative and has to be seen for the total to add up. Each list ends with its total, which
  // sideBySide relies on.
  await table(
    report,
    [
      [t('obligations'), 0.3],
      [t('amountRON'), 0.2, 'right'],
      [t('availabilities'), 0.3],
      [t('amountRON'), 0.2, 'right'],
    ],
    sideBySide(
      [...owed.filter(([, amount]) => amount > 0), [t('totalObligations'), obligatiiPeTL]],
      [...available.filter(([, amount]) => amount !== 0), [t('totalAvailable'), disponibil]],
    ),
  );

  const note = { face: 'Italic', size: 8, colour: colours.gray600, after: 2 } as const;
  // Asked for ahead of both branches, so that the verdict and the note beneath it find room
  // together.
  ensureSpace(pdf, 80);
  // baniDeAdus is never negative, so the other branch means that the means cover the debts. With
  // 1500 available against 1000 owed, it reports a surplus of 500; an exact match reports 0.
  if (baniDeAdus > 0) {
    drawIndicators(pdf, [{ label: t('financingDeficit'), value: lei(baniDeAdus), colour: colours.danger }]);
    paragraph(pdf, t('financingDeficitText'), note);
  } else {
    const text = t('noAdditionalContrib');
    drawIndicators(pdf, [{ label: t('balancedFinance'), value: text, colour: colours.success }]);
    paragraph(pdf, t('surplusText')(fmt(disponibil - obligatiiPeTL)), note);
  }

  // The net of all associates' accounts decides whether the table appears; once it does, every
  // account is listed, also those at zero.
  if (!isAmount(totalAsociati)) return;
  caption(report, t('associateSettlements'), data.contAsociati.length);
  await table(
    report,
    [
      [t('account'), 0.1],
      [t('description'), 0.35],
      [t('balance'), 0.22, 'right'],
      [t('interpretation'), 0.33],
    ],
    data.contAsociati.map((account) => {
      // closingDebt rounds, which is what makes the comparison with zero below dependable:
      // remnants of floating-point subtraction do not pass for a debt.
      const balance = closingDebt(account);
      const meaning = balance > 0 ? 'owesToAssociates' : balance < 0 ? 'associatesOwe' : 'zeroBalance';
      return [account.account_id, account.account_description, fmt(balance), t(meaning)];
    }),
  );
}

export async function drawSalaries(report: Report): Promise<void> {
  const { pdf, t, data, figures } = report;
  const { totalSalariiDePlata, totalCheltuieliSalarii } = figures;
  openSection(report, t('sec6Title'), null, data.cheltuieliSalarii.length);
  drawStatBoxes(pdf, [
    { label: t('personnelExpenses'), value: lei(totalCheltuieliSalarii), colour: colours.primary },
    {
      label: t('outstandingSalaries'),
      value: lei(totalSalariiDePlata),
      colour: badAbove(totalSalariiDePlata),
    },
  ]);
  if (data.cheltuieliSalarii.length > 0) {
    caption(report, t('personnelExpensesDetail'), data.cheltuieliSalarii.length);
    await accountTable(report, 'valueRON', data.cheltuieliSalarii, [
      t('totalPersonnelExpenses'),
      totalCheltuieliSalarii,
    ]);
  }
  // Either end of the period is enough here, so salaries that were owed at the start and paid
  // since still show, unlike settled loans. The last column holds each account at zero as
  // totalSalariiDePlata does, so it adds up to the footer: a closing balance of -50 counts as 0.
  const owed = data.contSalarii.filter((one) => isAmount(openingDebt(one)) || isAmount(closingDebt(one)));
  if (owed.length === 0) return;
  caption(report, t('salaryObligations'), owed.length);
  await table(
    report,
    [
      [t('account'), 0.09],
      [t('description'), 0.37],
      [t('si'), 0.18, 'right'],
      [t('sf'), 0.18, 'right'],
      [t('outstandingRON'), 0.18, 'right'],
    ],
    owed.map((account) => [
      account.account_id,
      account.account_description,
      fmt(openingDebt(account)),
      fmt(closingDebt(account)),
      fmt(Math.max(0, closingDebt(account))),
    ]),
    ['', t('totalSalariesPayable'), '', '', fmt(totalSalariiDePlata)],
  );
}

export async function drawTreasury(report: Report): Promise<void> {
  const { pdf, t, data, figures } = report;
  // Leaves before the section is opened, so a company without treasury accounts gets no empty
  // heading.
  if (data.contTrezorerie.length === 0) return;
  const { totalCashSI, totalCashSF } = figures;
  const change = round2(totalCashSF - totalCashSI);
  // Cash sits on the debit side, where the debt helpers give a negative number. A closing debit of
  // 900 and credit of 100 give a debt of -800, hence a balance of 800, in line with totalCashSI
  // and totalCashSF.
  const accounts = data.contTrezorerie.map((account) => ({
    ...account,
    opening: -openingDebt(account),
    closing: -closingDebt(account),
  }));
  openSection(report, t('sec7Title'), t('sec7Sub'), accounts.length);
  await balanceTable(report, accounts, {
    label: t('totalAvailableLbl'),
    opening: totalCashSI,
    closing: totalCashSF,
  });
  drawStatBoxes(pdf, [
    { label: t('openingBalance'), value: lei(totalCashSI), colour: colours.primary },
    { label: t('closingBalance'), value: lei(totalCashSF), colour: colours.primary },
    { label: t('variation'), value: `${signed(change)} RON`, colour: goodAbove(change) },
  ]);
  // Bars compare accounts with each other, so a single one gets none. Their length comes from
  // `sold`, which is set to the closing balance for this purpose.
  if (accounts.length > 1) {
    moveDown(pdf, 3);
    drawAccountBars(
      report,
      t('sec7Sub'),
      accounts.map((account) => ({ ...account, sold: account.closing })),
    );
  }
}

/**
 * Mirrors goodAbove for amounts that are better low: zero is already good.
 */
const badAbove = (amount: number) => (amount > 0 ? colours.danger : colours.success);

/**
 * Adds the two balances under the names that balanceTable reads. The type is borrowed from
 * openingDebt, so both accept the same accounts.
 */
const withDebts = (account: Parameters<typeof openingDebt>[0]) => ({
  ...account,
  opening: openingDebt(account),
  closing: closingDebt(account),
});

/** Two lists beside each other, their totals in one line. */
function sideBySide(left: [string, number][], right: [string, number][]): TableCell[][] {
  // The longer list sets the height, and the shorter is filled with blanks above its total, not
  // below it.
  const rows = Math.max(left.length, right.length);
  const cellsOf = (side: [string, number][], row: number): TableCell[] => {
    // The last row takes the last entry of either list. With two debts and a total beside one
    // asset and a total there are three rows: both lists give their first line in row 0, the right
    // is blank in row 1, and row 2 has the two totals.
    const place = row === rows - 1 ? side.length - 1 : row;
    // Without this check the shorter list would show its total twice, once in its natural place
    // and again in the last row.
    const line = row < rows - 1 && row >= side.length - 1 ? undefined : side[place];
    return line ? [line[0], fmt(line[1])] : ['', ''];
  };
  return Array.from({ length: rows }, (_none, row) => [...cellsOf(left, row), ...cellsOf(right, row)]);
}
