/*
 * Holds cash against the legal ceilings in two ways: what each cash account has left at the end of
 * a day, and what one partner is paid or pays in a day. Both start from the cash book of the run,
 * the first from its days, the second from its partners, and both judge an undated entry by the
 * limits at the end of the period. The daily check carries a running balance from the opening one
 * and looks ahead for deposits at the bank. The partner check first picks the sums above the
 * limit, has those of customers looked at more closely, tests them again and then words each
 * finding by how sure the cash is.
 */
import { addDays, isDate, nextWorkingDay } from '../../../../../contract/calendar.ts';
import { inForce, legalLimits, newerLaw } from '../../../../data/legalLimits.ts';
import { flatMapInTurns, inTurns } from '../../../../utils/longLists.ts';
import { round2 } from '../../../../utils/money.ts';
import { decodeXmlReferences } from '../../../../../contract/xmlReferences.ts';
import {
  counted,
  figure,
  markup,
  optional,
  report,
  reportEach,
  reportFinding,
  rulesOf,
  text,
  type Account,
  type CashBook,
  type CashReceipts,
  type Run,
} from '../shared.ts';
import { periodOf } from '../figures.ts';

const { cashDesk, cashPerPartner } = legalLimits;

/**
 * An all-clear can speak for two rules. That of CSZ-001 covers both negative and excessive
 * balances, while that of CSZ-002 tells of an excess that was deposited in time. That of PCL-001
 * covers payments and receipts, so PCL-002 has none.
 */
export const cashRules = rulesOf({
  'CSZ-001': {
    finds: 'Zile în care casa are sold negativ.',
    needs: 'whole ledger',
    category: 'Sold casă zilnic',
    law: 'Decretul 209/1976 - Regulamentul operațiunilor de casă',
    allClear: { law: 'Decretul 209/1976' },
    tips: [
      'Căutați o încasare neînregistrată sau trecută cu o dată mai târzie, ori o plată trecută prea devreme: din casă nu se poate plăti ce nu există în ea.',
    ],
  },
  'CSZ-002': {
    finds: 'Zile în care soldul casei trece de plafonul legal și nu este depus la bancă.',
    needs: 'whole ledger',
    category: 'Sold casă zilnic',
    status: 'avertisment',
    law: cashDesk.law,
    allClear: { law: cashDesk.law },
  },
  'PCL-001': {
    finds: 'Plăți în numerar peste plafonul legal (Legea 70/2015).',
    category: 'Plăți cash peste limită',
    law: `${cashPerPartner.law} art.1 - Plafonul plăților în numerar`,
    allClear: { title: 'Nicio operațiune cash cu firme peste plafonul zilnic', law: cashPerPartner.law },
    tips: [
      'Verificați pe documente dacă suma a fost plătită chiar în numerar. Dacă da, faceți prin bancă plățile următoare care trec de plafon.',
    ],
  },
  'PCL-002': {
    finds: 'Încasări în numerar peste plafonul legal (Legea 70/2015).',
    category: 'Plăți cash peste limită',
    law: `${cashPerPartner.law} art.1 - Plafonul încasărilor în numerar`,
    tips: [
      'Verificați pe documente dacă suma a intrat chiar în numerar, nu prin card sau bancă. Dacă da, cereți prin bancă încasările următoare care trec de plafon. Dacă nu, treceți-o din casă în contul în care au ajuns banii.',
    ],
  },
});

/** CSZ-001 and CSZ-002: at the end of a day the cash desk holds something, but not more than the law allows. */
export async function verifyAnalizaSolduriCasaZilnice(run: Run): Promise<void> {
  const accounts = (await run.books.chartOfAccounts()).filter(({ account_id }) =>
    account_id.startsWith('5311'),
  );
  // Without a cash account on 5311 the check ends before the cash book is asked for, and nothing
  // is reported.
  if (accounts.length === 0) return;
  const { days } = await run.books.cash();
  const { end } = await periodOf(run);
  // Strings the days of all accounts into one sequence, so that the pauses between days work
  // across accounts as well. An account without movements gets an empty map.
  function* allDays() {
    for (const account of accounts) {
      yield* verifyDays(run, account, days.get(account.account_id) ?? new Map(), end);
    }
  }
  // The callback has nothing to do: balances are worked out and reported inside verifyDays, as the
  // next day is drawn from it. Without something to draw the days, none of that code would run.
  await inTurns(allDays(), () => undefined);
}

/**
 * The movements of one account by day, as the cash book keeps them, without the undefined that a
 * lookup may give.
 */
type Days = NonNullable<ReturnType<CashBook['days']['get']>>;

