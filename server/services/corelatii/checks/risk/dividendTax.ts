/*
 * Checks whether tax was withheld on dividends and reports at most one finding, under AFR-014.
 * `dividendsIn` reads the journal entry by entry to learn what was paid and taxed, while balances
 * and turnover come from `AccountSums`. The opening balance of 457 then separates dividends of
 * earlier periods from those decided now. That split picks one of three paths: dividends decided
 * in the period, older ones paid in it, or ones still unpaid.
 */
import { inForce, legalLimits, newerLaw } from '../../../../data/legalLimits.ts';
import { slicesInTurns } from '../../../../utils/longLists.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  markup,
  percent,
  placeholders,
  prefixCondition,
  report,
  rulesOf,
  type Notice,
  type Run,
} from '../shared.ts';
import { common, isInUse, type AccountSums, type Period } from '../figures.ts';

const { dividendTax } = legalLimits;
const lawOf = (law: string) => `${law} — Impozit dividende`;

export const dividendTaxRules = rulesOf({
  'AFR-014': {
    finds: 'Posibilă neconcordanță la impozitul pe dividende.',
    needs: 'whole ledger',
    category: 'Alerte fiscale',
    law: lawOf(dividendTax.law),
    tips: [
      'Verificați dacă impozitul a fost reținut la distribuire sau la plată (<code>457 = 446</code>). Dacă lipsește, înregistrați-l, declarați-l și virați-l cu accesoriile lui.',
    ],
  },
});

/**
 * AFR-014: who pays dividends withholds their tax, when they are decided or at the latest when they are paid.
 * Books of one month show one of the two: of dividends from before nobody can say that their tax is missing.
 */
export async function verifyDividendTax(run: Run, sums: AccountSums, period: Period): Promise<void> {
  const { paid, taxed, accounts } = await dividendsIn(run);
  // A debit balance at the start counts as no older dividends.
  const opening = Math.max(round2(sums.sumSold('457', 'sic') - sums.sumSold('457', 'sid')), 0);
  // Payments are set against the opening balance first: 10,000 paid with 4,000 open leaves 6,000
  // decided in this period. Zero or less means that older dividends cover the whole payment.
  const fresh = round2(paid - opening);
  // For older dividends, an account 446 that is in use is enough to stay silent, because the books
  // cannot show whose tax it holds. `unpaid` is reached when nothing was paid.
  const finding =
    fresh > 0
      ? decidedNow(sums, period, { paid: fresh, accounts })
      : paid > 0
        ? // The tax may have been withheld when they were decided, and that of others may stand there too.
          !(await isInUse(run.books, '446')) && decidedBefore(paid)
        : unpaid(sums, period, { opening, taxed });
  report(run, dividendTaxRules['AFR-014'], {
    findings: finding && { subject: sums.subjectOf('457', '456', '463'), ...finding },
  });
}

const exempt =
  'Sunt scutite dividendele plătite unei societăți-mamă care deține minimum 10% din capital de cel puțin un an ' +
  '(art. 43 alin. 4).';

