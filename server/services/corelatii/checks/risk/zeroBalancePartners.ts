/*
 * Checks that the partners on a user's own list end the period with no balance. The list is read
 * first, as a map from canonical code to display name; suppliers and customers are then streamed
 * in slices and looked up in it. Two collections come out of that pass: the listed codes that were
 * met, and the rows still open. Open rows make the finding, while the all-clear text is offered
 * only if at least one listed partner was met.
 */
import { canon } from '../../../../../contract/companyCodes.ts';
import { round2 } from '../../../../utils/money.ts';
import { counted, markup, optional, report, rulesOf, type Run } from '../shared.ts';

export const zeroBalanceRules = rulesOf({
  'PSZ-001': {
    finds: 'Parteneri care trebuiau să se închidă pe zero și au rămas cu sold.',
    needs: 'balances',
    category: 'Parteneri cu sold zero',
    status: 'avertisment',
    law: 'Regulă definită de utilizator — decontare procesatori de plăți',
    allClear: { title: 'Toți partenerii cu sold-zero definit s-au închis pe zero' },
  },
});

/** PSZ-001: partners whom the user expects to be settled at the end of a month, such as payment processors. */
export async function verifyParteneriSoldZero(run: Run): Promise<void> {
  const targets = await listOf(run);
  // With an empty list nothing is reported, neither a finding nor an all-clear.
  if (targets.size === 0) return;
  const found = new Set<string>();
  const open: OpenBalance[] = [];
  for (const { table, id, kind, word } of kinds) {
    for await (const partners of run.books.slices<PartnerRow>({
      select: `${id} AS id, name, registration_number AS code, account_id AS account,
        closing_debit_balance - closing_credit_balance AS balance`,
      from: table,
      where: "registration_number <> ''",
    })) {
      for (const partner of partners) {
        // Both sides go through canon, here and in listOf; a code compared as it is spelled could
        // miss its entry.
        const code = canon(partner.code);
        const listed = targets.get(code);
        if (listed === undefined) continue;
        // Noted before the balance is looked at, so it holds settled partners too. It is a set of
        // codes: a partner with several rows counts once.
        found.add(code);
        const balance = round2(partner.balance);
        // Up to 0.50 either way passes as settled, and 0.51 is open. Each row is judged alone, so
        // balances of one partner on two accounts do not offset each other.
        if (Math.abs(balance) > 0.5)
          open.push({ ...partner, name: partner.name || listed, kind, word, balance });
      }
    }
  }
  // Sorts a copy, so the details keep the order of reading. With no open rows this is undefined,
  // which leaves the report without findings.
  const [largest] = open.toSorted((one, other) => Math.abs(other.balance) - Math.abs(one.balance));
  // The amount found adds absolute balances: 300 debit and 200 credit make 500, not 100.
  report(run, zeroBalanceRules['PSZ-001'], {
    findings: largest && {
      title:
        `${counted(open.length, 'partener definit', 'parteneri definiți')} cu sold zero ` +
        `${open.length === 1 ? 'are' : 'au'} sold final nenul`,
      details:
        open.slice(0, 10).map(inWords).join(' | ') +
        '. Acești parteneri sunt definiți în Setări ca „sold obligatoriu zero la final de lună" ' +
        '(ex. procesatori de plăți) — un sold rămas indică încasări/plăți nedecontate sau înregistrări lipsă. ' +
        'Verificați decontările.',
      expected: 0,
      found: open.reduce((total, { balance }) => total + Math.abs(balance), 0),
      subject: { kind: largest.kind, code: largest.id },
    },
    allClear: found.size > 0 && {
      details:
        found.size === 1
          ? '1 partener din lista dvs. a fost găsit în acest import și are sold final zero.'
          : `${counted(found.size, 'partener', 'parteneri')} din lista dvs. au fost găsiți în acest import și toți au ` +
            'sold final zero.',
    },
  });
}

/**
 * The table and id values are put into the statement as they stand, so they must match the schema.
 * Suppliers are read before customers.
 */
const kinds = [
  { table: 'suppliers', id: 'supplier_id', kind: 'supplier', word: 'furnizor' },
  { table: 'customers', id: 'customer_id', kind: 'customer', word: 'client' },
] as const;

interface PartnerRow {
  id: string;
  name: string | null;
  code: string;
  account: string | null;
  /**
   * Debit less credit: above zero the partner's account is in debit, below zero in credit.
   */
  balance: number;
}

interface OpenBalance extends PartnerRow {
  kind: 'supplier' | 'customer';
  word: string;
}

/** The user's partners: what he calls them, under the code that all their spellings share. */
async function listOf({ db, importId }: Run): Promise<Map<string, string>> {
  const listed = await db.all<{ cui: string; denumire: string | null }>(
    `SELECT cui, denumire FROM parteneri_sold_zero
     WHERE user_id = (SELECT user_id FROM imports WHERE id = ?) ORDER BY id`,
    [importId],
  );
  // Where two entries share a canonical code, the one with the higher id gives the name. An empty
  // or null name falls back to the code as typed, so a listed partner never maps to an empty name
  // unless both are empty.
  return new Map(listed.map(({ cui, denumire }) => [canon(cui), denumire || cui]));
}

/**
 * The side is told by the sign and the amount shown without it: -120 reads "creditor 120". Zero
 * cannot come here, as only balances beyond 0.5 are collected.
 */
function inWords({ name, word, account, balance }: OpenBalance): string {
  const side = balance > 0 ? 'debitor' : 'creditor';
  return markup`${name} (${word}${optional(', cont ', account)}): sold final ${side} ${Math.abs(balance)} RON`;
}
