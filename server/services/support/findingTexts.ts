/*
 * Gathers from the result rows of one finding type what the stored counts cannot give: legal
 * references, a subtotal by kind of account, and the partners met at several firms. The generator
 * findingsOf turns the counts into ranges of import ids and yields the rows of one query at a
 * time; findingTexts folds them into sets and counters and lets the rows go. A row with facts is
 * read as JSON, and one without them goes through inWords, which looks for known wording. Partners
 * gather under their canonical code until toldPartners names those of two or more firms and merely
 * counts the rest.
 */
import { canon } from '../../../contract/companyCodes.ts';
import type { FindingTypeDetail } from '../../../contract/findingStatistics.ts';
import type { ResultFacts } from '../../../contract/results.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { getDatabase } from '../../config/database.ts';
import { currentResults } from '../../migrate/imports.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { textOfHtml } from '../../utils/html.ts';
import { placeholders } from '../../utils/lists.ts';
import type { StoredCount } from './findingStatistics.ts';

/** None for imports that were not asked for. */
type FirmOf = (importId: number) => string | undefined;

/** What only the results themselves tell of a type; their texts name partners and amounts, so no text leaves. */
export async function findingTexts(
  code: string,
  counts: StoredCount[],
  firmOf: FirmOf,
): Promise<Pick<FindingTypeDetail, 'referinte' | 'subtotal' | 'parteneri'>> {
  // A code without an entry leaves kinds undefined and buckets empty, which ends in a null
  // subtotal.
  const kinds = subtotals[code];
  // Buckets stand in the order of kinds.of: the index found for a row below and the index used
  // when the answer is built must mean the same kind.
  const buckets = kinds?.of.map(() => ({ found: 0, firms: new Set<string>() })) ?? [];
  const partners = code === 'ONRC-001' ? new Map<string, Partner>() : null;
  const laws = new Set<string>();

  for await (const findings of findingsOf(code, counts)) {
    for (const { import_id, detalii, facts, referinta_legala } of findings) {
      const firm = firmOf(import_id);
      // A query covers a whole range of import ids, so rows of imports that were not asked for can
      // come along; they must not reach the counters.
      if (firm === undefined) continue;
      if (referinta_legala) laws.add(referinta_legala);
      const { account, partner } = facts ? (JSON.parse(facts) as ResultFacts) : inWords(code, detalii ?? '');
      // Without an account or a matching prefix the index is -1, buckets[-1] is undefined, and the
      // row counts in no bucket. For CNT-014 an account "4111" fails "401", matches "411" and
      // gives index 1.
      const kind = kinds?.of.findIndex(({ accounts }) => account?.startsWith(accounts)) ?? -1;
      const bucket = buckets[kind];
      if (bucket) {
        bucket.found += 1;
        bucket.firms.add(firm);
      }
      if (partners && partner) notePartner(partners, partner, firm);
    }
    // Where neither a subtotal nor partners are wanted, the first batch with a legal reference is
    // enough. Leaving the loop also closes the generator, so no further query runs.
    if (!kinds && !partners && laws.size > 0) break;
  }

  // One filled bucket is enough to show the subtotal, and the other is then listed with zeros.
  const isFound = buckets.some(({ found }) => found > 0);
  // A set keeps the order of insertion, so the six references are those met first.
  return {
    referinte: [...laws].slice(0, 6),
    subtotal:
      kinds && isFound
        ? {
            titlu: kinds.title,
            buckets: kinds.of.map(({ label: eticheta, kind: tip }, i) => ({
              eticheta,
              tip,
              aparitii: buckets[i]?.found ?? 0,
              firme: buckets[i]?.firms.size ?? 0,
            })),
          }
        : null,
    parteneri: partners && toldPartners([...partners.values()]),
  };
}

interface Subtotal {
  title: string;
  /** By the beginning of the account that the line is posted on. */
  of: { label: string; kind: 'ven' | 'chelt'; accounts: string }[];
}

/**
 * The first matching prefix wins, so a prefix that begins another one must stand after it.
 */
const subtotals: Partial<Record<string, Subtotal>> = {
  'CNT-017': {
    title: 'Subtotal pe tip de cont (TaxCode lipsă)',
    of: [
      { label: 'Venituri (7x)', kind: 'ven', accounts: '7' },
      { label: 'Cheltuieli (6x)', kind: 'chelt', accounts: '6' },
    ],
  },
  'CNT-014': {
    title: 'Subtotal pe tip de partener (cont 401/411 cu cod de taxă)',
    of: [
      { label: 'Furnizori (401)', kind: 'chelt', accounts: '401' },
      { label: 'Clienți (411)', kind: 'ven', accounts: '411' },
    ],
  },
};

