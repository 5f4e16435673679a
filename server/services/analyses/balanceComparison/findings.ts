/*
 * Puts the result of a balance comparison into Romanian sentences, each with a type that tells how
 * much it weighs. The differences arrive already tagged by the side on which the partner was
 * found, and the totals already rounded. One function after another adds its findings, in the
 * order in which they are to be read; apart from the verdict, each may add none. They share no
 * state, so a finding can be changed without touching the others.
 */
import type {
  BalanceComparison,
  BalanceDifference,
  ComparisonFinding,
} from '../../../../contract/balanceComparison.ts';
import { counted } from '../../../../contract/counts.ts';
import { fmtNum, round2 } from '../../../utils/money.ts';

/** What the differences say, in sentences: first the verdict, last the totals. */
export function analysisOf(
  differences: BalanceDifference[],
  totals: BalanceComparison['totals'],
  listsOpening: boolean,
): ComparisonFinding[] {
  // Only partners found on both sides go on to the check by size: for the others the difference is
  // their whole balance, and that is told by side already.
  return [
    verdict(differences),
    ...onOneSide(differences),
    ...onBothSides(differences.filter(({ _type }) => _type === 'diff')),
    ...besideLedger(totals),
    ...ofTotals(totals, listsOpening),
  ];
}

/**
 * Looks at the count alone, so it relies on the caller having dropped differences within the
 * tolerance.
 */
function verdict({ length }: BalanceDifference[]): ComparisonFinding {
  return length === 0
    ? { type: 'ok', text: 'Balanța analitică din Excel se potrivește perfect cu datele din SAF-T.' }
    : { type: 'warning', text: `${counted(length, 'diferență', 'diferențe')} între balanța Excel și SAF-T.` };
}

/**
 * The values of "only" must equal the tags that the comparison puts on its differences; a tag that
 * matches none would go unmentioned here.
 */
const sides = [
  {
    only: 'only_excel',
    where: 'Excel dar NU în SAF-T',
    causes: 'CIF diferit, partener omis din export SAF-T, cod fiscal greșit',
  },
  {
    only: 'only_saft',
    where: 'SAF-T dar NU în Excel',
    causes: 'partener omis din balanța contabilă, sold zero în contabilitate dar nenul în SAF-T',
  },
];

function onOneSide(differences: BalanceDifference[]): ComparisonFinding[] {
  return sides.flatMap(({ only, where, causes }) => {
    const partners = differences.filter(({ _type }) => _type === only);
    if (partners.length === 0) return [];
    // Seven partners give five names and the dots, five partners give five names without them.
    const named = partners.slice(0, 5).map(nameOf).join(', ') + (partners.length > 5 ? '...' : '');
    const text = `${counted(partners.length, 'partener', 'parteneri')} există în ${where} (${named}). Posibile cauze: ${causes}.`;
    return [{ type: 'info', text }];
  });
}

/**
 * Speaks of closing balances above 100 lei and of those up to 1 leu. What lies between is counted
 * in the verdict but gets no sentence of its own.
 */
function onBothSides(differences: BalanceDifference[]): ComparisonFinding[] {
  const findings: ComparisonFinding[] = [];
  const size = ({ diff_sf }: BalanceDifference) => Math.abs(diff_sf);
  // Sorted by size without the sign, so -250 comes before 120; the sentence then shows the sign
  // again. The filter has made a new array, so the caller's order stays.
  const large = differences.filter((one) => size(one) > 100).sort((a, b) => size(b) - size(a));
  const [largest] = large;
  if (largest) {
    findings.push({
      type: 'warning',
      text:
        `${counted(large.length, 'partener are', 'parteneri au')} diferențe semnificative de sold final (>100 lei). ` +
        `Cel mai mare: ${nameOf(largest)} cu diferență ${withSign(largest.diff_sf)} lei. ` +
        'Verificați înregistrările contabile ale acestor parteneri.',
    });
  }
  // Zero is left out because a partner may be here for his opening balance alone, and that is no
  // rounding of the closing one.
  const small = differences.filter((one) => size(one) > 0 && size(one) <= 1).length;
  if (small > 0) {
    const text = `${counted(small, 'partener are', 'parteneri au')} diferențe mici (≤1 leu) — probabil rotunjiri. Pot fi ignorate.`;
    findings.push({ type: 'hint', text });
  }
  return findings;
}

