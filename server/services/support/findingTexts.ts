import { canon } from '../../../contract/companyCodes.ts';
import type { FindingTypeDetail } from '../../../contract/findingStatistics.ts';
import { getDatabase } from '../../config/database.ts';
import { currentResults } from '../../migrate/imports.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { textOfHtml } from '../../utils/html.ts';
import { placeholders } from '../../utils/lists.ts';
import type { StoredCount } from './findingStatistics.ts';

type FirmOf = (importId: number) => string | undefined;

/** What only the results themselves tell of a type; their texts name partners and amounts, so no text leaves. */
export async function findingTexts(
  code: string,
  counts: StoredCount[],
  firmOf: FirmOf,
): Promise<Pick<FindingTypeDetail, 'referinte' | 'subtotal' | 'parteneri'>> {
  const kinds = subtotals[code];
  const buckets = kinds?.of.map(() => ({ found: 0, firms: new Set<string>() })) ?? [];
  const partners = code === 'ONRC-001' ? new Map<string, Partner>() : null;
  const laws = new Set<string>();

  for await (const findings of findingsOf(code, counts)) {
    for (const { import_id, detalii, referinta_legala } of findings) {
      if (referinta_legala) laws.add(referinta_legala);
      const firm = firmOf(import_id) ?? '';
      const kind = kinds?.of.findIndex(({ sign }) => detalii?.includes(sign)) ?? -1;
      const bucket = buckets[kind];
      if (bucket) {
        bucket.found += 1;
        bucket.firms.add(firm);
      }
      if (partners) notePartner(partners, detalii ?? '', firm);
    }
    if (!kinds && !partners && laws.size > 0) break;
  }

  const isFound = buckets.some(({ found }) => found > 0);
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
  /** `sign` stands in the details of those findings alone. */
  of: { label: string; kind: 'ven' | 'chelt'; sign: string }[];
}

const subtotals: Partial<Record<string, Subtotal>> = {
  'CNT-017': {
    title: 'Subtotal pe tip de cont (TaxCode lipsă)',
    of: [
      { label: 'Venituri (7x)', kind: 'ven', sign: 'Contul de venituri' },
      { label: 'Cheltuieli (6x)', kind: 'chelt', sign: 'Contul de cheltuieli' },
    ],
  },
  'CNT-014': {
    title: 'Subtotal pe tip de partener (cont 401/411 cu cod de taxă)',
    of: [
      { label: 'Furnizori (401)', kind: 'chelt', sign: '(401' },
      { label: 'Clienți (411)', kind: 'ven', sign: '(411' },
    ],
  },
};

interface Partner {
  cif: string;
  denumire: string;
  firms: Set<string>;
  found: number;
}

/** Programs write one partner in many ways: the code tells who it is. */
function notePartner(partners: Map<string, Partner>, details: string, firm: string): void {
  const [, code, name = ''] = /^CUI (.+?) \((.*?)(?:, [^,()]*)?\) /.exec(textOfHtml(details)) ?? [];
  if (!code) return;
  const cif = canon(code);
  const partner = partners.get(cif) ?? { cif, denumire: name, firms: new Set(), found: 0 };
  partners.set(cif, partner);
  partner.firms.add(firm);
  partner.found += 1;
}

/** Who is known to one firm alone is mostly a private person, and stays unnamed. */
function toldPartners(partners: Partner[]): FindingTypeDetail['parteneri'] {
  const systematic = partners
    .filter(({ firms }) => firms.size > 1)
    .sort((a, b) => b.firms.size - a.firms.size || b.found - a.found);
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
  referinta_legala: string | null;
}

/** Import by import, since that is how an index finds them; several small ones at once. */
async function* findingsOf(code: string, counts: StoredCount[]): AsyncGenerator<Finding[]> {
  const categories = [...new Set(counts.map(({ categorie }) => categorie))];
  const sizes = new Map<number, number>();
  for (const { import_id, results } of counts) sizes.set(import_id, (sizes.get(import_id) ?? 0) + results);
  let imports: number[] = [];
  let size = 0;
  for (const [importId, results] of sizes) {
    imports.push(importId);
    size += results;
    if (size < 2000 && imports.length < 200) continue;
    yield await read(imports);
    await turnOfEventLoop();
    [imports, size] = [[], 0];
  }
  if (imports.length > 0) yield await read(imports);

  function read(some: number[]) {
    return getDatabase().all<Finding>(
      `SELECT import_id, detalii, referinta_legala FROM ${currentResults}
       WHERE import_id IN (${placeholders(some)}) AND status IN ('eroare', 'avertisment')
         AND categorie IN (${placeholders(categories)}) AND ${code ? 'cod_regula = ?' : 'cod_regula IS NULL'}`,
      [...some, ...categories, ...(code ? [code] : [])],
    );
  }
}
