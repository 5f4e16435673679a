import { inForce, legalLimits } from '../../../../data/legalLimits.ts';
import { round2 } from '../../../../utils/money.ts';
import { riskRules } from '../../rules/risk.ts';
import { escaped, report, type Run } from '../shared.ts';
import type { AccountSums, Period } from './figures.ts';

/** AFR-014: who distributes dividends withholds their tax. Only what the period itself distributes counts. */
export function verifyDividendTax(run: Run, sums: AccountSums, { year, end }: Period): void {
  const { balance, debited, credited } = sums;
  const law = `${legalLimits.dividendTax.law} — Impozit dividende`;
  const [settled, interim] = [credited('457'), debited('463')];
  const dividends = round2(settled + interim);
  if (dividends === 0) {
    const earlier = round2(balance('457', 'sic') - balance('457', 'sid'));
    return report(run, riskRules['AFR-014'], {
      findings: earlier > 0 && {
        status: 'info',
        law,
        title: 'Dividende din perioade anterioare, neridicate (sold 457)',
        details:
          escaped`Contul 457 are sold creditor din perioade anterioare: ${earlier} RON — dividende distribuite anterior ` +
          'și încă neplătite asociaților. Impozitul aferent trebuia reținut la data distribuirii ' +
          `(${rates()}); dacă a fost reținut și virat atunci, nu mai e nimic de făcut. ` +
          'Verificarea nu se repetă ca eroare pentru acest sold.',
        found: earlier,
      },
    });
  }
  if (dividends < 0) return;

  const rate = inForce(legalLimits.dividendTax, end) ?? 0;
  const due = round2((dividends * rate) / 100);
  const withheld = credited('446');
  const common = { law: `${law} ${rate}% (${year})`, expected: due, found: withheld };
  const isMissing = withheld === 0 && balance('446', 'sfc') === 0;
  const alsoInterim = interim > 0 ? escaped`, rulaj debitor 463: ${interim}` : '';
  report(run, riskRules['AFR-014'], {
    findings: isMissing
      ? {
          ...common,
          title: 'Dividende distribuite fără impozit reținut la sursă',
          details:
            escaped`Dividende distribuite în perioada raportată: ${dividends} RON (rulaj creditor 457: ${settled}` +
            `${alsoInterim}). ` +
            escaped`Impozit așteptat (${rate}%): ${due} RON, dar nu s-a reținut impozit (446 = 0). ` +
            'Impozitul pe dividende trebuie reținut la distribuire și virat la buget până pe 25 ale lunii următoare plății.',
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

/** "5% până în 2022, 8% din 2023, ...": the day of the distribution decides. */
function rates(): string {
  const [first, ...later] = legalLimits.dividendTax.since;
  const before = first && later[0] ? [`${first[1]}% până în ${Number(later[0][0]) - 1}`] : [];
  return [...before, ...later.map(([year, rate]) => `${rate}% din ${year}`)].join(', ');
}
