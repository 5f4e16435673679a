import { round2 } from '../../../../utils/money.ts';
import { riskRules } from '../../rules/risk.ts';
import { escaped, exceeds, plain, report, startsWithAny, type Run } from '../shared.ts';
import { isNonOnrcRequiredEntity } from '../registry/registeredElsewhere.ts';
import { accountSums, periodOf, type AccountSums, type Period } from '../figures.ts';

/** ALR-001 to ALR-011: steps of bookkeeping that a month commonly lacks. */
export async function verifyAlerteContabile(run: Run): Promise<void> {
  const sums = await accountSums(run.books);
  verifySalaries(run, sums);
  await verifyCapital(run, sums);
  verifyYear(run, sums, await periodOf(run));
  verifyDepreciation(run, sums);
  verifyUnpaidCapital(run, sums);
  await verifyRevaluation(run, sums);
  verifyLeasing(run, sums);
}

function verifySalaries(run: Run, { sumSold, debited }: AccountSums): void {
  report(run, riskRules['ALR-001'], {
    findings: debited('641') === 0 && {
      details:
        'Dacă nu aveți salariați, ignorați. Altfel, verificați înregistrarea cheltuielilor cu salariile.',
    },
  });
  const [owed, paid] = [sumSold('421', 'sic'), debited('421')];
  report(run, riskRules['ALR-002'], {
    findings: owed > 0 &&
      owed > paid && {
        details: escaped`Sold inițial 421: ${owed}, RD 421: ${paid}. Dacă nu aveți salariați, ignorați.`,
        expected: owed,
        found: paid,
      },
  });
  const advances = sumSold('425', 'sfd');
  report(run, riskRules['ALR-003'], {
    findings: advances > 0 && {
      details: escaped`Sold final debitor 425: ${advances}`,
      expected: 0,
      found: advances,
    },
  });
}

/** ALR-004: a company has a capital; associations and the like have none, nor have branches of foreign firms. */
async function verifyCapital(run: Run, { sumSold }: AccountSums): Promise<void> {
  // What is subscribed but not paid in yet is another matter.
  if (sumSold('101', 'sfc') !== 0) return;
  const owner = await run.db.get<{ name: string | null }>(
    'SELECT company_name AS name FROM imports WHERE id = ?',
    [run.importId],
  );
  report(run, riskRules['ALR-004'], {
    findings: !isNonOnrcRequiredEntity(owner?.name) &&
      !/\bsucursal/i.test(owner?.name ?? '') && {
        details: 'Contul 1012 - Capital subscris vărsat nu are sold',
      },
  });
}

/** ALR-005 and ALR-006: what the first and the last month of a year have to settle. */
function verifyYear(run: Run, { sumSold, debited, credited }: AccountSums, period: Period): void {
  report(run, riskRules['ALR-005'], {
    findings: period.firstMonth === 1 &&
      sumSold('121', 'sid') + sumSold('121', 'sic') > 0 &&
      debited('1171') + credited('1171') === 0 && {
        details: 'În ianuarie ar trebui să transferați rezultatul exercițiului precedent pe contul 1171',
      },
  });
  const advances = sumSold('542', 'sfd');
  report(run, riskRules['ALR-006'], {
    findings: period.lastMonth === 12 &&
      advances > 0 && {
        details:
          escaped`Sold final debitor 542: ${advances}. ` +
          'Avansurile de trezorerie trebuie decontate până la 31 decembrie.',
        expected: 0,
        found: advances,
      },
  });
}

/** What few companies have (`rare`) is named where it moved. */
const worn = [
  {
    expense: '6811',
    credits: ['280', '281'],
    rare: [],
    text: 'Amortizarea imobilizărilor (necorporale + corporale)',
  },
  { expense: '6813', credits: ['291'], rare: ['290', '293'], text: 'Ajustări depreciere imobilizări' },
  { expense: '6812', credits: ['151'], rare: [], text: 'Provizioane' },
];

/** ALR-007 and ALR-008: assets wear out, and what is charged for it stands on the accounts that gather it. */
function verifyDepreciation(run: Run, { sumSold, debited, credited }: AccountSums): void {
  const gross = round2(sumSold('21', 'sfd') - sumSold('211', 'sfd'));
  const depreciated = sumSold('281', 'sfc');
  const left = round2(gross - depreciated);
  report(run, riskRules['ALR-007'], {
    findings: left > 1000 &&
      debited('6811') === 0 && {
        details:
          escaped`Aveți imobilizări amortizabile cu valoare rămasă de ${left} RON (cont 21 fără terenuri: ${gross}, ` +
          escaped`amortizare cumulată 281: ${depreciated}), dar cheltuiala cu amortizarea (6811) este zero în perioadă. ` +
          'Excepții legitime: puse în funcțiune la finalul lunii sau amânarea amortizării în luna intrării.',
        found: left,
      },
  });
  for (const { expense, credits, rare, text } of worn) {
    const charged = debited(expense);
    const moved = [...credits, ...rare.filter((account) => credited(account) !== 0)];
    const gathered = round2(moved.reduce((total, account) => total + credited(account), 0));
    const accounts = moved.join('+');
    report(run, riskRules['ALR-008'], {
      findings: charged > 0 &&
        exceeds(charged - gathered, run.tolerance) && {
          title: plain`Rulaje necorelate ${expense}/${accounts}: ${text}`,
          details: escaped`RD ${expense}: ${charged}, RC ${accounts}: ${gathered}`,
          expected: charged,
          found: gathered,
        },
    });
  }
}

