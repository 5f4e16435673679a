/*
 * Looks for gaps in the books by testing whether turnover that an active company would normally
 * have is exactly zero. It first measures activity, then gathers the signs of missing documents
 * into a single CAB-001 finding, and ends with CAB-002, which compares salaries with the
 * employer's contribution. A company with little activity leaves early with an all-clear, so
 * CAB-002 is not reached for it. Turnover comes from `resultTurnover(run)`, and the chart of
 * accounts tells whether there is a building.
 */
import { inForce, legalLimits } from '../../../../data/legalLimits.ts';
import { round2 } from '../../../../utils/money.ts';
import { counted, figure, hasBalance, markup, percent, report, rulesOf, type Run } from '../shared.ts';
import { periodOf, resultTurnover } from '../figures.ts';

const complete = {
  needs: 'whole ledger',
  category: 'Completitudine contabilitate',
  status: 'avertisment',
} as const;

export const completenessRules = rulesOf({
  'CAB-001': {
    finds: 'Cheltuieli obișnuite pe care o firmă activă le are și care aici lipsesc.',
    ...complete,
    law: 'OMFP 1802/2014 — principiul exhaustivității',
  },
  'CAB-002': {
    finds: 'Salarii înregistrate fără contribuția angajatorului (CAM).',
    ...complete,
    title: 'Salarii fără contribuția angajatorului (CAM)',
    allClear: { title: 'Contribuția angajatorului prezentă lângă salarii' },
  },
});

/** Lei of expenses or of turnover from which a company counts as active. */
export const PRAG_ACTIVITATE = 10_000;

/** CAB-001 and CAB-002: expenses that every active company has; without them, documents are missing. */
export async function verifyCompletitudineContabilitate(run: Run): Promise<void> {
  const { debited, credited } = resultTurnover(run);
  // True when none of the accounts has turnover. It asks for one account at a time and stops at
  // the first that is not zero; a negative amount counts as present too.
  const areAbsent = async (...accounts: string[]) => {
    for (const account of accounts) if ((await debited(account)) !== 0) return false;
    return true;
  };
  const expenses = await debited('6');
  // Holdings and charities have none, whatever they earn.
  const turnover = await credited('70');
  // One of the two amounts at or above the threshold is enough to go on: expenses of 4,000 with a
  // turnover of 12,000 are checked, 4,000 with 9,000 are not.
  if (expenses < PRAG_ACTIVITATE && turnover < PRAG_ACTIVITATE) {
    return report(run, completenessRules['CAB-001'], {
      allClear: {
        title: 'Cheltuieli așteptate — activitate redusă, nu se aplică',
        details:
          markup`Activitate redusă în perioadă (cheltuieli ${expenses} RON, cifră de afaceri ${turnover} RON — sub pragul ` +
          `de ${figure(PRAG_ACTIVITATE)} RON): verificarea cheltuielilor așteptate nu se aplică.`,
      },
    });
  }

  // Who owns the building pays no rent, and may have its bills on other accounts.
  const ownsBuilding = (await run.books.chartOfAccounts()).some(
    (account) => account.account_id.startsWith('212') && hasBalance(account),
  );
  // Money in and money out are added, so 6,000 received and 5,000 paid make 11,000 and pass the
  // threshold, though neither does alone.
  const bank = round2((await debited('512')) + (await credited('512')));
  // An entry is either `false` or the text of a sign, and the filter keeps the texts. The cheap
  // tests stand first in `&&`, so accounts are not queried when the bank hardly moved or the
  // company owns a building. The second sign needs all three accounts at zero: with salaries on
  // 641 it does not appear.
  const signs = [
    bank >= PRAG_ACTIVITATE &&
      (await areAbsent('627')) &&
      markup`comisioane bancare (627): rulaj bancar de ${bank} RON fără niciun comision — verificați dacă extrasele ` +
        'sunt înregistrate complet',
    (await areAbsent('628', '622', '641')) &&
      'servicii executate de terți (628/622) și personal (641), toate zero: cine ține evidența contabilă? posibile ' +
        'servicii nefacturate',
    !ownsBuilding &&
      (await areAbsent('605', '612')) &&
      'energie și apă (605) și chirii (612), ambele zero: unde funcționează firma? legitim doar la sediu în comodat ' +
        'cu utilitățile suportate de proprietar',
  ].filter((sign) => sign !== false);
  // The signs share one finding, numbered in the order of the list, with their count as `found`.
  // An empty list makes `findings` false and leaves the all-clear.
  report(run, completenessRules['CAB-001'], {
    findings: signs.length > 0 && {
      title: `Cheltuieli așteptate absente: ${counted(signs.length, 'categorie', 'categorii')}`,
      details:
        markup`Firmă cu activitate (cheltuieli ${expenses} RON, cifră de afaceri ${turnover} RON), dar lipsesc cheltuieli pe care ` +
        `orice firmă le are de regulă — ${signs.map((sign, i) => `${i + 1}) ${sign}`).join('; ')}. ` +
        'Absența lor poate însemna documente neînregistrate.',
      found: signs.length,
    },
    allClear: {
      title: 'Nicio cheltuială așteptată nu lipsește',
      details:
        'S-au căutat comisioane bancare (627) lângă rulajul băncii, cheltuieli cu servicii sau personal (628, 622, 641) ' +
        'și, la firmele fără clădiri, energie, apă sau chirii (605, 612).',
    },
  });
  await verifyEmployerContribution(run);
}

/** CAB-002 */
async function verifyEmployerContribution(run: Run): Promise<void> {
  const { debited, subjectOf } = resultTurnover(run);
  // 646 and 645 are summed, so a contribution booked on either account satisfies the rule.
  const [salaries, contribution] = await Promise.all([debited('641'), debited('646', '645')]);
  // Without salaries no contribution is due, and the rule reports nothing at all.
  if (salaries <= 0) return;
  // The share serves the message and the expected amount: 20,000 of salaries at 2.25 would give
  // 450. If none is in force the expected amount is 0, but the finding still depends on the
  // contribution alone.
  const share = inForce(legalLimits.employerContribution, (await periodOf(run)).end) ?? 0;
  report(run, completenessRules['CAB-002'], {
    findings: contribution === 0 && {
      details:
        markup`Cheltuieli cu salariile (641): ${salaries} RON, dar contribuția asiguratorie pentru muncă (646/645) este ` +
        'zero. Statul de plată pare înregistrat incomplet.',
      expected: round2((salaries * share) / 100),
      found: 0,
      subject: await subjectOf('641'),
      law: `${legalLimits.employerContribution.law} — CAM ${percent(share)}`,
    },
    allClear: {
      details: markup`Salarii (641): ${salaries} RON, contribuții angajator (646/645): ${contribution} RON.`,
    },
  });
}
