/*
 * Looks for balances that are possible in bookkeeping but odd for a business, such as prepaid
 * expenses that never move, depreciation out of proportion or idle cash. Each check takes the run,
 * reads opening and closing balances and turnovers from the books, rounds them and compares them
 * with fixed limits in RON. It then hands its finding to report, or a false value if nothing is
 * odd; some checks leave before that when the amounts are too small to judge. The checks share no
 * state and can run in any order.
 */
import { daysBetween, isDate, romanianDate, withShownDays } from '../../../../../contract/calendar.ts';
import { extractCui } from '../../../../../contract/companyCodes.ts';
import type { FilePeriod } from '../../../../../contract/declaredMonths.ts';
import { settings } from '../../../../config/settings.ts';
import { round2 } from '../../../../utils/money.ts';
import { monthsOf } from '../../../books/index.ts';
import { getFirmaByCui, sortableDate } from '../../../registries/onrcDb.ts';
import { counted, markup, percent, prefixCondition, report, rulesOf, text, type Run } from '../shared.ts';
import { accountSums } from '../figures.ts';

/**
 * Spread into each rule below. Keys written after the spread win, which is how RMB-001 asks for
 * all sections instead of the ledger alone.
 */
const ofWhole = { needs: 'whole ledger', status: 'avertisment' } as const;

/**
 * The status given here is the default. Findings of CAV-001, RMB-001 and CSH-001 set their own by
 * amount or circumstance, and AMO-001 replaces the law in one of its two cases.
 */
export const balanceAnomalyRules = rulesOf({
  'CAV-001': {
    finds: 'Cheltuieli în avans (471) din care nu s-a descărcat nimic în perioadă.',
    ...ofWhole,
    category: 'Cheltuieli în avans',
    law: 'OMFP 1802/2014 pct.345 — contabilitatea cheltuielilor în avans; principiul independenței exercițiului',
  },
  'RMB-001': {
    finds: 'TVA de recuperat, cu achiziții concentrate la un singur furnizor.',
    ...ofWhole,
    needs: 'all sections',
    category: 'Profil rambursare TVA',
    law: 'Cod Fiscal art.303; OPANAF 3699/2015 — analiza de risc la rambursare',
  },
  'AMO-001': {
    finds: 'Amortizare fără imobilizări sau mult prea mare față de ele.',
    ...ofWhole,
    category: 'Amortizare vs active',
    law: 'HG 2139/2004 — catalogul duratelor normale de funcționare',
  },
  'STK-001': {
    finds: 'Descărcare de gestiune peste stocul de marfă disponibil.',
    ...ofWhole,
    category: 'Stoc marfă',
    title: 'Descărcare de gestiune (607) peste stocul de marfă disponibil',
    law: 'Legea 82/1991; OMFP 1802/2014 — contabilitatea stocurilor',
  },
  'CSH-001': {
    finds: 'Sold mare al casei, aproape fără mișcare în perioadă.',
    ...ofWhole,
    category: 'Sold casă',
    law: 'Legea 82/1991 art.7 — inventarierea; OG 26/2000; practică de control',
  },
});

/** CAV-001: what was paid in advance becomes an expense in time. */
export async function verifyCheltuieliInAvans(run: Run): Promise<void> {
  const { sumSold, subjectOf } = await accountSums(run.books);
  const [opening, closing] = [sumSold('471', 'sid'), sumSold('471', 'sfd')];
  // The sum in red is zero or negative, so subtracting it adds to what was released: a credit of 0
  // and a red debit of -300 make 300. Rounding matters because the result is compared with exactly
  // 0.
  const released = round2((await run.books.turnover.of('471')).credit - (await debitedInRed(run, '471')));
  // An account that had nothing at the start of the period isn't reported, however much it holds
  // at the end. A closing balance of 30,000 gives an info, one of 60,000 a warning.
  report(run, balanceAnomalyRules['CAV-001'], {
    findings: closing > 10_000 &&
      released === 0 &&
      opening > 0 && {
        title: text`Sold 471 de ${closing} RON fără nicio descărcare în perioadă`,
        status: closing > 50_000 ? 'avertisment' : 'info',
        details:
          markup`Cheltuielile înregistrate în avans (471) au sold final ${closing} RON (inițial ${opening} RON), dar nu ` +
          's-a transferat nimic pe cheltuieli în această perioadă (nici pe creditul contului 471, nici în roșu pe ' +
          'debitul lui). ' +
          'Cheltuielile în avans trebuie descărcate eșalonat pe perioadele la care se referă — un sold care doar crește ' +
          'umflă artificial profitul curent. Verificați natura sumelor și graficul de descărcare.',
        found: closing,
        subject: subjectOf('471'),
      },
  });
}

/** Some programs take off an account by debiting it in red: a sum below zero. */
async function debitedInRed({ db, importId }: Run, account: string): Promise<number> {
  const row = await db.get<{ amount: number | null }>(
    `SELECT SUM(debit_amount) AS amount FROM transaction_lines
     WHERE import_id = ? AND ${prefixCondition('account_id', [account])} AND debit_amount < 0`,
    [importId],
  );
  // SUM over no lines is NULL, which means here that nothing was debited in red.
  return row?.amount ?? 0;
}

