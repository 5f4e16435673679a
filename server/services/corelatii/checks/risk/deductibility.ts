import { inForce, legalLimits } from '../../../../data/legalLimits.ts';
import { round2 } from '../../../../utils/money.ts';
import { riskRules } from '../../rules/risk.ts';
import { escaped, report, type Notice, type Run } from '../shared.ts';
import { periodOf, resultTurnover, untilYearEnds, type Period } from '../figures.ts';

/** CDL-001 to CDL-006: expenses that taxes recognise in part or not at all. */
export async function verifyCheltuieliDeductibilitateLimitata(run: Run): Promise<void> {
  const { debited, credited } = resultTurnover(run);
  const period = await periodOf(run);

  const protocol = await debited('6231');
  if (protocol > 0) {
    const { debit, credit } = await run.books.turnoverWithoutClosing.of('6', '7');
    verifyProtocol(run, {
      protocol,
      profit: round2(credit - debit),
      profitTax: await debited('691'),
      period,
    });
  }
  verifySponsorship(run, await debited('6582'), await credited('70'), period);

  const fines = await debited('6581');
  report(run, riskRules['CDL-003'], {
    findings: fines > 0 && {
      title: `Amenzi și penalități: ${fines} RON`,
      details:
        escaped`Cheltuieli amenzi, penalități, majorări (6581): ${fines} RON. Sunt integral nedeductibile fiscal. ` +
        'Trebuie adăugate la rezultatul fiscal.',
      expected: 0,
      found: fines,
    },
  });
  const travel = await debited('625');
  report(run, riskRules['CDL-004'], {
    findings: travel > 5000 && {
      title: `Cheltuieli deplasări/diurnă: ${travel} RON`,
      details:
        escaped`Cheltuieli deplasări (625): ${travel} RON. Diurna deductibilă: max 2,5 × nivelul pentru salariații ` +
        'instituțiilor publice. Partea care depășește plafonul este venit impozabil pt salariat.',
      found: travel,
    },
  });

  const expenses = await debited('6');
  const share = (amount: number) => (expenses > 0 ? round2((amount / expenses) * 100) : 0);
  const management = await debited('617', '618');
  report(run, riskRules['CDL-005'], {
    findings: share(management) > 15 && {
      title: `Cheltuieli consultanță/management: ${share(management)}% din total cheltuieli`,
      details:
        escaped`Cheltuieli de management (617) + consultanță (618): ${management} RON = ${share(management)}% din total ` +
        'cheltuieli. Proporție ridicată - verificați justificarea economică și dacă sunt tranzacții cu persoane ' +
        'afiliate (necesită dosar prețuri de transfer).',
      found: management,
    },
  });
  const services = await debited('628');
  report(run, riskRules['CDL-006'], {
    findings: share(services) > 35 && {
      title: `Alte servicii executate de terți: ${share(services)}% din total cheltuieli`,
      details:
        escaped`Alte cheltuieli cu serviciile executate de terți (628): ${services} RON = ${share(services)}% din total ` +
        'cheltuieli. Pondere ridicată pentru un cont generic - verificați natura serviciilor (dacă includ ' +
        'management/consultanță, se încadrează pe 617/618; la servicii de la persoane afiliate e necesar dosarul ' +
        'prețurilor de transfer).',
      found: services,
    },
  });
}

interface Protocol {
  protocol: number;
  profit: number;
  profitTax: number;
  period: Period;
}

/** CDL-001: protocol, 6231, is deductible up to a part of the profit before tax and protocol. */
function verifyProtocol(run: Run, { protocol, profit, profitTax, period }: Protocol): void {
  const rule = riskRules['CDL-001'];
  const base = round2(profit + profitTax + protocol);
  const share = inForce(legalLimits.protocol, period.end) ?? 0;
  const most = base > 0 ? round2((base * share) / 100) : 0;
  if (base <= 0) {
    return report(run, rule, {
      findings: {
        title: `Protocol: ${protocol} RON (bază ≤ 0 - integral nedeductibil)`,
        details:
          escaped`Cheltuieli protocol (6231): ${protocol} RON. Baza de calcul (profit contabil + impozit pe profit + ` +
          escaped`protocol) = ${base} RON ≤ 0, deci protocolul este integral nedeductibil.${untilYearEnds(period)}`,
        expected: 0,
        found: protocol,
      },
    });
  }
  const values = { expected: most, found: protocol };
  report(run, rule, {
    findings: protocol > most && {
      ...values,
      title: 'Cheltuieli de protocol peste plafon',
      details:
        escaped`Cheltuieli protocol (6231): ${protocol} RON. Plafon deductibil = ${share}% × bază (${base} = profit ` +
        escaped`contabil + impozit profit ${profitTax} + protocol ${protocol}) = ${most} RON. ` +
        escaped`Nedeductibil: ${round2(protocol - most)} RON.${untilYearEnds(period)}`,
    },
    allClear: {
      ...values,
      title: `Protocol: ${protocol} RON (plafon: ${most} RON)`,
      details: escaped`Cheltuieli protocol (6231) în limita plafonului de ${share}% (bază ${base} RON).`,
    },
  });
}

/** CDL-002 */
function verifySponsorship(run: Run, given: number, turnover: number, period: Period): void {
  const share = inForce(legalLimits.sponsorship, period.end) ?? 0;
  const most = round2((turnover * share) / 100);
  const isOver = given > most;
  const outcome: Notice = {
    status: isOver ? 'avertisment' : 'info',
    title: `Sponsorizări: ${given} RON`,
    details:
      escaped`Cheltuieli sponsorizare (6582): ${given} RON. ` +
      escaped`Plafon ${String(share).replace('.', ',')}% × CA (${turnover}): ${most} RON. ` +
      (isOver
        ? escaped`Depășire: ${round2(given - most)} RON nedeductibil. Se poate reporta pe 7 ani.${untilYearEnds(period)}`
        : 'În limita plafonului.'),
    expected: most,
    found: given,
  };
  report(run, riskRules['CDL-002'], { findings: given > 0 && outcome });
}
