import { canon } from '../../../../../contract/companyCodes.ts';
import { round2 } from '../../../../utils/money.ts';
import { riskRules } from '../../rules/risk.ts';
import { escaped, optional, report, type Run } from '../shared.ts';

/** PSZ-001: partners whom the user expects to be settled at the end of a month, such as payment processors. */
export async function verifyParteneriSoldZero(run: Run): Promise<void> {
  const targets = await listOf(run);
  if (targets.size === 0) return;
  const found = new Set<string>();
  const open: OpenBalance[] = [];
  for (const { table, kind } of kinds) {
    for await (const partners of run.books.slices<PartnerRow>({
      select: `name, registration_number AS code, account_id AS account,
        closing_debit_balance - closing_credit_balance AS balance`,
      from: table,
      where: "registration_number <> ''",
    })) {
      for (const partner of partners) {
        const code = canon(partner.code);
        const listed = targets.get(code);
        if (listed === undefined) continue;
        found.add(code);
        const balance = round2(partner.balance);
        if (Math.abs(balance) > 0.5) open.push({ ...partner, name: partner.name || listed, kind, balance });
      }
    }
  }
  report(run, riskRules['PSZ-001'], {
    findings: open.length > 0 && {
      title: `${open.length} parteneri definiți cu sold zero au sold final nenul`,
      details:
        open.slice(0, 10).map(inWords).join(' | ') +
        '. Acești parteneri sunt definiți în Setări ca „sold obligatoriu zero la final de lună" ' +
        '(ex. procesatori de plăți) — un sold rămas indică încasări/plăți nedecontate sau înregistrări lipsă. ' +
        'Verificați decontările.',
      expected: 0,
      found: open.reduce((total, { balance }) => total + Math.abs(balance), 0),
    },
    allClear: found.size > 0 && {
      details: `${found.size} parteneri din lista dvs. au fost găsiți în acest import și toți au sold final zero.`,
    },
  });
}

const kinds = [
  { table: 'suppliers', kind: 'furnizor' },
  { table: 'customers', kind: 'client' },
];

interface PartnerRow {
  name: string | null;
  code: string;
  account: string | null;
  balance: number;
}

interface OpenBalance extends PartnerRow {
  kind: string;
}

/** The user's partners: what he calls them, under the code that all their spellings share. */
async function listOf({ db, importId }: Run): Promise<Map<string, string>> {
  const listed = await db.all<{ cui: string; denumire: string | null }>(
    `SELECT cui, denumire FROM parteneri_sold_zero
     WHERE user_id = (SELECT user_id FROM imports WHERE id = ?) ORDER BY id`,
    [importId],
  );
  return new Map(listed.map(({ cui, denumire }) => [canon(cui), denumire || cui]));
}

function inWords({ name, kind, account, balance }: OpenBalance): string {
  const side = balance > 0 ? 'debitor' : 'creditor';
  return escaped`${name} (${kind}${optional(', cont ', account)}): sold final ${side} ${Math.abs(balance)} RON`;
}