function decidedNow(
  { credited }: AccountSums,
  { year, end }: Period,
  { paid, accounts }: { paid: number; accounts: string[] },
): Notice | false {
  // The whole credit turnover of 446 is taken, which may include other taxes withheld at source;
  // the message says so.
  const withheld = credited('446');
  const rate = inForce(dividendTax, end) ?? 0;
  const law = lawOf(newerLaw(dividendTax, end) ?? dividendTax.law);
  // Within this function the name hides the imported `common`, which `dividendsIn` uses.
  const common = { law: `${law} ${percent(rate)} (${year})`, found: withheld };
  if (withheld <= 0) {
    // Nothing was withheld, so the amount paid is the gross dividend: 10,000 at a rate of 8 makes
    // 800 due.
    const due = round2((paid * rate) / 100);
    return {
      ...common,
      title: 'Dividende distribuite fără impozit reținut la sursă',
      details:
        `Dividende distribuite și plătite în perioada raportată (${accounts.length > 1 ? 'conturile' : 'cont'} ` +
        markup`${accounts.join(', ')}): ${paid} RON, dar nu s-a reținut ` +
        markup`impozit (RC 446 = 0). ${exempt} Pentru celelalte, impozitul așteptat (${percent(rate)}) este ${due} RON: ` +
        'se reține cel târziu la plată și se virează la buget până pe 25 ale lunii următoare plății.',
      expected: due,
    };
  }
  // Owners received the net amount, so the tax is added back to get the gross. Paid 9,200 and
  // withheld 800 make 10,000, and at a rate of 8 exactly 800 is due.
  const due = round2(((paid + withheld) * rate) / 100);
  // A shortfall of up to a fifth is tolerated. Paid 9,200 with 500 withheld gives 776 due and a
  // bar of 620.80, so 500 is reported.
  return (
    withheld < round2(0.8 * due) && {
      ...common,
      status: 'avertisment',
      title: 'Impozit pe dividende posibil insuficient',
      details:
        markup`Dividende plătite din cele distribuite în perioadă: ${round2(paid + withheld)} RON, cu tot cu impozit. ` +
        markup`Impozit așteptat (${percent(rate)}): ${due} RON. Impozit reținut (RC 446): ${withheld} RON ` +
        markup`(deficit: ${round2(due - withheld)} RON). Verificați dacă cota aplicată este corectă. ` +
        `Notă: rulajul 446 poate include și alte impozite reținute la sursă. ${exempt}`,
      expected: due,
    }
  );
}

/**
 * Gives no expected amount: the rate follows the day of distribution, which an opening balance
 * does not tell.
 */
function decidedBefore(paid: number): Notice {
  return {
    status: 'info',
    title: 'Dividende din perioade anterioare, plătite fără impozit în această perioadă',
    details:
      markup`S-au plătit ${paid} RON din dividende distribuite anterior (sold inițial 457), iar contul 446 nu are nici ` +
      'rulaj, nici sold. Dacă impozitul a fost reținut și virat la distribuire, nu mai e nimic de făcut; altfel se ' +
      `reține acum, cu cota de la data distribuirii (${rates()}), și se virează până pe 25 ale lunii următoare. ` +
      exempt,
    found: paid,
  };
}

function unpaid(
  { netCredit, credited, debited }: AccountSums,
  { lastMonth, year }: Period,
  { opening, taxed }: { opening: number; taxed: number },
): Notice | false {
  const left = netCredit('457');
  // At the end of December this branch always returns, so the same balance is not reported a
  // second time below. Tax withheld on any dividend in the period keeps it silent.
  if (lastMonth === 12 && left > 0) {
    return (
      taxed <= 0 && {
        status: 'info',
        title: 'Dividende neplătite la sfârșitul anului (sold 457)',
        details:
          markup`La 31 decembrie contul 457 are sold creditor ${left} RON: dividende distribuite și încă neplătite ` +
          `asociaților. Dacă impozitul lor nu a fost reținut la distribuire, se plătește până pe 25.01.${year + 1}, ` +
          `chiar dacă dividendele rămân neridicate. ${exempt}`,
        found: left,
      }
    );
  }
  // What is left of the opening balance after the debits of the period: 5,000 less 2,000 leaves
  // 3,000. New dividends credited to 457 in the period suppress the notice.
  const earlier = round2(opening - debited('457'));
  return (
    earlier > 0 &&
    credited('457') <= 0 && {
      status: 'info',
      title: 'Dividende din perioade anterioare, neridicate (sold 457)',
      details:
        markup`Contul 457 are sold creditor din perioade anterioare: ${earlier} RON — dividende distribuite anterior ` +
        `și încă neplătite asociaților. Impozitul are cota de la data distribuirii (${rates()}) și se reține cel ` +
        'târziu la plată; dacă a fost reținut și virat, nu mai e nimic de făcut. ' +
        'Verificarea nu se repetă ca eroare pentru acest sold.',
      found: earlier,
    }
  );
}

