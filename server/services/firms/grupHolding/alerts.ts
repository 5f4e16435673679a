/*
 * Gathers the advisory messages of a group report: large sales within the group, VAT that members
 * could offset, firms living off the group, and books with errors. `alertsOf` joins the four lists
 * in a fixed order. Only the sales check reads trade, through `read`; the others judge scores and
 * shares that the caller has already computed. A check with nothing to tell gives an empty list.
 */
import { counted } from '../../../../contract/counts.ts';
import type { FirmScore, GroupAlert, GroupReport } from '../../../../contract/groups.ts';
import { inForce, legalLimits } from '../../../data/legalLimits.ts';
import { fmtNum, round2 } from '../../../utils/money.ts';
import type { Member } from './members.ts';
import type { TradeReader } from './mirror.ts';

/** Lei per euro, roughly: enough to tell who comes near a limit. */
const EUR_APROX = 5;

/**
 * `year` governs the sales check alone; the other three speak of whatever period the scores and
 * shares cover.
 */
export async function alertsOf(
  year: number,
  members: Member[],
  read: TradeReader,
  scores: FirmScore[],
  shares: GroupReport['intragrup']['dependenta'],
): Promise<GroupAlert[]> {
  return [
    ...(await transferPricing(year, members, read)),
    ...vatGroup(scores),
    ...dependency(shares),
    ...faultyBooks(scores),
  ];
}

/** All that a member sold to the others in the year, without VAT. */
async function transferPricing(year: number, members: Member[], read: TradeReader): Promise<GroupAlert[]> {
  // The limit in force on the year's last day holds for the whole year.
  const limit = inForce(legalLimits.transferPricing, `${year}-12-31`);
  if (limit === undefined) return [];
  const alerts: GroupAlert[] = [];
  for (const member of members) {
    let sold = 0;
    for (const period of member.periods) {
      // A period counts for the year in which it ends, so a quarter is taken whole or not at all.
      if (!period.lastDay.startsWith(`${year}-`)) continue;
      for (const { total } of await read(member, 'sales', period)) sold += total;
    }
    // Rounded first, so that dust from adding can't cross the limit. 200,000 euro give 1,000,000
    // lei: exactly that is still silent, 1,000,000.01 is told.
    if (round2(sold) <= limit * EUR_APROX) continue;
    alerts.push({
      tip: 'preturi_transfer',
      cui: member.cui,
      denumire: member.name,
      mesaj: `${member.name}: tranzacții intragrup de ~${fmtNum(sold)} lei în ${year} — peste echivalentul a 200.000 EUR. Verificați obligația întocmirii dosarului prețurilor de transfer (OPANAF 442/2016; pragurile diferă pe categorii: dobânzi/servicii/bunuri).`,
    });
  }
  return alerts;
}

/** Some have VAT to pay while others wait for theirs. */
function vatGroup(scores: FirmScore[]): GroupAlert[] {
  const above = (column: 'tva_de_plata' | 'tva_de_recuperat') => {
    // Exactly 1000 doesn't count. Firms below are missing from the names and from the sum alike.
    const firms = scores.filter((score) => score[column] > 1000);
    const names = firms.map(({ denumire }) => denumire).join(', ');
    return { count: firms.length, names, sum: fmtNum(firms.reduce((sum, score) => sum + score[column], 0)) };
  };
  const [paying, recovering] = [above('tva_de_plata'), above('tva_de_recuperat')];
  if (paying.count === 0 || recovering.count === 0) return [];
  const verb = paying.count === 1 ? 'are' : 'au';
  return [
    {
      tip: 'grup_tva',
      mesaj: `Pe această perioadă, ${paying.names} ${verb} TVA de plată (total ${paying.sum} lei), iar ${recovering.names} TVA de recuperat (${recovering.sum} lei). Un grup fiscal TVA (art. 269 alin. (9) Cod fiscal) ar compensa aceste poziții și ar îmbunătăți cash-flow-ul grupului.`,
    },
  ];
}

function dependency(shares: GroupReport['intragrup']['dependenta']): GroupAlert[] {
  // A share of exactly 70 is told, an unknown one (null) is not. `round2` clears the dust of the
  // subtraction: 100 - 89.9 would otherwise print as 10,099999999999994%.
  return shares.flatMap(({ cui, denumire, procent }) =>
    procent === null || procent < 70
      ? []
      : {
          tip: 'dependenta',
          cui,
          denumire,
          mesaj: `${denumire}: ${percent(procent)} din cifra de afaceri provine din interiorul grupului — la consolidare, activitatea externă reală e de doar ${percent(round2(100 - procent))}.`,
        },
  );
}

const percent = (value: number) => `${String(value).replace('.', ',')}%`;

function faultyBooks(scores: FirmScore[]): GroupAlert[] {
  return scores.flatMap(({ cui, denumire, erori_verificare, avertismente_verificare }) => {
    // Warnings alone raise no alert, and null means that the counts aren't known.
    if (!erori_verificare || avertismente_verificare === null) return [];
    const errors = counted(erori_verificare, 'eroare', 'erori');
    const warnings = counted(avertismente_verificare, 'avertisment', 'avertismente');
    return {
      tip: 'verificari',
      cui,
      denumire,
      mesaj: `${denumire}: ${errors} și ${warnings} la verificarea SAF-T a perioadei — vezi pagina de verificări a importului.`,
    };
  });
}