/** RMB-001: a large refund of VAT that rests on one supplier is looked into before it is paid. */
export async function verifyRambursareTVA(run: Run): Promise<void> {
  const { sumSold } = await accountSums(run.books);
  const refund = sumSold('4424', 'sfd');
  if (refund <= 50_000) return;
  const { suppliers, purchases: invoices } = run.books;
  const [names, codes] = await Promise.all([suppliers.names(), suppliers.codes()]);
  // The total takes in every partner, also those that the supplier list doesn't know, so the share
  // of the largest is measured against all purchases.
  let whole = 0;
  // Starting below every number lets the first known supplier in, even with a negative total. An
  // empty id after the loop means that none was known.
  let largest = { id: '', amount: -Infinity };
  for (const [id, { supplied: amount }] of await invoices.totalsByPartner()) {
    whole += amount;
    if (amount > largest.amount && (names.has(id) || codes.has(id))) largest = { id, amount };
  }
  const purchases = round2(Math.abs(whole));
  const top = round2(Math.abs(largest.amount));
  // The limit on purchases stands before the division and so keeps a total of zero out of it. A
  // supplier with 120,000 of 200,000 has 0.6 and goes on; exactly half is not enough.
  if (largest.id === '' || purchases <= 100_000 || top / purchases <= 0.5) return;

  // The loop admitted only suppliers with a name or a code, so the code can stand in below where
  // the name is missing.
  const code = codes.get(largest.id) ?? '';
  const age = await ageOf(code);
  // Without a known young age the sentence stays empty and the finding is only an info;
  // concentration alone doesn't make it a warning.
  const since = age
    ? markup` Furnizorul dominant este înmatriculat de doar ${counted(age.months, 'lună', 'luni')} (${withShownDays(age.date)}).`
    : '';
  report(run, balanceAnomalyRules['RMB-001'], {
    findings: {
      title: text`TVA de recuperat ${refund} RON cu achiziții concentrate la un singur furnizor`,
      status: age ? 'avertisment' : 'info',
      details:
        markup`Sold 4424 (TVA de recuperat): ${refund} RON. Achizițiile sunt concentrate: ` +
        markup`${names.get(largest.id) ?? code} reprezintă ${percent(Math.round((top / purchases) * 100))} din total ` +
        markup`(${top} din ${purchases} RON).` +
        `${since} Combinația sold mare de rambursat + furnizor dominant${age ? ' nou-înființat' : ''} este profilul ` +
        'verificat intensiv de ANAF la soluționarea decontului cu opțiune de rambursare. ' +
        'Pregătiți documentația tranzacțiilor.',
      found: refund,
      subject: { kind: 'supplier', code: largest.id },
    },
  });
}

/** Of a company in its first year, as the trade register knows it. */
async function ageOf(code: string): Promise<{ months: number; date: string } | null> {
  // Null covers several cases alike: no usable code, no register configured, a failed lookup, or a
  // firm that isn't in its first year. None of them stops the check.
  const cui = extractCui(code);
  if (!settings.onrc.configured || cui === null) return null;
  // The register only sharpens the finding.
  const firm = await getFirmaByCui(cui).catch(() => null);
  // One that moved to another county is as old as its first registration.
  const dates = firm?.history.map((one) => sortableDate(one.data_inmatriculare).slice(0, 10)) ?? [];
  // Dates in year-month-day order sort correctly as text, so the first is the earliest. Unusable
  // ones are filtered out beforehand, as an empty text would sort to the front.
  const [date = ''] = dates.filter(isDate).sort();
  // Months are counted as 30 days each, so day 359 still gives 11 and day 360 gives 12, which is
  // no longer young. A registration in the future comes out negative and is refused too.
  const months = Math.floor(daysBetween(date, romanianDate()) / 30);
  return months >= 0 && months < 12 ? { months, date } : null;
}