/** Stops at each day, for others to have their turn. */
function* verifyDays(run: Run, account: Account, days: Days, end: string): Generator<string> {
  const { account_id, description, sid, sic } = account;
  // A credit balance at the start counts as negative, so a cash desk that opens in the red is
  // carried on in the red.
  let balance = round2(sid - sic);
  let isSound = true;
  // The balance runs on from day to day, so the order matters. Days are compared as text, which
  // for dates written year first is their order in time. Two keys of a map are never equal, so the
  // comparison needs no case for that.
  for (const [day, { debit, credit }] of [...days].sort(([one], [other]) => (one < other ? -1 : 1))) {
    yield day;
    // Has to come before any skipping, since the next day builds on it. From 1 000, with 500 in
    // and 1 800 out, the day closes at -300. Rounding at each step keeps binary fractions from
    // piling up, which could turn an empty cash desk into a slightly negative one.
    balance = round2(balance + debit - credit);
    // An entry without a date is judged by the law of its file.
    const judgedOn = isDate(day) ? day : end;
    // With no ceiling in force the limit is infinite: nothing is too much, but a negative balance
    // is still found.
    const most = inForce(cashDesk, judgedOn) ?? Infinity;
    // Zero and the ceiling itself are both allowed.
    if (balance >= 0 && balance <= most) continue;
    // Set for an excess that was deposited in time, too. The all-clear below says that no day was
    // above the ceiling, which would be untrue then.
    isSound = false;
    const closing = { account, day, balance };
    if (balance < 0) reportNegative(run, closing);
    else reportExcess(run, closing, { most, law: newerLaw(cashDesk, judgedOn), days, end });
  }
  // Each account gets its own all-clear, but only if it had movements: with no day looked at,
  // there is nothing to vouch for.
  report(run, cashRules['CSZ-001'], {
    allClear: isSound &&
      days.size > 0 && {
        title: text`Solduri zilnice OK: ${account_id} (${description})`,
        details: `Verificat ${counted(days.size, 'zi', 'zile')} cu mișcări. Niciun sold negativ sau peste plafon.`,
      },
  });
}

/** What a cash desk holds at the end of a day. */
interface Closing {
  account: Account;
  day: string;
  balance: number;
}

function closingInWords({ account: { account_id, description }, day, balance }: Closing): string {
  return markup`Cont ${account_id} (${description}): sold la finalul zilei ${day} = ${balance} RON`;
}

const subjectOf = ({ account }: Closing) => ({ kind: 'account', code: account.account_id }) as const;

function reportNegative(run: Run, closing: Closing): void {
  const { account, day, balance } = closing;
  reportFinding(run, cashRules['CSZ-001'], {
    title: text`Sold negativ casă ${account.account_id} la ${day}`,
    details: `${closingInWords(closing)}. Soldul casei nu poate fi negativ.`,
    expected: 0,
    found: balance,
    subject: subjectOf(closing),
  });
}

/** Whatever is above the ceiling goes to the bank within two working days. */
function reportExcess(
  run: Run,
  closing: Closing,
  { most, law, days, end }: { most: number; law?: string; days: Days; end: string },
): void {
  const { account, day, balance } = closing;
  const excess = round2(balance - most);
  // An undated entry has no days to follow it. Its window is empty, its deposits come to 0, and
  // its excess is therefore reported.
  const window = isDate(day) ? getNextWorkingDays(day, 2) : [];
  // Deposits within the window are added up. With a ceiling of 50 000 and a balance of 62 000,
  // deposits of 5 000 and 7 000 on the two days cover the excess of 12 000.
  const deposited = round2(window.reduce((sum, date) => sum + (days.get(date)?.deposited ?? 0), 0));
  const notice = {
    title: text`Sold casă ${account.account_id} peste plafon la ${day}`,
    law,
    expected: most,
    found: balance,
  };
  // A covered excess is no finding, but it is still shown, with the same title and figures, so
  // that the reader sees why the day passed.
  if (deposited >= excess) {
    const details =
      closingInWords(closing) +
      markup` (excedent: ${excess} RON). Excedentul a fost acoperit prin depuneri la bancă ` +
      markup`de ${deposited} RON în următoarele 2 zile lucrătoare (${inWords(window)}).`;
    report(run, cashRules['CSZ-002'], { allClear: { ...notice, details } });
    return;
  }
  // What is deposited in the next month stands in its file.
  const goesOn = (window.at(-1) ?? '') > end;
  // Where the window runs past the end of the file, the finding is only a notice, as a later
  // deposit can't be seen from here. An undated entry has no last day and so keeps the status of
  // its rule.
  reportFinding(run, cashRules['CSZ-002'], {
    ...notice,
    status: goesOn ? 'info' : undefined,
    subject: subjectOf(closing),
    details:
      closingInWords(closing) +
      markup`. Excedent față de plafon: ${excess} RON. ` +
      (deposited > 0
        ? markup`Depuneri la bancă în următoarele 2 zile lucrătoare: doar ${deposited} RON (insuficient).`
        : 'Nu s-au identificat depuneri la bancă (5311→5121) în următoarele 2 zile lucrătoare' +
          `${optional(' (', inWords(window), ')')}.`) +
      ` Plafonul legal este ${figure(most)} RON.` +
      (goesOn ? ' Termenul trece de sfârșitul fișierului: verificați depunerile din luna următoare.' : ''),
  });
}