/** What the sentences of older results tell. No wording is added here: a finding brings its facts. */
function inWords(code: string, details: string): ResultFacts {
  if (code === 'ONRC-001') {
    // "CUI 123 (Firma SRL, Cluj) …" gives the code "123" and the name "Firma SRL": the last part
    // after a comma is left out of the name.
    const [, cui, name = ''] = /^CUI (.+?) \((.*?)(?:, [^,()]*)?\) /.exec(details) ?? [];
    return cui ? { partner: { code: cui, name: textOfHtml(name) } } : {};
  }
  const found = older.find(({ code: of, sign }) => of === code && details.includes(sign));
  return found ? { account: found.account } : {};
}

/**
 * These accounts must begin with the prefixes in subtotals, or older rows would fall out of the
 * buckets.
 */
const older = [
  { code: 'CNT-017', sign: 'Contul de venituri', account: '7' },
  { code: 'CNT-017', sign: 'Contul de cheltuieli', account: '6' },
  { code: 'CNT-014', sign: '(401', account: '401' },
  { code: 'CNT-014', sign: '(411', account: '411' },
];

interface Partner {
  cif: string;
  denumire: string;
  firms: Set<string>;
  found: number;
}

/** Programs write one partner in many ways: the code tells who it is. */
function notePartner(
  partners: Map<string, Partner>,
  { code, name }: NonNullable<ResultFacts['partner']>,
  firm: string,
): void {
  const cif = canon(code);
  let partner = partners.get(cif);
  if (!partner) {
    // The name comes from the first finding met; later spellings under the same code change only
    // the counters.
    partner = { cif, denumire: decodeXmlReferences(name), firms: new Set(), found: 0 };
    partners.set(cif, partner);
  }
  partner.firms.add(firm);
  partner.found += 1;
}

/** Who is known to one firm alone is mostly a private person, and stays unnamed. */
function toldPartners(partners: Partner[]): FindingTypeDetail['parteneri'] {
  // More firms come first, and findings decide between equals: 3 firms with 4 findings stand
  // before 2 firms with 50.
  const systematic = partners
    .filter(({ firms }) => firms.size > 1)
    .sort((a, b) => b.firms.size - a.firms.size || b.found - a.found);
  // The remainder is taken before the list is cut: of 250 partners with 120 systematic ones, 100
  // are listed and la_o_firma is 130.
  return {
    sistematici: systematic
      .slice(0, 100)
      .map(({ cif, denumire, firms, found }) => ({ cif, denumire, firme: firms.size, aparitii: found })),
    la_o_firma: partners.length - systematic.length,
  };
}

interface Finding {
  import_id: number;
  detalii: string | null;
  facts: string | null;
  referinta_legala: string | null;
}

/** More than a thousand at once, import after import. */
async function* findingsOf(code: string, counts: StoredCount[]): AsyncGenerator<Finding[]> {
  const categories = [...new Set(counts.map(({ categorie }) => categorie))];
  // Sorting puts the counts of one import side by side and keeps the id ranges from overlapping,
  // so no row is read twice.
  const ordered = counts.toSorted((a, b) => a.import_id - b.import_id);
  let [first, size] = [0, 0];
  for (const [i, { import_id, results }] of ordered.entries()) {
    // Zero means that no range is open, so only the first import of a range sets its beginning.
    first ||= import_id;
    size += results;
    // An import can have several counts, and its range closes only after the last of them.
    // Otherwise rows gather until 1500 or the end: 900, 400 and 700 for imports 3, 5 and 8 make
    // one query from 3 to 8.
    if (ordered[i + 1]?.import_id === import_id || (size < 1500 && i < ordered.length - 1)) continue;
    // An empty code asks for rows without a rule. The condition and the parameter list must switch
    // together, or the placeholders no longer match the values.
    yield await getDatabase().all<Finding>(
      `SELECT import_id, detalii, facts, referinta_legala FROM ${currentResults}
       WHERE import_id BETWEEN ? AND ? AND status IN ('eroare', 'avertisment')
         AND categorie IN (${placeholders(categories)}) AND ${code ? 'cod_regula = ?' : 'cod_regula IS NULL'}`,
      [first, import_id, ...categories, ...(code ? [code] : [])],
    );
    await turnOfEventLoop();
    [first, size] = [0, 0];
  }
}
