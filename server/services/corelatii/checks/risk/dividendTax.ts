import { inForce, legalLimits } from '../../../../data/legalLimits.ts';
import { round2 } from '../../../../utils/money.ts';
import { riskRules } from '../../rules/risk.ts';
import { escaped, prefixCondition, report, type Run } from '../shared.ts';
import type { AccountSums, Period } from '../figures.ts';

const law = `${legalLimits.dividendTax.law} — Impozit dividende`;

/** AFR-014: who pays dividends withholds their tax. Only what the period itself distributes counts. */
export async function verifyDividendTax(run: Run, sums: AccountSums, period: Period): Promise<void> {
  const dividends = await distributed(run);
  if (dividends > 0) verifyWithheld(run, sums, period, dividends);
  else verifyUnpaid(run, sums);
}

/**
 * Interim dividends wait on 463 until those of the whole year are decided, which then settle them. An entry
 * that debits 463 and credits 457 distributes once.
 */
async function distributed({ db, importId }: Run): Promise<number> {
  const [payable, interim] = ['457', '463'].map((account) => prefixCondition('account_id', [account]));
  // Of the bare column, SQLite would walk an index of all lines.
  const entries = await db.all<Record<'payable' | 'interim' | 'settled', number>>(
    `SELECT SUM(CASE WHEN ${payable} THEN credit_amount ELSE 0 END) AS payable,
       SUM(CASE WHEN ${interim} THEN debit_amount ELSE 0 END) AS interim,
       SUM(CASE WHEN ${interim} THEN credit_amount ELSE 0 END) AS settled
     FROM transaction_lines WHERE import_id = ? AND (${payable} OR ${interim}) GROUP BY tranzactie_id + 0`,
    [importId],
  );
  return round2(entries.reduce((sum, one) => sum + Math.max(one.payable, one.interim) - one.settled, 0));
}

/** The tax is withheld from all that is distributed, or from what is paid of it, when the money leaves. */
function verifyWithheld(run: Run, sums: AccountSums, { year, end }: Period, dividends: number): void {
  const { sumSold, debited, credited, netCredit } = sums;
  const owed = ['457', '456'].reduce(
    (sum, account) => sum + netCredit(account) - sumSold(account, 'sic') + sumSold(account, 'sid'),
    0,
  );
  const withheld = credited('446');
  const settled = round2(dividends - Math.max(owed, 0));
  if (settled <= 0) return;

  const rate = inForce(legalLimits.dividendTax, end) ?? 0;
  const due = round2(((settled > withheld ? settled : dividends) * rate) / 100);
  const common = { law: `${law} ${rate}% (${year})`, expected: due, found: withheld };
  const isMissing = withheld === 0 && sumSold('446', 'sfc') === 0;
  const interim = debited('463');
  const alsoInterim = interim > 0 ? escaped`, rulaj debitor 463: ${interim}` : '';
  report(run, riskRules['AFR-014'], {
    findings: isMissing
      ? {
          ...common,
          title: 'Dividende distribuite fără impozit reținut la sursă',
          details:
            escaped`Dividende distribuite în perioada raportată: ${dividends} RON (rulaj creditor 457: ` +
            escaped`${credited('457')}` +
            `${alsoInterim}). ` +
            escaped`Impozit așteptat (${rate}%): ${due} RON, dar nu s-a reținut impozit (446 = 0). ` +
            'Impozitul pe dividende trebuie reținut cel târziu la plată și virat la buget până pe 25 ale lunii următoare plății.',
        }
      : withheld > 0 &&
        withheld < round2(0.8 * due) && {
          ...common,
          status: 'avertisment',
          title: 'Impozit pe dividende posibil insuficient',
          details:
            escaped`Dividende distribuite în perioadă: ${dividends} RON. Impozit așteptat (${rate}%): ${due} RON. ` +
            escaped`Impozit reținut (RC 446): ${withheld} RON (deficit: ${round2(due - withheld)} RON). ` +
            'Verificați dacă cota aplicată este corectă. ' +
            'Notă: rulajul 446 poate include și alte impozite reținute la sursă.',
        },
  });
}

function verifyUnpaid(run: Run, { sumSold, debited }: AccountSums): void {
  const earlier = round2(sumSold('457', 'sic') - sumSold('457', 'sid') - debited('457'));
  report(run, riskRules['AFR-014'], {
    findings: earlier > 0 && {
      status: 'info',
      law,
      title: 'Dividende din perioade anterioare, neridicate (sold 457)',
      details:
        escaped`Contul 457 are sold creditor din perioade anterioare: ${earlier} RON — dividende distribuite anterior ` +
        `și încă neplătite asociaților. Impozitul are cota de la data distribuirii (${rates()}) și se reține cel ` +
        'târziu la plată; dacă a fost reținut și virat, nu mai e nimic de făcut. ' +
        'Verificarea nu se repetă ca eroare pentru acest sold.',
      found: earlier,
    },
  });
}

/** "5% până în 2022, 8% din 2023, ...": the day of the distribution decides. */
function rates(): string {
  const [first, ...later] = legalLimits.dividendTax.since;
  const before = first && later[0] ? [`${first[1]}% până în ${Number(later[0][0]) - 1}`] : [];
  return [...before, ...later.map(([year, rate]) => `${rate}% din ${year}`)].join(', ');
}
