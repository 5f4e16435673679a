/*
 * Adds up finished operations into the figures that stand beside them in the declaration: by kind
 * of partner and rate, by rate alone, by number of partners, and overall. The functions keep no
 * state and leave the operations as they are; totalsOf builds on partnersByKind, and the sums of
 * operations go through sumsOf. Since they start from amounts already rounded per row, the
 * summaries agree with the rows.
 */
import { bunOf, type D394PartnerKind, type D394Type } from '../../../../contract/d394Form.ts';
import {
  partnersIn,
  type D394Operation,
  type D394Rates,
  type D394RateSummary,
  type D394Totals,
} from '../../../../contract/generatedDeclarations.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { sumOf } from '../../../utils/money.ts';

/** What the rows of a D394 come to, as its summaries and its control sum have it. */

/** By kind of partner and rate, and purchases from who is not registered by their document, too. */
export function byPartnerAndRate(operations: readonly D394Operation[]): D394Rates[] {
  // Only partners of kind 2 at rate 0 are split by document, and one without tip_document counts
  // as document 1. Such a row with document 2 is grouped under "2 0 2".
  const documentOf = ({ tip_partener, cota, tip_document = 1 }: D394Operation) =>
    tip_partener === 2 && cota === 0 ? tip_document : undefined;
  const groups = groupedBy([...operations], (one) => [one.tip_partener, one.cota, documentOf(one)].join(' '));
  return [...groups.values()].flatMap((group) => {
    const [first] = group;
    if (!first) return [];
    const document_N = documentOf(first);
    const summary: D394Rates = {
      tip_partener: first.tip_partener,
      cota: first.cota,
      ...(document_N !== undefined && { document_N }),
      sume: {},
      bunuri: {},
    };
    for (const [tip, ofType] of groupedBy(group, ({ tip }) => tip)) summary.sume[tip] = sumsOf(ofType);
    for (const { codPR, nrFact, baza, tva } of group.flatMap(({ bunuri = [] }) => bunuri)) {
      // Goods without a chosen code cannot be put in a group; their amounts still count in the
      // sums by type above.
      if (codPR === '') continue;
      // Several codes may lead to the same group, so the entry is made once and then added to.
      const sum = (summary.bunuri[bunOf(codPR)] ??= { nr: 0, baza: 0, tva: 0 });
      sum.nr += nrFact;
      sum.baza += baza;
      sum.tva += tva;
    }
    return summary;
  });
}

/** By rate alone, of all partners. */
export function byRate(operations: readonly D394Operation[]): D394RateSummary[] {
  const taxed = groupedBy(
    operations.filter(({ cota }) => cota > 0),
    ({ cota }) => cota,
  );
  return Array.from(taxed, ([cota, ofRate]) => {
    const of = (...tips: D394Type[]) => sumsOf(ofRate.filter(({ tip }) => tips.includes(tip)));
    // Purchases of type C are counted with A, while AI stays apart: 3 invoices of A and 2 of C
    // give nrFacturiA 5. Other types add nothing here.
    const [L, A, AI] = [of('L'), of('A', 'C'), of('AI')];
    return {
      cota,
      nrFacturiL: L.facturi,
      bazaL: L.baza,
      tvaL: L.tva,
      nrFacturiA: A.facturi,
      bazaA: A.baza,
      tvaA: A.tva,
      nrFacturiAI: AI.facturi,
      bazaAI: AI.baza,
      tvaAI: AI.tva,
    };
  }).sort((a, b) => b.cota - a.cota);
}

/**
 * Adding nrFact is right only while rows share no invoices, which is why invoiceCounts leaves a
 * shared one to a single row.
 */
function sumsOf(operations: D394Operation[]) {
  return {
    facturi: sumOf(operations, 'nrFact'),
    baza: sumOf(operations, 'baza'),
    tva: sumOf(operations, 'tva'),
  };
}

/** How many partners there are of each kind; of those who are not registered, how many rows. */
export function partnersByKind(operations: readonly D394Operation[]) {
  const ofKind = (kind: D394PartnerKind) => operations.filter(({ tip_partener }) => tip_partener === kind);
  // A partner with rows at two rates is one code and counts once. Kind 2 goes by rows instead, as
  // its nameless partners all have the same empty code.
  const count = (kind: D394PartnerKind) => new Set(ofKind(kind).map(({ cuiP }) => cuiP)).size;
  return { nrCui1: count(1), nrCui2: ofKind(2).length, nrCui3: count(3), nrCui4: count(4) };
}

export function totalsOf(operations: D394Operation[]): D394Totals {
  const of = (...tips: D394Type[]) => sumsOf(operations.filter(({ tip }) => tips.includes(tip)));
  const [sales, purchases] = [of('L'), of('A', 'AI', 'C')];
  // The control sum adds unlike things, partners and lei: 3 partners and a taxed base of 1000 give
  // 1003. Rows of other types than L, A, AI and C raise only the count of partners.
  const partners = Object.values(partnersByKind(operations)).reduce((sum, count) => sum + count, 0);
  const taxed = of('L', 'A', 'AI', 'C');
  return {
    totalOps: operations.length,
    totalPlata: partners + taxed.baza,
    totalTvaCol: sales.tva,
    totalTvaDed: purchases.tva,
    totalFacturiL: sales.facturi,
    totalFacturiA: purchases.facturi,
    totalBazaL: sales.baza,
    totalBazaA: purchases.baza,
    nrParteneri: partnersIn(operations),
  };
}
