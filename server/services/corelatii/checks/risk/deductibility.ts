/*
 * Reports expenses that count only in part for tax, or that weigh heavily among all expenses.
 * Protocol, sponsorship and fines matter through the profit tax, so they are skipped when
 * `paysProfitTax` answers 'no'; travel, management and other services are checked for every
 * company. An answer of 'unknown' still runs the first three, and `ifItIsPaid` receives it to word
 * the message. Protocol and sponsorship are measured on the figures of `yearTurnover`, the others
 * on `resultTurnover`.
 */
import { inForce, legalLimits, newerLaw } from '../../../../data/legalLimits.ts';
import { round2 } from '../../../../utils/money.ts';
import { markup, percent, report, rulesOf, text, type Run } from '../shared.ts';
import { periodOf, resultTurnover, type Period } from '../figures.ts';
import { ifItIsPaid, paysProfitTax, sponsorshipLimit } from './profitTax.ts';
import { yearTurnover } from './yearLimits.ts';

const { protocol, sponsorship } = legalLimits;
/**
 * Spread into all six rules below; status is left out because it differs between them.
 */
const limited = { needs: 'whole ledger', category: 'Cheltuieli deductibilitate limitată' } as const;

export const deductibilityRules = rulesOf({
  'CDL-001': {
    finds: 'Cheltuieli de protocol, comparate cu plafonul deductibil.',
    ...limited,
    status: 'avertisment',
    law: `${protocol.law} lit.b`,
    allClear: { law: `${protocol.law} lit.b` },
  },
  'CDL-002': {
    finds: 'Sponsorizări, care se scad din impozit numai într-o limită.',
    ...limited,
    status: 'avertisment',
    law: `${sponsorship.law} - Sponsorizări`,
  },
  'CDL-003': {
    finds: 'Amenzi și penalități, care de regulă nu sunt deductibile.',
    ...limited,
    status: 'avertisment',
    law: 'Cod Fiscal art.25 alin.4 lit.b - Cheltuieli nedeductibile',
  },
  'CDL-004': {
    finds: 'Cheltuieli mari cu deplasările și diurna.',
    ...limited,
    status: 'info',
    law: 'Cod Fiscal art.76 alin.2 lit.k - Diurna',
  },
  'CDL-005': {
    finds: 'Pondere mare a cheltuielilor de consultanță și management.',
    ...limited,
    status: 'avertisment',
    law: 'Cod Fiscal art.11 - Tranzacții cu persoane afiliate',
  },
  'CDL-006': {
    finds: 'Pondere mare a altor servicii executate de terți.',
    ...limited,
    status: 'info',
    law: 'OMFP 1802/2014 - Planul de conturi',
  },
});

/** CDL-001 to CDL-006: expenses that taxes recognise in part or not at all. */
export async function verifyCheltuieliDeductibilitateLimitata(run: Run): Promise<void> {
  // Comparing with 'no' also narrows the type to the 'yes' or 'unknown' that the three checks
  // accept. The checks are awaited one after another, so their reports come in the order of the
  // rules.
  const profitTax = await paysProfitTax(run);
  if (profitTax !== 'no') {
    const period = await periodOf(run);
    await verifyProtocol(run, period, profitTax);
    await verifySponsorship(run, period, profitTax);
    await verifyFines(run, profitTax);
  }
  // Stands outside the condition because these comparisons do not depend on the kind of tax.
  await verifyShares(run);
}

