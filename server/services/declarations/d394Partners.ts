import { extractCui } from '../../../contract/companyCodes.ts';
import type { DeclarationOperation } from '../../../contract/declarations.ts';
import { placesFor } from '../../base/work/background.ts';
import { getDatabase } from '../../config/database.ts';
import { round2 } from '../../utils/money.ts';
import { slices } from '../books/slices.ts';
import { inSlices } from '../books/views/slices.ts';
import { named } from '../corelatii/texts.ts';
import { NameList } from './checkTexts.ts';

/** A Romanian company that a D394 names, with what was declared of it. */
export interface DeclaredPartner {
  /** Digits; the same company with and without "RO" is one partner. */
  cui: string;
  name: string;
  role: string;
  /** Its operations, added up by type and kind of partner. */
  tallies: Tally[];
  total: Volume;
}

export interface Volume {
  count: number;
  base: number;
  vat: number;
}

interface Tally extends Volume {
  type: string;
  /** 1 for VAT payers, 2 for others. */
  partnerType: number;
}

/** The partners who can be looked up, in the order of the file, and those who should be but have no company's code. */
export interface DeclaredPartners {
  count: number;
  /** How many operations there are at all. */
  operations: number;
  withoutCode: NameList;
  /** Some thousand at a time, and as often as they are needed: a large shop declares half a million. */
  slices: () => AsyncGenerator<DeclaredPartner[]>;
}

/** One after the other: until all are told apart, their codes are in memory. */
export const partnersOf = (importId: number) => listing.use(() => listPartners(importId));

const listing = placesFor(1);

async function listPartners(importId: number): Promise<DeclaredPartners> {
  const places = new Map<string, number>();
  /** The operations of each slice, by their ids. */
  const parts: number[][] = [];
  const unknown = new Set<string>();
  const withoutCode = new NameList();
  let operations = 0;
  for await (const rows of slices<DeclarationOperation>(importId, {
    select: 'id, tip_partener, cui_partener, den_partener',
    from: 'd394_operatiuni',
  })) {
    operations += rows.length;
    for (const row of rows) {
      const cui = codeOf(row);
      if (cui) {
        const place = places.get(cui) ?? places.size;
        places.set(cui, place);
        (parts[Math.floor(place / partnersAtOnce)] ??= []).push(row.id);
      } else if (Number(row.tip_partener) === 1 && !isOutsideRegister(row.cui_partener ?? '')) {
        const name = named(row.den_partener, row.cui_partener || 'fără cod');
        if (!unknown.has(name)) withoutCode.add(name);
        unknown.add(name);
      }
    }
  }
  return {
    count: places.size,
    operations,
    withoutCode,
    async *slices() {
      for (const ids of parts) yield await readPartners(ids);
    },
  };
}

const partnersAtOnce = 5000;

async function readPartners(ids: number[]): Promise<DeclaredPartner[]> {
  const partners = new Map<string, Omit<DeclaredPartner, 'role' | 'total'>>();
  const operations = inSlices(Int32Array.from(ids), (these, part) =>
    getDatabase().all<DeclarationOperation>(
      `SELECT tip, tip_partener, cui_partener, den_partener, baza, tva FROM d394_operatiuni WHERE id ${these} ORDER BY id`,
      part,
    ),
  );
  for await (const rows of operations) {
    for (const row of rows) {
      const cui = codeOf(row) ?? '';
      const partnerType = Number(row.tip_partener);
      let partner = partners.get(cui);
      if (!partner) partners.set(cui, (partner = { cui, name: row.den_partener ?? '', tallies: [] }));
      let tally = partner.tallies.find((one) => one.type === row.tip && one.partnerType === partnerType);
      if (!tally) {
        partner.tallies.push((tally = { type: row.tip, partnerType, count: 0, base: 0, vat: 0 }));
      }
      tally.count += 1;
      tally.base += row.baza ?? 0;
      tally.vat += row.tva ?? 0;
    }
  }
  return Array.from(partners.values(), (partner) => {
    const types = partner.tallies.map(({ type }) => type);
    return { ...partner, role: roleOf(types), total: volumeOf(partner.tallies) };
  });
}

/** Null for persons, foreign companies and whatever else is no Romanian company's code. */
function codeOf({ tip_partener, cui_partener }: DeclarationOperation): string | null {
  const partnerType = Number(tip_partener);
  return partnerType === 3 || partnerType === 4 ? null : extractCui(cui_partener ?? '');
}

export function volumeOf(tallies: readonly Tally[], counts: (tally: Tally) => boolean = () => true): Volume {
  const sum = { count: 0, base: 0, vat: 0 };
  for (const tally of tallies.filter(counts)) {
    sum.count += tally.count;
    sum.base += tally.base;
    sum.vat += tally.vat;
  }
  return { count: sum.count, base: round2(sum.base), vat: round2(sum.vat) };
}

/** Persons and foreign companies are not in the tax authority's register. */
function isOutsideRegister(written: string): boolean {
  return /^(\d{13}$|ID-|(?!RO)[A-Z]{2}[A-Z]?\d)/i.test(written.trim());
}

const ofSuppliers = ['A', 'AI', 'N', 'AS', 'C'];
const ofCustomers = ['L', 'V', 'LS'];

function roleOf(types: string[]): string {
  const roles = [
    ...(types.some((type) => ofSuppliers.includes(type)) ? ['Furnizor'] : []),
    ...(types.some((type) => ofCustomers.includes(type)) ? ['Client'] : []),
  ];
  return roles.join(' / ') || '-';
}