const inWords = (dates: string[]) => dates.map((date) => text`${date}`).join(', ');

/** Those after a date. */
function getNextWorkingDays(date: string, count: number): string[] {
  const days: string[] = [];
  // The day is moved on in the body and pushed afterwards, so the starting date itself is never in
  // the list. From a Friday, Saturday is tried first and becomes Monday, then Tuesday follows, if
  // neither is a holiday.
  for (let day = date; days.length < count; days.push(day)) day = nextWorkingDay(addDays(day, 1));
  return days;
}

/** PCL-001 and PCL-002: companies settle large sums through the bank, however many receipts they write. */
export async function verifyPlatiCashPesteLimit(run: Run): Promise<void> {
  const { books } = run;
  const { partners } = await books.cash();
  const { end } = await periodOf(run);
  const names = { supplier: await books.suppliers.names(), customer: await books.customers.names() };
  // The tolerance absorbs the binary fractions of added sums, so that a total meant to be exactly
  // at the limit is not above it. The amounts stay unrounded until they are shown.
  const isExcessive = ({ amount, most }: { amount: number; most: number }) => amount > most + 0.001;
  const suspects = await flatMapInTurns(partners, (one) => {
    // Only suppliers are looked up: the higher limit for cash and carry markets is for paying
    // them, so a customer with such a name gets the usual one.
    const name = one.kind === 'supplier' ? names.supplier.get(one.partner) : undefined;
    // Names may still hold XML references. Decoded, "C&amp;C" becomes "C&C", which the pattern
    // knows.
    const isMarket = cashAndCarry.test(decodeXmlReferences(name ?? ''));
    const limit = isMarket ? legalLimits.cashAndCarry : cashPerPartner;
    const day = isDate(one.day) ? one.day : end;
    const most = inForce(limit, day);
    if (most === undefined || !isExcessive({ ...one, most })) return [];
    // Who is paid at once has no balance, and many programs leave him out of their lists.
    const mostAtMarkets = inForce(legalLimits.cashAndCarry, day) ?? most;
    // A supplier without a name gets the benefit of the doubt, if the sum would be allowed at a
    // market. Were the limits 5 000 and 10 000, a payment of 8 000 would become a notice, while
    // one of 12 000 is too much either way.
    const mayBeMarket = one.kind === 'supplier' && !name && one.amount <= mostAtMarkets + 0.001;
    // The rules cite the law of the usual limit, so a market's finding has to bring its own.
    const law = newerLaw(limit, day) ?? (isMarket ? limit.law : undefined);
    // The last day on which the money could leave the cash desk in time. It is kept only if it
    // lies within the file; beyond that, the books can't show whether the money left.
    const leavesBy = isDate(one.day) ? getNextWorkingDays(one.day, 2).at(-1) : undefined;
    return [
      {
        ...one,
        most,
        law,
        mostAtMarkets: mayBeMarket ? mostAtMarkets : undefined,
        leavesBy: leavesBy && leavesBy <= end ? leavesBy : undefined,
      },
    ];
  });
  // Receipts from customers take a closer look at how they were paid, which suppliers skip. The
  // limit is then tested again on what comes back, and the largest sums go first.
  const excessive = [
    ...suspects.filter(({ kind }) => kind === 'supplier'),
    ...(await books.paidAtTill(suspects.filter(({ kind }) => kind === 'customer'))),
  ]
    .filter(isExcessive)
    .sort((one, other) => other.amount - one.amount);

  for (const { kind, rule, act, many, preposition, also } of directions) {
    const found = excessive.filter((one) => one.kind === kind);
    await reportEach(
      run,
      rule,
      found,
      (one) => {
        const { day, partner, accounts, amount, byStaff, most, mostAtMarkets } = one;
        const sum = round2(amount);
        // Takes off what may not have been cash at all. With a limit of 5 000, a sum of 7 000 of
        // which 2 500 is unsure leaves 4 500, so the title speaks of a possible payment.
        const inCash = amount - one.unsure - one.mayBeCard - one.stayed;
        const isPaidByDesk = isExcessive({ amount: inCash, most });
        // Advances to staff may have been spent by card. If 5 500 is left as cash and 1 000 of it
        // came from advances, the title stays firm but the status falls to a warning.
        const isSure = isExcessive({ amount: inCash - byStaff, most });
        const what = isPaidByDesk ? act : `Posibilă ${act.toLowerCase()}`;
        // The whole sum is shown, and each doubtful part adds its own sentence if it is not zero
        // once rounded. A possible market outweighs the rest: it makes the finding a notice,
        // however sure the cash is.
        return {
          title: text`${what} cash ${sum} RON la ${day}`,
          details:
            markup`${what} numerar de ${sum} RON ${preposition} ${names[kind].get(partner) ?? partner} (${[...accounts].join(', ')}) ` +
            markup`la data ${day}. Limita legală pentru ${many} cash este ${figure(most)} RON/zi/partener PJ.${also}` +
            doubts.map(([about, doubt]) => (round2(one[about]) > 0 ? doubt(one[about], one) : '')).join('') +
            (mostAtMarkets === undefined
              ? ''
              : ` Fișierul nu dă numele furnizorului: dacă este un magazin cash and carry, limita este ${figure(mostAtMarkets)} RON.`),
          status: mostAtMarkets !== undefined ? 'info' : isSure ? undefined : 'avertisment',
          law: one.law,
          expected: most,
          found: sum,
          subject: { kind, code: partner },
        };
      },
      false,
    );
  }
  // One all-clear for both directions, given after both were gone through, and only if neither
  // held an excess. It quotes the limit at the end of the period, so without one in force it is
  // left out.
  const most = inForce(cashPerPartner, end);
  report(run, cashRules['PCL-001'], {
    allClear: excessive.length === 0 &&
      most !== undefined && {
        details:
          `Nicio firmă nu a primit ca furnizor și nu a plătit ca client mai mult de ${figure(most)} RON în numerar într-o zi ` +
          `(${figure(inForce(legalLimits.cashAndCarry, end) ?? most)} RON la magazinele cash and carry). ` +
          'S-au adunat plățile și încasările prin casa în lei (5311) și în valută (5314) și plățile din avansuri de ' +
          'trezorerie (542), pentru facturi și avansuri (conturile 40 și 41), fără încasările pe care fișierul le arată ' +
          'plătite altfel decât în numerar, dacă banii au plecat din casă spre bancă în două zile lucrătoare sau fișierul ' +
          'se încheie mai devreme. ' +
          'Nu se verifică aici numerarul de la persoane fizice sau către ele (plafon ' +
          `${figure(inForce(legalLimits.cashPerPerson, end) ?? most)} RON pe zi) și nici facturile mai mari, plătite ` +
          'în tranșe în zile diferite, ceea ce legea interzice.',
      },
  });
}