function verifyUnpaidCapital(run: Run, sums: AccountSums): void {
  const unpaid = sums.netCredit('1011');
  report(run, riskRules['ALR-009'], {
    findings: unpaid > 0 && {
      details:
        escaped`Sold net creditor 1011: ${unpaid} RON. Capitalul subscris trebuie vărsat conform actului constitutiv ` +
        '(30% la constituire, restul în max 12 luni pentru SA, respectiv conform actului constitutiv pentru SRL).',
      expected: 0,
      found: unpaid,
    },
  });
}

/** ALR-010: what is held in other currencies is valued anew each month. */
async function verifyRevaluation(run: Run, { accountsOn, debited, credited }: AccountSums): Promise<void> {
  const open = accountsOn('5124', '5125', '5126', '5127', '5314')
    .map((account) => ({ ...account, net: round2(account.sfd - account.sfc) }))
    .filter(({ net }) => Math.abs(net) > 1);
  if (open.length === 0 || debited('665') !== 0 || credited('765') !== 0) return;
  const inForeignCurrency = await accountsInForeignCurrency(run);
  // What is on its way (5125) is mostly paid by card, in lei.
  const held = open.filter(
    ({ account_id }) => startsWithAny(account_id, ['5124', '5314']) || inForeignCurrency.has(account_id),
  );
  if (inForeignCurrency.size === 0 || held.length === 0) return;
  const total = round2(held.reduce((sum, { net }) => sum + Math.abs(net), 0));
  const accounts = held.map(
    ({ account_id, description, net }) => escaped`${account_id} (${description}): ${net}`,
  );
  report(run, riskRules['ALR-010'], {
    findings: {
      details:
        escaped`Există solduri valutare (total: ${total} RON) dar nu s-au înregistrat diferențe de curs valutar (665/765). ` +
        'La finalul fiecărei luni trebuie reevaluate soldurile valutare la cursul BNR.\n\n' +
        `Conturi: ${accounts.join('; ')}`,
      found: total,
    },
  });
}

async function accountsInForeignCurrency({ books }: Run): Promise<Set<string>> {
  const accounts = new Set<string>();
  for await (const lines of books.slices<{ account_id: string }>({
    select: 'account_id',
    from: 'transaction_lines',
    where: "currency_code <> '' AND currency_code <> 'RON'",
    groupBy: 'account_id',
  })) {
    for (const { account_id } of lines) accounts.add(account_id);
  }
  return accounts;
}

/** ALR-011: leasing costs interest. The guarantees of builders and tenants stand on the same account. */
function verifyLeasing(run: Run, { accountsOn, credited, debited }: AccountSums): void {
  const leasing = accountsOn('167').filter(({ description }) => !/garan[tțţ]/i.test(description ?? ''));
  const codes = [...new Set(leasing.map(({ account_id }) => account_id))];
  const rates = round2(codes.reduce((sum, account) => sum + credited(account), 0));
  const owed = round2(leasing.reduce((sum, { sfc }) => sum + sfc, 0));
  report(run, riskRules['ALR-011'], {
    findings: (rates > 0 || owed > 0) &&
      debited('666') === 0 && {
        details:
          escaped`RC 167 (rate leasing): ${rates} RON, sold 167: ${owed} RON, dar RD 666 (cheltuieli dobânzi) = 0. ` +
          'Contractele de leasing financiar trebuie să genereze cheltuieli cu dobânzile.',
        found: rates || owed,
      },
  });
}

const consumed = [
  { expense: '6024', stock: '3024', text: 'Piese de schimb', fromOpeningStock: true },
  { expense: '6028', stock: '3028', text: 'Alte materiale consumabile', fromOpeningStock: true },
  { expense: '603', stock: '303', text: 'Obiecte de inventar', fromOpeningStock: false },
];

/** CRS-001: what is consumed leaves the stock. */
export async function verifyCorelatiiStocuri(run: Run): Promise<void> {
  const { sumSoldInitial, debited, credited } = await accountSums(run.books);
  for (const { expense, stock, text, fromOpeningStock } of consumed) {
    const { sid, sic } = sumSoldInitial(stock);
    const hadStock = exceeds(sid, run.tolerance) || exceeds(sic, run.tolerance);
    if (fromOpeningStock && hadStock) continue;
    const [used, released] = [debited(expense), credited(stock)];
    // Small firms keep no such stock: what they buy is an expense at once.
    if (!hadStock && released === 0 && debited(stock) === 0) continue;
    report(run, riskRules['CRS-001'], {
      findings: exceeds(used - released, run.tolerance) && {
        title: plain`Necorelate ${expense}/${stock}: ${text}`,
        details:
          escaped`RD ${expense}: ${used}, RC ${stock}: ${released}. Rulajele debitoare ale conturilor de cheltuieli ` +
          'trebuie să fie egale cu rulajele creditoare ale conturilor de stocuri.',
        expected: used,
        found: released,
      },
    });
  }
}
