import { inForce, legalLimits, SHARE_CAPITAL_DEADLINE } from '../../../../data/legalLimits.ts';
import { round2 } from '../../../../utils/money.ts';
import { riskRules } from '../../rules/risk.ts';
import { escaped, grouped, htmlList, report, startsWithAny, type Run } from '../shared.ts';
import type { AccountSums, Period } from '../figures.ts';

/** AFR-010 and AFR-011: what owners put in is still there before they take something out. */
export function verifyCompanyLaw(run: Run, sums: AccountSums, { end }: Period): void {
  const capital = shareCapital(sums);
  if (capital <= 0) return;
  const own = sums
    .accountsOn('1')
    .filter(({ account_id }) => !startsWithAny(account_id, ['15', '16']))
    .map((account) => ({ ...account, net: round2(account.sfc - account.sfd) }))
    .filter(({ net }) => net !== 0);
  const netAssets = round2(own.reduce((total, { net }) => total + net, 0));
  const least = round2((capital * (inForce(legalLimits.netAssets, end) ?? 0)) / 100);
  const accounts = own.map(
    ({ account_id, description, net }) =>
      escaped`${account_id} (${description}): ${net > 0 ? 'SC' : 'SD'} ${Math.abs(net)}`,
  );
  const list = `<br><strong>Detaliu conturi clasa 1:</strong>${htmlList(accounts)}`;
  const counted = escaped`Active nete (capitaluri proprii, sumă a soldurilor nete din clasa 1 fără 15x și 16x): ${netAssets} RON`;

  report(run, riskRules['AFR-010'], {
    findings: netAssets < least && {
      details:
        `${counted}. ${escaped`Capital social (101x): ${capital} RON. Prag minim 50%: ${least} RON.`}${list}` +
        'Societatea nu poate distribui dividende interimare și nu poate restitui împrumuturi către asociați. ' +
        'AGA trebuie să decidă: reconstituirea capitalului, reducerea capitalului social sau dizolvarea societății.',
      expected: least,
      found: netAssets,
    },
    allClear: {
      details: `${counted} ≥ ${escaped`50% din capital social (${capital} RON). Prag minim: ${least} RON.`}${list}`,
      expected: least,
      found: netAssets,
    },
  });

  const dividends = sums.sumSold('463', 'sfd');
  report(run, riskRules['AFR-011'], {
    findings: netAssets < capital &&
      dividends > 0 && {
        details:
          escaped`Active nete (${netAssets} RON) < Capital social (${capital} RON), dar există dividende de distribuit ` +
          escaped`(463: ${dividends} RON). Nu se pot distribui dividende sau restitui împrumuturi asociați (455) dacă ` +
          'activele nete ar scădea sub capitalul social subscris + rezervele legale. Atenție: distribuirea în aceste ' +
          'condiții poate atrage răspundere penală (art. 272¹ din Legea 31/1990).',
        expected: capital,
        found: netAssets,
      },
  });
}

/** AFR-015: a company of some size has more than a token capital. */
export function verifyShareCapital(run: Run, sums: AccountSums, { months, end }: Period): void {
  const capital = shareCapital(sums);
  const least = inForce(legalLimits.shareCapital, end);
  const size = inForce(legalLimits.shareCapitalTurnover, end);
  if (least === undefined || size === undefined || capital <= 0 || capital >= least || months < 6) return;
  const turnover = sums.credited('70');
  const estimate = round2((turnover / months) * 12);
  const common = { expected: least, found: capital };
  report(run, riskRules['AFR-015'], {
    findings:
      months >= 12
        ? turnover > size && {
            ...common,
            status: end < SHARE_CAPITAL_DEADLINE ? 'info' : 'avertisment',
            title: `Capital social sub minimul legal (CA > ${size / 1000}K RON)`,
            details:
              escaped`Capital social: ${capital} RON. Cifra de afaceri anuală: ${turnover} RON (> ${grouped(size)} RON). ` +
              escaped`Societățile cu CA anuală > ${grouped(size)} RON trebuie să aibă capital social subscris și vărsat ` +
              `de minimum ${grouped(least)} RON.`,
          }
        : // A higher bar: the rest of the year may bring less.
          estimate > size * 1.25 && {
            ...common,
            status: 'info',
            title: 'Capital social posibil sub minimul legal (estimare CA)',
            details:
              escaped`Capital social: ${capital} RON. CA pe ${months} luni: ${turnover} RON → estimare anuală: ~${estimate} RON. ` +
              `Dacă CA anuală depășește ${grouped(size)} RON, capitalul social minim trebuie să fie ${grouped(least)} RON. ` +
              'Verificați la finalul anului fiscal.',
          },
  });
}

function shareCapital({ netCredit }: AccountSums): number {
  return round2(netCredit('1011') + netCredit('1012'));
}
