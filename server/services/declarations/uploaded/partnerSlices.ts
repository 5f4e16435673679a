import type { DeclarationOperation } from '../../../../contract/declarations.ts';
import { placesFor } from '../../../base/work/placesFor.ts';
import { getDatabase } from '../../../config/database.ts';
import { slices } from '../../books/slices.ts';
import { inSlices } from '../../books/views/slices.ts';

type Operation = Pick<DeclarationOperation, 'tip_partener' | 'cui_partener' | 'den_partener'>;

/** The operations of a declaration by partner: a large shop declares half a million. */
export interface PartnerSlices {
  /** How many partners there are, and how many operations, also those without one. */
  partners: number;
  operations: number;
  /** Those of some thousand partners at a time, in the order in which the file names them, as often as they are needed. */
  read: () => Iterable<Operations>;
}

/** A few partners may have a million. */
export type Operations = AsyncIterable<DeclarationOperation[]>;

/** `codeOf` hears of every operation, and tells by what its partner is known: null where it has none. */
export const slicesByPartner = (importId: number, codeOf: (operation: Operation) => string | null) =>
  listing.use(() => listPartners(importId, codeOf));

/** Until all are told apart, their codes are in memory. */
const listing = placesFor(1);

async function listPartners(
  importId: number,
  codeOf: (operation: Operation) => string | null,
): Promise<PartnerSlices> {
  const places = new Map<string, number>();
  /** Of each slice the operations, by their ids. */
  const parts: number[][] = [];
  let operations = 0;
  for await (const rows of slices<Operation & { id: number }>(importId, {
    select: 'id, tip_partener, cui_partener, den_partener',
    from: 'd394_operatiuni',
  })) {
    operations += rows.length;
    for (const row of rows) {
      const code = codeOf(row);
      if (code === null) continue;
      const place = places.get(code) ?? places.size;
      places.set(code, place);
      (parts[Math.floor(place / partnersAtOnce)] ??= []).push(row.id);
    }
  }
  return {
    partners: places.size,
    operations,
    *read() {
      for (const ids of parts) yield operationsOf(ids);
    },
  };
}

const partnersAtOnce = 5000;

function operationsOf(ids: number[]): Operations {
  return inSlices(Int32Array.from(ids), (these, part) =>
    getDatabase().all<DeclarationOperation>(
      `SELECT tip, tip_partener, cui_partener, den_partener, baza, tva FROM d394_operatiuni
       WHERE id ${these} ORDER BY id`,
      part,
    ),
  );
}
