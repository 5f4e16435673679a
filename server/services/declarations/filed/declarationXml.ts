import { cuiCanonic, isValidRoCui } from '../../../../contract/companyCodes.ts';
import type { D390FormData } from '../../../../contract/generatedDeclarations.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { escapeXml } from '../../../base/documents/workbookStyles.ts';

/** "D390_12345674_2025_3.xml", by the month under which it is filed. */
export function xmlFilename(
  prefix: 'D390' | 'D394',
  file: ImportRow,
  { luna, an }: Pick<D390FormData, 'luna' | 'an'> = {},
): string {
  const code = cuiCanonic(file.cui).replace(/[^A-Za-z0-9]/g, '');
  const numberOf = (written: string | number | undefined) => Number(written) || null;
  return `${prefix}_${code}_${numberOf(an) ?? file.period_end_year ?? ''}_${numberOf(luna) ?? file.period_end ?? ''}.xml`;
}

/** No declaration is taken under a wrong code: what to say of an import that has one, else null. */
export function wrongCodeOf({ cui }: ImportRow): string | null {
  return isValidRoCui(cui) ? null : `Codul fiscal al firmei din fișierul SAF-T, „${cui ?? ''}”, este greșit.`;
}

/** What is undefined is left out. */
type Attributes = Record<string, string | number | undefined>;

export function document(root: string, attributes: Attributes, elements: string[]): string {
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    `<${root}${written(attributes)}>`,
    ...elements,
    `</${root}>`,
  ].join('\n');
}

export function element(name: string, attributes: Attributes, children: string[] = []): string {
  const opening = `  <${name}${written(attributes)}`;
  if (children.length === 0) return `${opening}/>`;
  return [`${opening}>`, ...children.map((child) => `  ${child}`), `  </${name}>`].join('\n');
}

function written(attributes: Attributes): string {
  return Object.entries(attributes)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => ` ${name}="${escapeXml(String(value).replace(notInXml, ''))}"`)
    .join('');
}

/** Characters that no XML file may hold, not even as references. */
const notInXml = /[^\t\n\r\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/gu;
