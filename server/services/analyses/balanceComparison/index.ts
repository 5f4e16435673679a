/*
 * Sets the partners of one account, as a user's table lists them, against the balances stored for
 * an import. The table is read first, then the stored partners are collected with the same sign,
 * and the two lists are paired. Pairing keeps a set of stored partners not yet taken: each listed
 * partner may take one out, and what remains exists in the import alone. Differences and totals
 * are then worked out separately and go together to the function that words the findings.
 */
import type { BalanceComparison, BalanceDifference } from '../../../../contract/balanceComparison.ts';
import { canon } from '../../../../contract/companyCodes.ts';
import { plainText } from '../../../../contract/searchText.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import type { TableCell } from '../../../base/files/tableFile.ts';
import { inTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { isOwed, openBooks, type Balances, type PartnerKind } from '../../books/index.ts';
import { readAnalyticBalance, type ListedPartner } from './analyticBalance.ts';
import { analysisOf } from './findings.ts';

/** What an accounting program says of the partners on an account, beside what the import does. */
export async function compareAnalyticBalance(
  importId: number,
  kind: PartnerKind,
  accountId: string,
  table: TableCell[][],
): Promise<BalanceComparison> {
  // The reader gets the same answer about the side as the sign below, otherwise balances in two
  // columns would come out with the opposite sign to the stored ones.
  const listed = await readAnalyticBalance(table, accountId, isOwed(kind, accountId));
  if (listed.length === 0) {
    throw new Refusal(
      400,
      'Nu am găsit date valide în fișier. Verificați structura și prezența header-ului.',
    );
  }
  const books = openBooks(importId);
  const names = await books[kind].names();
  const sign = isOwed(kind, accountId) ? -1 : 1;
  // On an owed account a closing debit of 200 and credit of 500 give -1 * (200 - 500) = 300, so a
  // usual balance is positive on either kind of account.
  const signed = ({ sid, sic, sfd, sfc }: Balances) => ({
    si: round2(sign * (sid - sic)),
    sf: round2(sign * (sfd - sfc)),
  });
  const stored: StoredPartner[] = [];
  await inTurns((await books[kind].balances()).values(), (partner) => {
    if (partner.account_id !== accountId) return;
    const name = decodeXmlReferences(names.get(partner.partner_id) ?? '').trim();
    // The place is the position in this array; pairing uses it to choose between several
    // candidates.
    stored.push({ place: stored.length, code: partner.partner_id, name, ...signed(partner) });
  });
  // As the check that found the balances unequal: of an account listed twice the last counts.
  const account = (await books.chartOfAccounts()).findLast((one) => one.account_id === accountId);
  // Null, and not 0, says that the chart lacks the account; the findings then skip the comparison
  // with the ledger.
  const own = account ? signed(account) : { si: null, sf: null };

  const differences = await differencesOf(listed, stored);
  // Summed over all partners, also those that agree and so do not appear among the differences.
  const totals = {
    excelTotalSI: total(listed, 'si'),
    excelTotalSF: total(listed, 'sf'),
    saftTotalSI: total(stored, 'si'),
    saftTotalSF: total(stored, 'sf'),
    balSI: own.si,
    balSF: own.sf,
  };
  return {
    excelCount: listed.length,
    saftCount: stored.length,
    differences,
    totals,
    analysis: analysisOf(
      differences,
      totals,
      listed.some(({ si }) => si !== 0),
    ),
  };
}

interface StoredPartner {
  place: number;
  code: string;
  name: string;
  si: number;
  sf: number;
}

/**
 * Rounds once after adding, which clears the small remainders that sums of decimal fractions
 * leave.
 */
function total(partners: { si: number; sf: number }[], balance: 'si' | 'sf'): number {
  return round2(partners.reduce((sum, partner) => sum + partner[balance], 0));
}

/** Those on both sides come first, then those of the list alone, then those of the import alone. */
async function differencesOf(listed: ListedPartner[], stored: StoredPartner[]): Promise<BalanceDifference[]> {
  const { take, rest } = await pairing(stored);
  const both: BalanceDifference[] = [];
  const onlyListed: BalanceDifference[] = [];
  // Partners take their match in the order of the list, so of two that fit the same stored partner
  // the earlier one gets it.
  await inTurns(listed, (partner) => {
    const found = take(partner);
    // What the list leaves blank is filled in from the stored partner.
    const cif = partner.cif || found?.code || '';
    const denumire = partner.denumire || found?.name || '';
    const difference = differenceOf({ cif, denumire }, partner, found ?? nothing);
    if (!found) onlyListed.push({ ...difference, _type: 'only_excel' });
    else both.push({ ...difference, _type: 'diff' });
  });
  // Must come after the whole list has been gone through, since only then are the remaining ones
  // truly without a match.
  const onlyStored = rest().map((partner) => ({
    ...differenceOf({ cif: partner.code, denumire: partner.name }, nothing, partner),
    _type: 'only_saft' as const,
  }));
  // A partner on one side only is dropped too when both his balances are zero.
  return [...both, ...onlyListed, ...onlyStored].filter(
    ({ diff_si, diff_sf }) => Math.abs(diff_si) > 0.01 || Math.abs(diff_sf) > 0.01,
  );
}

const nothing = { si: 0, sf: 0 };

/**
 * List minus import: a positive difference means that the list has more.
 */
function differenceOf(
  partner: { cif: string; denumire: string },
  excel: { si: number; sf: number },
  saft: { si: number; sf: number },
) {
  return {
    ...partner,
    excel_si: excel.si,
    saft_si: saft.si,
    diff_si: round2(excel.si - saft.si),
    excel_sf: excel.sf,
    saft_sf: saft.sf,
    diff_sf: round2(excel.sf - saft.sf),
  };
}

/** Gives each listed partner the one of the import with the same company code, else code, else name; each once. */
async function pairing(stored: StoredPartner[]) {
  // Each stored partner waits in three queues at once. Taking him out of this set is what removes
  // him from all of them; the queues themselves are not changed.
  const free = new Set(stored);
  const [byCif, byCode, byName] = [
    new Map<string, Queue>(),
    new Map<string, Queue>(),
    new Map<string, Queue>(),
  ];
  await inTurns(stored, (partner) => {
    const { code, name } = partner;
    // Blank keys are queued as well, but do no harm to the pairing: a listed partner with a blank
    // key is not looked up by it.
    for (const [queues, key] of [
      [byCif, codeKey(code)],
      [byCode, code],
      [byName, nameKey(name)],
    ] as const) {
      const queue = queues.get(key);
      if (queue) queue.partners.push(partner);
      else queues.set(key, { partners: [partner], next: 0 });
    }
  });

  function firstFree(queues: (Queue | undefined)[]): StoredPartner | undefined {
    // Moves each queue past partners already taken and offers its first free one; a queue that has
    // run out offers none. The position only goes forward, which is right because nobody taken
    // becomes free again.
    const heads = queues.flatMap((queue) => {
      if (!queue) return [];
      const { partners } = queue;
      while (queue.next < partners.length && !free.has(partners[queue.next]!)) queue.next += 1;
      return partners[queue.next] ?? [];
    });
    // The earliest stored partner wins, whichever code led to him: heads at places 7 and 3 give
    // the one at 3.
    return heads.sort((a, b) => a.place - b.place)[0];
  }

  return {
    take({ cif, cod, denumire }: ListedPartner): StoredPartner | undefined {
      // Audit files write "04" before a code of the program's own.
      const codes = cod === '' ? [] : [cod, `4${cod}`, `04${cod}`];
      const found =
        (codeKey(cif) && firstFree([byCif.get(codeKey(cif))])) ||
        firstFree(codes.map((code) => byCode.get(code))) ||
        (nameKey(denumire) && firstFree([byName.get(nameKey(denumire))]));
      if (!found) return undefined;
      free.delete(found);
      return found;
    },
    rest: () => [...free],
  };
}

/** Thousands may share a name: nobody moves up when the first is taken. */
interface Queue {
  partners: StoredPartner[];
  next: number;
}

function codeKey(code: string): string {
  return canon(code.replace(/[^a-z\d]/gi, ''));
}

/**
 * "X S.R.L." and "X, SRL" get the same key, as points and commas go and blanks shrink to one.
 */
function nameKey(name: string): string {
  return plainText(name).replace(/[.,]/g, '').replace(/\s+/g, ' ').trim();
}
