/*
 * Measures a company's own funds against its share capital and reports AFR-010, AFR-011 and
 * AFR-015 to the run. Both exported checks read balances from the `AccountSums` they are given and
 * pick the legal limits in force at the end of the `Period`, so an older period is judged by the
 * limits of its own time. They share `shareCapital`, and a capital of zero or less ends either of
 * them before any report. The first check computes net assets once and holds them against two
 * bars: a percentage of the capital, then the whole of it.
 */
import { inForce, legalLimits, newerLaw, SHARE_CAPITAL_DEADLINE } from '../../../../data/legalLimits.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  counted,
  figure,
  markup,
  htmlList,
  percent,
  report,
  rulesOf,
  startsWithAny,
  type Run,
} from '../shared.ts';
import type { AccountSums, Period } from '../figures.ts';

/**
 * AFR-010 and AFR-011 take these fields by spreading; AFR-015 sets its own category, so a change
 * here does not reach it.
 */
const companyLaw = { needs: 'whole ledger', category: 'Alerte Legea 31/1990' } as const;

export const companyLawRules = rulesOf({
  'AFR-010': {
    finds: 'Active nete sub jumătate din capitalul social.',
    ...companyLaw,
    title: 'Active nete sub 50% din capitalul social',
    law: `${legalLimits.netAssets.law} + art.69¹ — Active nete, dividende, dizolvare`,
    allClear: { title: 'Active nete vs. capital social', law: legalLimits.netAssets.law },
    tips: [
      'Verificați calculul după situațiile financiare aprobate și convocați AGA. Activele nete cresc, de exemplu, prin aporturi sau prin transformarea datoriilor față de asociați în capital.',
    ],
  },
  'AFR-011': {
    finds: 'Dividende distribuite deși activele nete sunt sub capitalul social.',
    ...companyLaw,
    title: 'Dividende distribuite cu active nete sub capitalul social',
    law: 'Legea 31/1990 art.67²·³ — Condiții distribuire dividende',
    tips: [
      'Opriți distribuirea de dividende până când activele nete trec din nou de capitalul social și de rezervele legale, iar ce s-a plătit în plus recuperați de la asociați.',
    ],
  },
  'AFR-015': {
    finds: 'Capital social sub minimul cerut pentru cifra de afaceri a firmei.',
    needs: 'whole ledger',
    category: 'Alerte',
    status: 'avertisment',
    law: `${legalLimits.shareCapital.law} — Capital social minim SRL`,
  },
});

/** AFR-010 and AFR-011: what owners put in is still there before they take something out. */
export function verifyCompanyLaw(run: Run, sums: AccountSums, { end, lastMonth }: Period): void {
  const capital = shareCapital(sums);
  // Without a positive capital neither threshold would mean anything, so both rules stay silent:
  // no finding and no all-clear.
  if (capital <= 0) return;
  // Per account, closing credit less closing debit, so equity counts as plus and a loss as minus:
  // 0 on credit and 300 on debit gives -300, listed as `SD 300`. Accounts 15 and 16, provisions
  // and loans, are obligations and not equity. Dropping zero balances shortens the list in the
  // message without changing the total.
  const own = sums
    .accountsOn('1')
    .filter(({ account_id }) => !startsWithAny(account_id, ['15', '16']))
    .map((account) => ({ ...account, net: round2(account.sfc - account.sfd) }))
    .filter(({ net }) => net !== 0);
  const netAssets = round2(own.reduce((total, { net }) => total + net, 0));
  // With no share in force at that date the threshold becomes 0, and AFR-010 then reports negative
  // net assets alone. Otherwise a share of 50 and a capital of 45,000 give a threshold of 22,500.
  const share = inForce(legalLimits.netAssets, end) ?? 0;
  const least = round2((capital * share) / 100);
  const accounts = htmlList(
    own,
    ({ account_id, description, net }) =>
      markup`${account_id} (${description}): ${net > 0 ? 'SC' : 'SD'} ${Math.abs(net)}`,
  );
  const list = `<br><strong>Detaliu conturi clasa 1:</strong>${accounts}`;
  const equity = markup`Active nete (capitaluri proprii, sumă a soldurilor nete din clasa 1 fără 15x și 16x): ${netAssets} RON`;

  // Words about loans to owners appear just for periods in which that limit is in force; both
  // messages below use this.
  const orLoans = (words: string) => (inForce(legalLimits.netAssetsForLoans, end) ? words : '');
  // The law counts losses that yearly statements have settled.
  const isOfThisYear = lastMonth !== 12 && round2(netAssets - Math.min(sums.netCredit('121'), 0)) >= least;
  // `isOfThisYear` adds a loss on 121 back before comparing. With a threshold of 22,500, net
  // assets of 10,000 and a loss of 30,000, it compares 40,000, so the finding is mere information.
  // When the period ends in December the loss is the year's and the stricter text stands.
  // `Math.min` turns a profit on 121 into 0, so it changes nothing. Net assets exactly at the
  // threshold get the all-clear.
  report(run, companyLawRules['AFR-010'], {
    findings: netAssets < least && {
      status: isOfThisYear ? 'info' : undefined,
      details:
        `${equity}. ${markup`Capital social (101x): ${capital} RON. Prag minim ${percent(share)}: ${least} RON.`}${list}` +
        (isOfThisYear
          ? 'Numai pierderea anului în curs duce activele nete sub prag, iar legea numără pierderile stabilite prin ' +
            'situațiile financiare anuale. Dacă rămân sub prag la sfârșitul anului, AGA va trebui să decidă ' +
            'reconstituirea lor, reducerea capitalului social sau dizolvarea societății.'
          : 'Societatea nu poate distribui dividende interimare' +
            orLoans(' și nu poate restitui împrumuturi către asociați') +
            '. AGA trebuie să decidă: reconstituirea capitalului, reducerea capitalului social sau dizolvarea ' +
            'societății.'),
      subject: sums.subjectOf('117', '121'),
      law: newerLaw(legalLimits.netAssets, end),
      expected: least,
      found: netAssets,
    },
    allClear: {
      details: `${equity} ≥ ${markup`${percent(share)} din capital social (${capital} RON). Prag minim: ${least} RON.`}${list}`,
      expected: least,
      found: netAssets,
    },
  });

  // The bar is now the full capital: with a capital of 45,000, net assets of 30,000 pass AFR-010
  // but are reported here if 463 has a closing debit balance. This rule has no all-clear.
  const dividends = sums.sumSold('463', 'sfd');
  report(run, companyLawRules['AFR-011'], {
    findings: netAssets < capital &&
      dividends > 0 && {
        details:
          markup`Active nete (${netAssets} RON) < Capital social (${capital} RON), dar există dividende de distribuit ` +
          markup`(463: ${dividends} RON). Nu se pot distribui dividende` +
          orLoans(' sau restitui împrumuturi asociați (455)') +
          ' dacă activele nete ar scădea sub capitalul social subscris + rezervele legale. Atenție: distribuirea în ' +
          'aceste condiții poate atrage răspundere penală (art. 272¹ din Legea 31/1990).',
        expected: capital,
        found: netAssets,
        subject: sums.subjectOf('463'),
      },
  });
}

