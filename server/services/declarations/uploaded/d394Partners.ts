import { extractCui } from '../../../../contract/companyCodes.ts';
import type { DeclarationOperation } from '../../../../contract/declarations.ts';
import { round2 } from '../../../utils/money.ts';
import { named } from '../../corelatii/texts.ts';
import { NameList } from './checkTexts.ts';
import { slicesByPartner, type Operations } from './partnerSlices.ts';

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
  /** Some thousand at a time, and as often as they are needed. */
  slices: () => AsyncGenerator<DeclaredPartner[]>;
}

export async function partnersOf(importId: number): Promise<DeclaredPartners> {
  const unknown = new Set<string>();
  const withoutCode = new NameList();
  const { partners, operations, read } = await slicesByPartner(importId, (row) => {
    const code = codeOf(row);
    if (!code && Number(row.tip_partener) === 1 && !isOutsideRegister(row.cui_partener ?? '')) {
      const name = named(row.den_partener, row.cui_partener || 'fără cod');
      if (!unknown.has(name)) withoutCode.add(name);
      unknown.add(name);
    }
    return code;
  });
  return {
    count: partners,
    operations,
    withoutCode,
    async *slices() {
      for (const slice of read()) yield await addedUp(slice);
    },
  };
}

async function addedUp(operations: Operations): Promise<DeclaredPartner[]> {
  const partners = new Map<string, { cui: string; name: string; tallies: Map<string, Tally> }>();
  for await (const rows of operations) {
    for (const row of rows) {
      const cui = codeOf(row) ?? '';
      const partnerType = Number(row.tip_partener);
      let partner = partners.get(cui);
      if (!partner) partners.set(cui, (partner = { cui, name: row.den_partener ?? '', tallies: new Map() }));
      const key = `${partnerType} ${row.tip}`;
      let tally = partner.tallies.get(key);
      if (!tally) {
        partner.tallies.set(key, (tally = { type: row.tip, partnerType, count: 0, base: 0, vat: 0 }));
      }
      tally.count += 1;
      tally.base += row.baza ?? 0;
      tally.vat += row.tva ?? 0;
    }
  }
  return Array.from(partners.values(), ({ cui, name, tallies: ofPartner }) => {
    const tallies = [...ofPartner.values()];
    return { cui, name, role: roleOf(tallies.map(({ type }) => type)), tallies, total: volumeOf(tallies) };
  });
}

/** Null for persons, foreign companies and whatever else is no Romanian company's code. */
function codeOf({
  tip_partener,
  cui_partener,
}: Pick<DeclarationOperation, 'tip_partener' | 'cui_partener'>): string | null {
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