/** Which side agrees with the account's own balance, and so which is to be looked into. */
function besideLedger({
  excelTotalSF,
  saftTotalSF,
  balSF,
}: BalanceComparison['totals']): ComparisonFinding[] {
  // Without a balance of the account itself there is nothing to measure the two sides against.
  if (balSF === null) return [];
  const [byExcel, bySaft] = [round2(excelTotalSF - balSF), round2(saftTotalSF - balSF)];
  // Both bounds are strict: a difference of exactly 0.02 neither agrees nor differs, and so
  // supports none of the sentences below.
  const agrees = (difference: number) => Math.abs(difference) < 0.02;
  const differs = (difference: number) => Math.abs(difference) > 0.02;
  const [excel, saft, ledger] = [excelTotalSF, saftTotalSF, balSF].map(fmtNum);
  const finding = (text: string): ComparisonFinding[] => [{ type: 'important', text }];
  // With 1000 in the list, 1000 in the ledger and 950 in the import, byExcel is 0 and bySaft is
  // -50, so the import is named as the one to check.
  if (agrees(byExcel) && differs(bySaft)) {
    return finding(
      `Balanța Excel (${excel}) se potrivește cu soldul sintetic GL (${ledger}), dar SAF-T analitic (${saft}) nu. ` +
        `Diferența de ${fmtNum(bySaft)} lei provine din exportul SAF-T — verificați completitudinea fișierului SAF-T.`,
    );
  }
  if (agrees(bySaft) && differs(byExcel)) {
    return finding(
      `SAF-T analitic (${saft}) se potrivește cu soldul sintetic GL (${ledger}), dar balanța Excel (${excel}) ` +
        `diferă cu ${fmtNum(byExcel)} lei. Balanța din contabilitate pare să nu fie la zi — verificați dacă e ` +
        'generată pe aceeași perioadă.',
    );
  }
  // Ends here when both sides agree with the ledger, or when one of them lies right on the bound.
  if (!differs(byExcel) || !differs(bySaft)) return [];
  return finding(
    `Nici Excel (${excel}) nici SAF-T analitic (${saft}) nu se potrivesc cu soldul sintetic GL (${ledger}). ` +
      `Diferențele: Excel vs GL = ${fmtNum(byExcel)}, SAF-T vs GL = ${fmtNum(bySaft)}. ` +
      'Investigați posibile erori de export sau parteneri neincluși.',
  );
}

function ofTotals(totals: BalanceComparison['totals'], listsOpening: boolean): ComparisonFinding[] {
  const findings: ComparisonFinding[] = [];
  const closing = round2(totals.excelTotalSF - totals.saftTotalSF);
  const opening = round2(totals.excelTotalSI - totals.saftTotalSI);
  if (Math.abs(closing) > 0.02) {
    const weight =
      Math.abs(closing) < 10
        ? 'Diferența este mică și poate fi cauzată de rotunjiri.'
        : 'Diferența este semnificativă și necesită investigare.';
    const text = `Diferența totală sold final: Excel − SAF-T = ${withSign(closing)} lei. ${weight}`;
    findings.push({ type: 'summary', text });
  }
  if (Math.abs(opening) > 0.02) {
    const text = `Diferența totală sold inițial: Excel − SAF-T = ${withSign(opening)} lei.`;
    findings.push({ type: 'summary', text });
    // An opening total that differs is to be expected when the list gives no partner an opening
    // balance, so the hint follows that sentence only.
    if (!listsOpening) {
      const hint = 'Fișierul nu are solduri inițiale: diferențele de sold inițial nu arată o greșeală.';
      findings.push({ type: 'hint', text: hint });
    }
  }
  return findings;
}

const nameOf = ({ denumire, cif }: BalanceDifference) => denumire || cif;
const withSign = (amount: number) => (amount > 0 ? '+' : '') + fmtNum(amount);