/** AMO-001: assets last for years. */
export async function verifyAmortizare(run: Run): Promise<void> {
  const depreciation = round2((await run.books.turnoverWithoutClosing.of('6811')).debit);
  if (depreciation <= 1000) return;
  const { sumSold, subjectOf } = await accountSums(run.books);
  const subject = subjectOf('6811');
  // The sum for prefix 2 includes accounts 28 and 29, so they are subtracted again to leave the
  // assets before depreciation and impairment.
  const gross = (side: 'sid' | 'sfd') => sumSold('2', side) - sumSold('28', side) - sumSold('29', side);
  // What was sold during the period wore out until then.
  const assets = round2(Math.max(gross('sid'), gross('sfd')));
  const months = await lengthOfPeriod(run);
  const period = counted(months, 'lună', 'luni');
  // The most that assets could lose if all of them wore out in two years: 240,000 over one month
  // allows 10,000, and with the tolerance of 1 RON below, a finding starts above 10,001.
  const most = round2((assets / 24) * months);
  // Without assets there is no rate to speak of, so this case has its own text and legal basis. It
  // returns after reporting, so that the rule isn't reported a second time below.
  if (assets === 0) {
    report(run, balanceAnomalyRules['AMO-001'], {
      findings: {
        title: text`Amortizare ${depreciation} RON fără imobilizări în balanță`,
        details:
          markup`S-a înregistrat amortizare (6811) de ${depreciation} RON, dar soldul imobilizărilor (clasa 2, fără ` +
          '28x/29x) este zero. Amortizarea trebuie să corespundă unor active existente.',
        expected: 0,
        found: depreciation,
        subject,
        law: 'Legea 82/1991; OMFP 1802/2014 — amortizarea imobilizărilor',
      },
    });
    return;
  }
  report(run, balanceAnomalyRules['AMO-001'], {
    // Each asset's share is rounded by itself.
    findings: depreciation > most + 1 && {
      title: text`Amortizare ${depreciation} RON pentru ${period}, disproporționată față de active (${assets} RON)`,
      details:
        'Ritmul de amortizare implică o durată de viață sub 2 ani pentru întregul parc de imobilizări ' +
        markup`(${depreciation} RON pe ${period} la active brute de ${assets} RON) — sub duratele normale din ` +
        'HG 2139/2004. Verificați duratele de amortizare folosite.',
      expected: most,
      found: depreciation,
      subject,
    },
  });
}

async function lengthOfPeriod({ db, importId }: Run): Promise<number> {
  const file = await db.get<FilePeriod>(
    'SELECT period_start, period_start_year, period_end, period_end_year FROM imports WHERE id = ?',
    [importId],
  );
  // A missing import and an empty list of months both count as one month. With 0, the permitted
  // depreciation would be 0 and the rate would be objected to for no reason.
  return (file && monthsOf(file).length) || 1;
}

/** STK-001: no more goods leave the store than were there. */
export async function verifyStocMarfa(run: Run): Promise<void> {
  const { sumSold, subjectOf } = await accountSums(run.books);
  const opening = sumSold('371', 'sid');
  const stock = await run.books.turnoverWithoutClosing.of('371');
  const inflows = round2(stock.debit);
  // With neither an opening stock nor inflows there is nothing to compare with, and the rule
  // reports nothing at all.
  if (opening <= 0 && inflows <= 0) return;
  // The smaller of the net expense on 607 and the credit of 371 counts as released: with 60,000 on
  // 607 and 45,000 out of 371, it is 45,000.
  const goods = await run.books.turnoverWithoutClosing.of('607');
  // What goes straight to the customer is an expense at once, and never was in stock.
  const released = round2(Math.min(goods.debit - goods.credit, stock.credit));
  const available = round2(opening + inflows);
  // The margin is 2% and another 100 RON. An opening stock of 10,000 and inflows of 40,000 make
  // 50,000 available, so only a release above 51,100 is found; the finding still gives 50,000 as
  // the expected figure.
  report(run, balanceAnomalyRules['STK-001'], {
    findings: released > round2(available * 1.02 + 100) && {
      details:
        markup`S-a descărcat pe 607 suma de ${released} RON, dar stocul disponibil era doar ${available} RON ` +
        markup`(sold inițial 371: ${opening} + intrări: ${inflows}). ` +
        'S-a vândut marfă care nu exista scriptic — posibilă aprovizionare nefiscalizată sau erori grave de gestiune.',
      expected: available,
      found: released,
      subject: subjectOf('371'),
    },
  });
}

/** CSH-001: much cash that nobody touches may be there on paper alone. */
export async function verifyCasaImobila(run: Run): Promise<void> {
  const { sumSold, subjectOf } = await accountSums(run.books);
  const cash = sumSold('5311', 'sfd');
  const { debit, credit } = await run.books.turnover.of('5311');
  // Both sides are added, so 2,000 received and 2,000 paid out count as a movement of 4,000.
  const movement = round2(debit + credit);
  // For a balance of 60,000 the movement has to be below 6,000 to be found, and it is an info;
  // above 100,000 it becomes a warning.
  report(run, balanceAnomalyRules['CSH-001'], {
    findings: cash > 50_000 &&
      movement < cash * 0.1 && {
        title: text`Casă de ${cash} RON aproape fără mișcare în perioadă`,
        status: cash > 100_000 ? 'avertisment' : 'info',
        details:
          markup`Soldul casei (5311) este ${cash} RON, dar rulajul total al perioadei este doar ${movement} RON (sub 10% ` +
          'din sold). Un sold de casă mare și imobil ridică întrebarea dacă numerarul mai există fizic — la ' +
          'inventarierea de control, lipsa lui se tratează ca avans către asociat/administrator, cu consecințe fiscale ' +
          '(dobândă, dividende).',
        found: cash,
        subject: subjectOf('5311'),
      },
  });
}
