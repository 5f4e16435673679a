import { extractCui } from '../../../contract/companyCodes.ts';
import type { DeclarationOperation } from '../../../contract/declarations.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { slicesOf } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import { named } from '../corelatii/texts.ts';
import { slices } from '../books/slices.ts';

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

/**
 * The partners who can be looked up, in the order of the file, those who should be but have no company's code, and how
 * many operations there are at all.
 */
export async function readPartners(importId: number) {
  const partners = new Map<string, Omit<DeclaredPartner, 'role' | 'total'>>();
  const withoutCode = new Set<string>();
  let operations = 0;
  for await (const rows of slices<DeclarationOperation>(importId, {
    select: 'tip, tip_partener, cui_partener, den_partener, baza, tva',
    from: 'd394_operatiuni',
  })) {
    operations += rows.length;
    for (const row of rows) {
      const partnerType = Number(row.tip_partener);
      const cui = partnerType === 3 || partnerType === 4 ? null : extractCui(row.cui_partener ?? '');
      if (!cui) {
        if (partnerType === 1 && !isOutsideRegister(row.cui_partener ?? '')) {
          withoutCode.add(named(row.den_partener, row.cui_partener || 'fără cod'));
        }
        continue;
      }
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
  const complete: DeclaredPartner[] = [];
  for (const slice of slicesOf([...partners.values()], 5000)) {
    for (const partner of slice) {
      const types = partner.tallies.map(({ type }) => type);
      complete.push({ ...partner, role: roleOf(types), total: volumeOf(partner.tallies) });
    }
    await turnOfEventLoop();
  }
  return { operations, partners: complete, withoutCode: [...withoutCode] };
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
