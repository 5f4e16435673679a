import { cuiCanonic } from './companyCodes.ts';
import { contentNames, kindOf } from './fileContents.ts';
import type { ClassifiedFile, CompanionType } from './uploads.ts';

/** Whose a file is, and of which month. */
type Filing = Pick<ClassifiedFile, 'cui' | 'luna' | 'an'>;

/**
 * Why a declaration does not go with an audit file; nothing when both are of one company and period.
 * The upload page warns of it, the server refuses. `noCode` stands for a code that a file does not give.
 */
export function filingDifferences(
  audit: Filing & { header_comment?: string | null },
  { tip, cui, luna, an }: Filing & { tip: CompanionType },
  fileName: string,
  noCode: string,
): string[] {
  const differences: string[] = [];
  const kind = kindOf({ header_comment: audit.header_comment ?? null });
  if (kind !== 'books') {
    differences.push(
      `Fișierul SAF-T cuprinde numai ${contentNames[kind]}: ${tip} (${fileName}) se compară cu declarația lunară sau trimestrială.`,
    );
  }
  const [expected, found] = [cuiCanonic(audit.cui) || noCode, cuiCanonic(cui) || noCode];
  if (found !== expected) {
    differences.push(`CIF diferit: SAF-T are ${expected}, ${tip} (${fileName}) are ${found}.`);
  }
  if (tip === 'D390') {
    if (an !== audit.an) differences.push(`An diferit: SAF-T ${audit.an || '?'}, D390 ${an || '?'}.`);
  } else if (an !== audit.an || luna !== audit.luna) {
    const period = (filing: Omit<Filing, 'cui'>) => `${filing.luna || '?'}/${filing.an || '?'}`;
    differences.push(`Perioadă diferită: SAF-T ${period(audit)}, ${tip} ${period({ luna, an })}.`);
  }
  return differences;
}