/** CDL-001: protocol, 6231, is deductible up to a part of the profit before tax and protocol. */
async function verifyProtocol(run: Run, period: Period, profitTax: 'yes' | 'unknown'): Promise<void> {
  const rule = deductibilityRules['CDL-001'];
  const year = await yearTurnover(run, period);
  const [profit, tax, spent] = [year.profit, year.debited('691'), year.spentOn('6231')];
  // No protocol means no report, not even an all-clear.
  if (spent <= 0) return;
  // Book profit is what remains after tax and protocol, so both are added back. A profit of
  // 80,000, tax of 16,000 and protocol of 4,000 make a base of 100,000; with a share of 2 the
  // ceiling is 2,000 and the other 2,000 is not deductible.
  const base = round2(profit + tax + spent);
  const share = inForce(legalLimits.protocol, period.end) ?? 0;
  // A loss would give a negative ceiling, so it is set to 0 and the whole expense exceeds it.
  const most = base > 0 ? round2((base * share) / 100) : 0;
  const subject = await resultTurnover(run).subjectOf('6231');
  // Finding and all-clear both spread these values, so the expected and found amounts agree
  // whichever is reported.
  const values = { expected: most, found: spent, law: newerLaw(legalLimits.protocol, period.end) };
  // With no positive base there is always a finding, since something was spent. How firm its words
  // are depends on the year: `isFinal` allows a plain verdict, `isWhole` says "until now", and
  // otherwise the text speaks for the sums of this period alone. The title says "integral
  // nedeductibil" just when the year is final and profit tax is known to be paid.
  if (base <= 0) {
    return report(run, rule, {
      findings: {
        ...values,
        subject,
        title: !year.isFinal
          ? text`Protocol: ${spent} RON (bază ≤ 0 ` + (year.isWhole ? 'până acum)' : 'în această perioadă)')
          : profitTax === 'yes'
            ? text`Protocol: ${spent} RON (bază ≤ 0 - integral nedeductibil)`
            : text`Protocol: ${spent} RON (bază ≤ 0)`,
        details:
          markup`Cheltuieli protocol (6231): ${spent} RON. Baza de calcul (profit contabil + impozit pe profit + ` +
          markup`protocol) = ${base} RON ≤ 0, deci ` +
          (year.isFinal
            ? 'protocolul este integral nedeductibil'
            : year.isWhole
              ? 'până acum protocolul nu este deductibil'
              : 'numai după sumele acestei perioade, protocolul nu ar fi deductibil până acum') +
          `${ifItIsPaid(profitTax)}.${year.remark}`,
      },
    });
  }
  // Spending exactly the ceiling still gets the all-clear.
  report(run, rule, {
    findings: spent > most && {
      ...values,
      subject,
      title: 'Cheltuieli de protocol peste plafon',
      details:
        markup`Cheltuieli protocol (6231): ${spent} RON. Plafon deductibil = ${percent(share)} × bază (${base} = profit ` +
        markup`contabil + impozit profit ${tax} + protocol ${spent}) = ${most} RON. ` +
        markup`Nedeductibil: ${round2(spent - most)} RON${ifItIsPaid(profitTax)}.${year.remark}`,
    },
    allClear: {
      ...values,
      title: text`Protocol: ${spent} RON (plafon: ${most} RON)`,
      details:
        markup`Cheltuieli protocol (6231) în limita plafonului de ${percent(share)} (bază ${base} RON).` +
        year.remark,
    },
  });
}

/** CDL-002: sponsorship has an account of its own; many book it among donations. */
async function verifySponsorship(run: Run, period: Period, profitTax: 'yes' | 'unknown'): Promise<void> {
  const year = await yearTurnover(run, period);
  // Both accounts are added, so donations on 6582 count towards the sponsorship limit as well.
  const given = year.spentOn('6582', '6584');
  if (given <= 0) return;
  // The limit and its explanation come from the same call, so the sentence in the message matches
  // the amount that is compared.
  const { most, inWords } = sponsorshipLimit(year, period);
  const isOver = given > most;
  // What was given later is no longer carried forward.
  const carried = period.end < '2024' ? ' Se poate reporta pe 7 ani.' : '';
  // Any sponsorship is reported, within the limit or not; `isOver` decides the status and the
  // closing words. Giving 5,000 with a limit of 3,000 shows an excess of 2,000. The sentence about
  // carrying forward needs both an excess and a period that ended before 2024.
  report(run, deductibilityRules['CDL-002'], {
    findings: {
      status: isOver ? 'avertisment' : 'info',
      title: text`Sponsorizări: ${given} RON`,
      law: newerLaw(sponsorship, period.end),
      details:
        markup`Cheltuieli sponsorizare (6582, 6584): ${given} RON. ` +
        `${inWords} ` +
        (isOver
          ? markup`Depășire: ${round2(given - most)} RON nedeductibil${ifItIsPaid(profitTax)}.` + carried
          : 'În limita plafonului.') +
        year.remark,
      expected: most,
      found: given,
      subject: await resultTurnover(run).subjectOf('6582', '6584'),
    },
  });
}

