import { codPRsOf, type CodPR, type D394PartnerKind } from '../../../../contract/d394Form.ts';
import type { D394Goods, D394Operation } from '../../../../contract/generatedDeclarations.ts';
import { plainText } from '../../../../contract/searchText.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { addTo, groupedBy } from '../../../utils/lists.ts';
import { sumOf } from '../../../utils/money.ts';
import { soldLines, type Books, type InvoiceKind } from '../../books/index.ts';
import { wholeEitherWay as lei } from '../../statements/statementRows.ts';
import { withoutCode, writtenCode } from '../booked/uncodedVat.ts';
import type { InvoicedPart } from './d394InvoiceCounts.ts';

type Row = Pick<D394Operation, 'key' | 'tip' | 'tip_partener' | 'cota'> & {
  parts: InvoicedPart[];
};

interface Known {
  /** The class of the firm's own activity. */
  activity?: string;
  choices: Readonly<Record<string, string>>;
}

/** What rows are about, by their key: as the text of the invoices tells it, or the user has chosen. */
export async function goodsOf(
  books: Books,
  kind: InvoiceKind,
  rows: readonly Row[],
  { activity = '', choices }: Known,
): Promise<Map<string, D394Goods[]>> {
  if (rows.length === 0) return new Map();
  const rowsOf = new Map<string, Row[]>();
  const codes = new Set<string>();
  for (const row of rows) {
    for (const { code, invoices } of row.parts) {
      const written = writtenCode(code);
      for (const one of written ? [written] : withoutCode) codes.add(one);
      for (const invoice of invoices) addTo(rowsOf, `${invoice} ${written}`, row);
    }
  }
  const found: (Line & { row: Row })[] = [];
  for await (const lines of soldLines(books.importId, kind, { taxCodes: [...codes] })) {
    for (const { invoice, tax_code, description, account, amount, vat } of lines) {
      // Without a code a line tells by its VAT at which rate it is declared.
      const distance = ({ cota }: Row) => Math.abs(vat - (amount * cota) / 100);
      const rowsOfLine = rowsOf.get(`${invoice} ${writtenCode(tax_code)}`) ?? [];
      const [row] = rowsOfLine.toSorted((one, other) => distance(one) - distance(other));
      if (!row) continue;
      const codPR = proposedGoods(row.tip_partener, { description, account });
      found.push({ row, codPR, invoice, text: decodeXmlReferences(description ?? ''), amount, vat });
    }
  }
  if (collectsWaste(activity, found)) {
    for (const line of found) if (line.codPR === '34') line.codPR = '22';
  }
  return new Map(
    Array.from(
      groupedBy(found, ({ row }) => row),
      ([row, lines]) => [row.key, partsOf(row, lines, choices)],
    ),
  );
}

/** A scrap yard's slips say "Cupru" or "Carton". Where its activity doesn't tell, most of them do. */
function collectsWaste(activity: string, lines: (Line & { row: Row })[]): boolean {
  if (/^(38[12]\d|383[012]|46[78]7)$/.test(activity)) return true;
  const slips = groupedBy(
    lines.filter(({ row }) => row.tip === 'N'),
    ({ invoice }) => invoice,
  );
  const ofWaste = [...slips.values()].filter((slip) => slip.some(({ codPR }) => codPR === '22'));
  return ofWaste.length > slips.size / 2;
}

interface Line {
  codPR: CodPR | null;
  invoice: number | null;
  text: string;
  amount: number;
  vat: number;
}

function partsOf(row: Row, lines: Line[], choices: Readonly<Record<string, string>>): D394Goods[] {
  const named = new Set(lines.flatMap(({ codPR }) => codPR ?? []));
  // An advance that is taken off, or the transport, goes with what the partner's other lines name.
  const [only] = named.size === 1 ? named : [];
  const parts = groupedBy(lines, ({ codPR }) => codPR ?? only ?? '');
  const counted = new Set<string>();
  return Array.from(parts, ([proposed, ofPart]) => {
    const key = `${row.key} ${proposed || '?'}`;
    const chosen = codPRsOf(row.tip_partener).find((code) => code === choices[key]);
    const codPR = chosen ?? proposed;
    const [base, vat] = [sumOf(ofPart, 'amount'), sumOf(ofPart, 'vat')];
    const before = counted.size;
    for (const { invoice } of ofPart) counted.add(`${codPR} ${invoice}`);
    return {
      key,
      codPR,
      text: (ofPart.find(({ codPR }) => codPR === proposed) ?? ofPart[0])?.text ?? '',
      nrFact: counted.size - before,
      baza: lei(base),
      tva: row.tip === 'C' ? lei(vat || (base * row.cota) / 100) : 0,
    };
  });
}

/** What an invoice line is about: the goods that its text names, or null where it names none of those that the form lists. */
function proposedGoods(
  partner: D394PartnerKind,
  { description, account }: { description: string | null; account: string },
): CodPR | null {
  const text = plainText(description ?? '');
  const named = (partner === 1 ? [...farmedAndCollected, ...underReverseCharge] : farmedAndCollected).find(
    ([, words]) => words.test(text),
  );
  if (named) return named[0];
  if (partner === 1) return null;
  // What else is bought from persons is told by the account, as goods and services are.
  if (/\b(teren|lot de casa)/.test(text) || account.startsWith('211')) return '32';
  if (/\b(constructie|cladire|casa|apartament)\b/.test(text) || account.startsWith('212')) return '33';
  return /^(2|3|60)/.test(account) ? '34' : '35';
}

type Named = [code: CodPR, words: RegExp];

const farmedAndCollected: Named[] = [
  ['22', /\b(deseu|fier vechi|feroas|neferoas|maculatura|span (de|din)|resturi metal)/],
  ['23', /\b(cherestea|masa lemnoasa|lemn|busten|scandur|rumegus|talas)/],
  ['1001', /\bgrau/],
  ['1002', /\bsecar/],
  ['1003', /\b(orz|orzoaic)/],
  ['1004', /\bovaz/],
  ['1005', /\bporumb/],
  ['1201', /\bsoia/],
  ['1205', /\brapita/],
  ['120600', /\bflo(area|ii)[ -]soarelui/],
  ['121291', /\bsfecla/],
  ['10086000', /\btriticale/],
  ['120400', /\b(seminte de in\b|in oleaginos|in pentru ulei)/],
];

const underReverseCharge: Named[] = [
  ['24', /\bcertificate?.*\b(emisi|co2|gaze cu efect)/],
  ['26', /\bcertificate? verz?i/],
  ['36', /\bgaze? natural|\bgaz metan/],
  ['25', /\b(energie|electric)/],
  ['31', /\b(laptop|notebook|tablet|consol)/],
  ['29', /\b(telefon|smartphone|iphone)/],
  ['30', /\b(micro)?procesor|\bcpu\b|\bcircuite? integrat/],
  ['28', /\baur\b/],
  ['27', /\b(teren|constructi|cladir|apartament|hala|imobil|spatiu|casa)/],
];