/** "5% până în 2022, 8% din 2023, ...": the day of the distribution decides. */
function rates(): string {
  const [first, ...later] = dividendTax.since;
  // The first rate has no start worth naming, so it ends in the year before the second begins: a
  // second entry of 2023 gives 2022. With a single entry the text is empty.
  const before = first && later[0] ? [`${first[1]}% până în ${Number(later[0][0]) - 1}`] : [];
  return [...before, ...later.map(([year, rate]) => `${rate}% din ${year}`)].join(', ');
}

/**
 * What is paid to owners, in money or onto their accounts with the company, and the tax taken off it. Interim
 * dividends are decided on 463, against 456 or at once against money.
 */
async function dividendsIn({ db, importId }: Run) {
  // Of the bare column, SQLite would walk an index of all lines.
  const entries = await db.all<{ id: number }>(
    `SELECT DISTINCT tranzactie_id + 0 AS id FROM transaction_lines
     WHERE import_id = ? AND ${prefixCondition('account_id', ['456', '457', '463'])} AND tranzactie_id IS NOT NULL`,
    [importId],
  );
  const total = { settled: 0, paidAtOnce: 0, interim: 0, interimPaid: 0, taxed: 0 };
  // The ids are bound as parameters, so slices keep each query short. An entry's id is in one
  // slice, hence its group is complete.
  for await (const part of slicesInTurns(entries)) {
    // Reads all lines of the entries found, not just those on 456, 457 and 463, because the money
    // and the tax stand on other accounts.
    const sums = await db.all<EntrySums>(
      `SELECT ${columns.join(', ')} FROM transaction_lines WHERE tranzactie_id IN (${placeholders(part)})
       GROUP BY tranzactie_id`,
      part.map(({ id }) => id),
    );
    for (const { settled, interim, owed, returned, money, tax } of sums) {
      total.settled += common(settled, money);
      // Takes the part of 463 that was not credited to 456 or 457 in the same entry: 10,000 with
      // 4,000 owed leaves 6,000 to set against money. Without the test for 0, an entry that merely
      // credits 457 would bring in a negative amount.
      total.paidAtOnce += interim === 0 ? 0 : common(interim - owed, money);
      total.interim += common(interim, owed);
      total.interimPaid += common(returned, money);
      total.taxed += common(settled, tax);
    }
  }
  // What else 456 pays out is capital.
  const returned = Math.max(common(total.interim, total.interimPaid), 0);
  // Names the accounts for the message. Interim dividends moved to owners' accounts put 463 on the
  // list, but `paid` leaves them out, since they count once they are paid from there.
  const moved = { '456': returned, '457': total.settled, '463': total.paidAtOnce + total.interim };
  return {
    paid: round2(total.settled + total.paidAtOnce + returned),
    taxed: round2(total.taxed),
    accounts: Object.entries(moved).flatMap(([account, amount]) => (round2(amount) === 0 ? [] : account)),
  };
}

type EntrySums = Record<'settled' | 'interim' | 'owed' | 'returned' | 'money' | 'tax', number>;

/**
 * Built at load by `sumOf`, which works because function declarations are hoisted. The aliases
 * must match the keys of `EntrySums`, and the type of `name` enforces that. Besides money in class
 * 5, credits on 455 and 461 count as payment.
 */
const columns = [
  sumOf('debit', ['457'], 'settled'),
  sumOf('debit', ['463'], 'interim'),
  sumOf('credit', ['456', '457'], 'owed'),
  sumOf('debit', ['456'], 'returned'),
  sumOf('credit', ['455', '461', '5'], 'money'),
  sumOf('credit', ['446'], 'tax'),
];

/**
 * `ELSE 0` makes the sum 0 and not null when no line matches. The accounts go into the SQL text
 * itself, because the query binds nothing but the entry ids.
 */
function sumOf(side: 'debit' | 'credit', accounts: string[], name: keyof EntrySums): string {
  return `SUM(CASE WHEN ${prefixCondition('account_id', accounts)} THEN ${side}_amount ELSE 0 END) AS ${name}`;
}