/** AFR-015: a company of some size has more than a token capital. */
export function verifyShareCapital(run: Run, sums: AccountSums, { months, end }: Period): void {
  const capital = shareCapital(sums);
  const least = inForce(legalLimits.shareCapital, end);
  const size = inForce(legalLimits.shareCapitalTurnover, end);
  // A limit that is not in force at the end of the period comes back undefined, and then there is
  // nothing to check. Fewer than six months are too little to base the yearly estimate on. A
  // capital exactly at the minimum passes.
  if (least === undefined || size === undefined || capital <= 0 || capital >= least || months < 6) return;
  const turnover = sums.credited('70');
  // Scales turnover to twelve months: 300,000 in 6 months gives 600,000. If the size limit were
  // 400,000, the estimate would have to pass 500,000 to be reported.
  const estimate = round2((turnover / months) * 12);
  const law = newerLaw(legalLimits.shareCapital, end);
  const common = { expected: least, found: capital, subject: sums.subjectOf('101'), law };
  // From twelve months on, real turnover is compared and the deadline decides between information
  // and warning. A shorter period gives information at most.
  report(run, companyLawRules['AFR-015'], {
    findings:
      months >= 12
        ? turnover > size && {
            ...common,
            status: end < SHARE_CAPITAL_DEADLINE ? 'info' : 'avertisment',
            title: `Capital social sub minimul legal (CA > ${size / 1000}K RON)`,
            details:
              markup`Capital social: ${capital} RON. Cifra de afaceri anuală: ${turnover} RON (> ${figure(size)} RON). ` +
              markup`Societățile cu CA anuală > ${figure(size)} RON trebuie să aibă capital social subscris și vărsat ` +
              `de minimum ${figure(least)} RON.`,
          }
        : // A higher bar: the rest of the year may bring less.
          estimate > size * 1.25 && {
            ...common,
            status: 'info',
            title: 'Capital social posibil sub minimul legal (estimare CA)',
            details:
              markup`Capital social: ${capital} RON. CA pe ${counted(months, 'lună', 'luni')}: ${turnover} RON → ` +
              `estimare anuală: ~${figure(Math.round(estimate))} RON. ` +
              `Dacă CA anuală depășește ${figure(size)} RON, capitalul social minim trebuie să fie ${figure(least)} RON. ` +
              'Verificați la finalul anului fiscal.',
          },
  });
}

/**
 * Subscribed capital, unpaid (1011) and paid (1012), added together. Both checks must take it from
 * here, or their figures for the same company could differ.
 */
function shareCapital({ netCredit }: AccountSums): number {
  return round2(netCredit('1011') + netCredit('1012'));
}