/** What the books don't tell of a sum. */
const doubts = [
  [
    'byStaff',
    (sum) =>
      markup` Din sumă, ${sum} RON au fost plătiți din avansuri de trezorerie (542): ce s-a plătit cu cardul nu intră în limită.`,
  ],
  [
    'unsure',
    (sum) =>
      markup` Din sumă, ${sum} RON pot fi la fel de bine o plată prin bancă sau o compensare: articolul contabil cuprinde ` +
      'mai multe operațiuni și nu arată care dintre ele a fost în numerar.',
  ],
  [
    'mayBeCard',
    (sum) =>
      markup` Suma de ${sum} RON poate fi card: în aceeași zi, cel puțin atât a trecut din casă în 5125, iar fișierul nu ` +
      'arată cum s-a plătit.',
  ],
  [
    'stayed',
    (sum, { methods, leavesBy }) =>
      markup` Fișierul arată că ${sum} RON s-au plătit altfel decât în numerar (metoda de plată ${methods.join(', ')}), dar nu ` +
      markup`se vede ca banii să fi plecat din casă spre 5125 sau bancă până la ${leavesBy}.`,
  ],
] as const satisfies [keyof CashReceipts, (sum: number, receipts: CashReceipts) => string][];

/** Markets whose very name says how they sell. A name may be full of blanks: no two `\s*` follow each other. */
const cashAndCarry = /\bcash\s*(?:(?:&|\+|and|n|și|si)\s*)?(?:-\s*)?carry\b|\bC\s*&\s*C\b/i;

/**
 * One round of reports for each entry, suppliers first. The kind does double duty: it selects the
 * sums and picks the list of names, so it must match both. The other words fill the gaps in a
 * sentence that the two directions share.
 */
const directions = [
  {
    kind: 'supplier',
    rule: cashRules['PCL-001'],
    act: 'Plată',
    many: 'plăți',
    preposition: 'către',
    also: ' Se aplică și pentru plăți fracționate.',
  },
  {
    kind: 'customer',
    rule: cashRules['PCL-002'],
    act: 'Încasare',
    many: 'încasări',
    preposition: 'de la',
    also: '',
  },
] as const;