/** CDL-003 */
async function verifyFines(run: Run, profitTax: 'yes' | 'unknown'): Promise<void> {
  const { debited, subjectOf } = resultTurnover(run);
  const fines = await debited('6581');
  // Expected is 0, so the full amount on 6581 is reported. Penalties from commercial contracts may
  // stand on the same account, which is why the message tells the two kinds apart.
  report(run, deductibilityRules['CDL-003'], {
    findings: fines > 0 && {
      title: text`Amenzi și penalități: ${fines} RON`,
      details:
        markup`Cheltuieli amenzi, penalități, majorări (6581): ${fines} RON. Cele datorate autorităților sunt integral ` +
        `nedeductibile și se adaugă la rezultatul fiscal${ifItIsPaid(profitTax)}. ` +
        'Penalitățile din contracte comerciale sunt deductibile.',
      expected: 0,
      found: fines,
      subject: await subjectOf('6581'),
    },
  });
}

/** CDL-004 to CDL-006: what is large beside the other expenses. */
async function verifyShares(run: Run): Promise<void> {
  const { debited, subjectOf } = resultTurnover(run);
  const travel = await debited('625');
  // This threshold is a fixed amount in lei and not a share of expenses, so company size plays no
  // part; exactly 5,000 is not reported.
  report(run, deductibilityRules['CDL-004'], {
    findings: travel > 5000 && {
      title: text`Cheltuieli deplasări/diurnă: ${travel} RON`,
      details:
        markup`Cheltuieli deplasări (625): ${travel} RON. Diurna deductibilă: max 2,5 × nivelul pentru salariații ` +
        'instituțiilor publice. Partea care depășește plafonul este venit impozabil pentru salariat.',
      found: travel,
      subject: await subjectOf('625'),
    },
  });

  const expenses = await debited('6');
  // Percentage of all expenses, with 0 when there are none, which avoids dividing by zero. For
  // example, 20,000 of 100,000 gives 20: above the 15 for management and consultancy, below the 35
  // for other services.
  const share = (amount: number) => (expenses > 0 ? round2((amount / expenses) * 100) : 0);
  // The two accounts are judged together: 10% on each makes 20% and is reported, though neither
  // would be alone.
  const management = await debited('617', '618');
  report(run, deductibilityRules['CDL-005'], {
    findings: share(management) > 15 && {
      title: `Cheltuieli consultanță/management: ${percent(share(management))} din total cheltuieli`,
      details:
        markup`Cheltuieli de management (617) + consultanță (618): ${management} RON = ${percent(share(management))} din ` +
        'total cheltuieli. Proporție ridicată - verificați justificarea economică și dacă sunt tranzacții cu persoane ' +
        'afiliate (peste anumite sume, necesită dosar prețuri de transfer).',
      found: management,
      subject: await subjectOf('617', '618'),
    },
  });
  // A higher bar than for 617 and 618, as 628 collects services of many kinds.
  const services = await debited('628');
  report(run, deductibilityRules['CDL-006'], {
    findings: share(services) > 35 && {
      title: `Alte servicii executate de terți: ${percent(share(services))} din total cheltuieli`,
      details:
        markup`Alte cheltuieli cu serviciile executate de terți (628): ${services} RON = ${percent(share(services))} din ` +
        'total cheltuieli. Pondere ridicată pentru un cont generic - verificați natura serviciilor (dacă includ ' +
        'management/consultanță, se încadrează pe 617/618; la servicii de la persoane afiliate poate fi necesar dosarul ' +
        'prețurilor de transfer).',
      found: services,
      subject: await subjectOf('628'),
    },
  });
}
