/*
 * Adds up, supplier by supplier, the A and AI purchases of a declaration and those booked in the
 * import, then marks the suppliers that the two sides put in different classes. Both sides add to
 * one map keyed by normalized company code, the declaration first. Rounding, classing and sorting
 * wait until both are in, since a class depends on the full sums. Without operations the booked
 * side still comes back, with a note.
 */
import { normCif } from '../../../../contract/companyCodes.ts';
import type {
  AiMismatchItem,
  AiMismatchResult,
  DeclarationHeader,
  VatClass,
} from '../../../../contract/comparisons.ts';
import { inTurns, sortedInTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import { openBooks } from '../../books/index.ts';
import { findImport } from '../../books/record.ts';
import { partnersOf } from '../booked/bookedPartners.ts';
import { bookedTypes, domesticTrade, scopeOfDeclaration } from '../booked/domesticTrade.ts';
import { monthsWithin } from '../coveredMonths.ts';
import { comparedRates } from './declarationComparison.ts';
import type { Operations } from './declaredOperations.ts';
import { notUploaded } from './partnerBreakdown.ts';
import { isImportOnCashVat } from './storedComparisons.ts';

/**
 * Suppliers whose purchases are declared as on cash VAT (AI) while the import's tax codes say that they are
 * not (A), or the other way round.
 */
export async function aiMismatchReport(
  importId: number,
  { header, operations }: { header: DeclarationHeader; operations: Operations | null },
  { mismatchOnly = false } = {},
): Promise<AiMismatchResult> {
  // Asked first, so that neither the operations nor the books are read for such a firm.
  if (await isImportOnCashVat(importId)) {
    const note =
      'Firma aplică TVA la încasare (TaxType=100040). Separarea A/AI din D394 nu mai e obligatorie pentru ' +
      'ANAF, deci raportul de încadrare nu este aplicabil.';
    return { items: [], summary: summaryOf([]), company_on_cash_vat: true, note };
  }
  const suppliers = new Map<string, AiMismatchItem>();
  await operations?.(({ tip, cui_partener, den_partener, nr_fact, baza, tva }) => {
    if (tip !== 'A' && tip !== 'AI') return;
    const supplier = supplierOf(cui_partener, den_partener);
    if (!supplier) return;
    // The keys are built from tip, and emptyItem has them for A and AI alone; any other type would
    // add to undefined and give NaN.
    supplier.d394[`${tip}_nr`] += nr_fact;
    supplier.d394[`${tip}_baza`] += baza;
    supplier.d394[`${tip}_tva`] += tva;
  });
  for (const { cif, partener, part, nr, base, vat } of await bookedPurchases(importId, operations, header)) {
    const supplier = supplierOf(cif, partener);
    if (!supplier) continue;
    supplier.saft[`${part}_nr`] += nr;
    supplier.saft[`${part}_baza`] += base;
    supplier.saft[`${part}_tva`] += vat;
  }
  const wanted: AiMismatchItem[] = [];
  await inTurns(suppliers.values(), (supplier) => {
    const item = classed(supplier);
    if (item.mismatch || !mismatchOnly) wanted.push(item);
  });
  // Mismatches come first; the size decides only between two items that are alike in this.
  const items = await sortedInTurns(
    wanted,
    (a, b) => Number(b.mismatch) - Number(a.mismatch) || sizeOf(b) - sizeOf(a),
  );
  // Counted from the returned items: with mismatchOnly, total_parteneri equals mismatch_count.
  const result = { items, summary: summaryOf(items), company_on_cash_vat: false };
  return operations ? result : { ...result, note: notUploaded };

  // Gives the one item that a supplier has for both sides. Codes that normCif makes equal share
  // it: the first spelling met stays as its cif, and the first name that is not empty as its
  // partener. Null for a code that normalizes to nothing, whose amounts the callers then leave
  // out.
  function supplierOf(cif: string, name: string): AiMismatchItem | null {
    const code = normCif(cif);
    if (code === '') return null;
    let supplier = suppliers.get(code);
    if (!supplier) suppliers.set(code, (supplier = emptyItem(cif)));
    supplier.partener ||= name;
    return supplier;
  }
}

async function bookedPurchases(importId: number, operations: Operations | null, header: DeclarationHeader) {
  const books = openBooks(importId);
  const file = await findImport(importId);
  const supplierOf = await partnersOf(books, 'purchase');
  const scope = await scopeOfDeclaration(operations, file && monthsWithin(file, 'D394', header));
  const types = bookedTypes(['A', 'AI'], scope);
  // Other types and rates outside comparedRates are dropped before summing. Of what bookedTypes
  // lets through, AI alone goes to the cashvat sums and the rest to the normal ones.
  return (await domesticTrade(books, 'purchase', scope))
    .filter(({ tip, cota }) => types.includes(tip) && comparedRates.includes(cota))
    .map(({ partner, tip, invoices, base, vat }) => ({
      ...supplierOf(partner),
      part: tip === 'AI' ? ('cashvat' as const) : ('normal' as const),
      nr: invoices.size,
      base,
      vat,
    }));
}

/**
 * Builds new objects for each supplier, because the sums are added to in place. The classes hold
 * until classed works them out.
 */
function emptyItem(cif: string): AiMismatchItem {
  return {
    cif,
    partener: '',
    decl_class: 'none',
    saft_class: 'none',
    mismatch: false,
    sugestie: '',
    d394: { A_nr: 0, A_baza: 0, A_tva: 0, AI_nr: 0, AI_baza: 0, AI_tva: 0 },
    saft: { normal_nr: 0, normal_baza: 0, normal_tva: 0, cashvat_nr: 0, cashvat_baza: 0, cashvat_tva: 0 },
  };
}

/**
 * Rounds the finished sums and classes the rounded ones, so a base of 0.996 becomes 1 and is no
 * longer "none". Returns a copy and leaves the item in the map as it was.
 */
function classed(item: AiMismatchItem): AiMismatchItem {
  const d394 = rounded(item.d394);
  const saft = rounded(item.saft);
  const decl_class = classOf(d394.A_baza, d394.AI_baza);
  const saft_class = classOf(saft.normal_baza, saft.cashvat_baza);
  // A supplier found on one side alone is no mismatch, but "mixed" against A or AI is one.
  const mismatch = decl_class !== 'none' && saft_class !== 'none' && decl_class !== saft_class;
  const sugestie = mismatch ? adviceFor(decl_class, saft_class) : '';
  const partener = item.partener || '(necunoscut)';
  return { ...item, partener, decl_class, saft_class, mismatch, sugestie, d394, saft };
}

function rounded<Key extends string>(amounts: Record<Key, number>): Record<Key, number> {
  const entries = Object.entries<number>(amounts).map(([key, amount]) => [key, round2(amount)]);
  return Object.fromEntries(entries) as Record<Key, number>;
}

/** Less than a leu is none. */
function classOf(ordinary: number, onCashVat: number): VatClass {
  // Absolute values, so that returned goods count too: -500 and 0.4 give A.
  const [isOrdinary, isOnCashVat] = [Math.abs(ordinary) >= 1, Math.abs(onCashVat) >= 1];
  if (isOrdinary && isOnCashVat) return 'mixed';
  return isOnCashVat ? 'AI' : isOrdinary ? 'A' : 'none';
}

/**
 * Expects two different classes, neither of them "none". After both checks for "mixed" one is A
 * and the other AI, so the booked one alone picks the text.
 */
function adviceFor(declared: VatClass, booked: VatClass): string {
  if (booked === 'mixed') {
    return 'SAF-T are atât coduri normale cât și cash-VAT pentru acest furnizor — verificați separat fiecare factură.';
  }
  if (declared === 'mixed') {
    return 'D394 declară atât A cât și AI; SAF-T arată o singură categorie. Verificați alocarea pe facturi.';
  }
  return booked === 'AI'
    ? 'D394: declarat ca A (normal). Codurile SAF-T (301305/301306/...) indică TVA la încasare → ar trebui declarat ca AI.'
    : 'D394: declarat ca AI (TVA la încasare). Codurile SAF-T sunt normale → ar trebui declarat ca A. Verificați dacă furnizorul mai era în RTVAI la data facturii.';
}

/**
 * Absolute bases keep a negative one from cancelling another: 1000 declared as A and -1000 booked
 * on cash VAT weigh 2000.
 */
function sizeOf({ d394, saft }: AiMismatchItem): number {
  const bases = [d394.A_baza, d394.AI_baza, saft.normal_baza, saft.cashvat_baza];
  return bases.reduce((sum, base) => sum + Math.abs(base), 0);
}

/**
 * The counts overlap and need not add up: "mixed" against A is in both mismatch_count and mixed,
 * while "mixed" on both sides is in mixed alone.
 */
function summaryOf(items: AiMismatchItem[]): AiMismatchResult['summary'] {
  const count = (counts: (item: AiMismatchItem) => boolean) => items.filter(counts).length;
  return {
    total_parteneri: items.length,
    mismatch_count: count(({ mismatch }) => mismatch),
    decl_a_saft_cashvat: count((item) => item.decl_class === 'A' && item.saft_class === 'AI'),
    decl_ai_saft_normal: count((item) => item.decl_class === 'AI' && item.saft_class === 'A'),
    mixed: count((item) => item.decl_class === 'mixed' || item.saft_class === 'mixed'),
  };
}
