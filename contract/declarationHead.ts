import type { ClassifiedFile, DeclarationType } from './uploads.ts';
import { decodeXmlReferences } from './xmlReferences.ts';

export interface Month {
  year: number;
  month: number;
}

export interface DeclarationHead extends ClassifiedFile {
  /** Audit files only; `luna` and `an` are those of the closing month. */
  periodStart: Month | null;
  periodEnd: Month | null;
  /** Which file of its period an audit file is, and which part of it; empty where it does not say. */
  header_comment: string | null;
  segment_index: number | null;
  total_segments: number | null;
  /** The kind of period that a D394 or a D300 names. */
  tip_D394: string | null;
  tip_decont: string | null;
  /** The country whose schema an audit file follows; empty where it names none. */
  country: string;
}

/** Tells from the first page of a file's XML what it is, whose, and of which period. */
export function readDeclarationHead(text: string): DeclarationHead {
  const head = withoutComments(text);
  const tip = findType(head);
  const filed = { ...filedMonth(head), periodStart: null, periodEnd: null };
  const isAudit = tip === 'SAF-T';
  const segments = (element: string) =>
    isAudit ? wholeNumber(elementText(head, element, '(\\d+)\\s*<')) : null;
  return {
    tip,
    cui: findCompanyCode(head),
    ...(isAudit ? findAuditPeriod(head) : filed),
    denumire: findName(head, tip),
    header_comment: isAudit ? (elementText(head, 'HeaderComment', '([^\\s<][^<]*)<')?.trim() ?? null) : null,
    segment_index: segments('SegmentIndex'),
    total_segments: segments('TotalSegmentsInsequence'),
    tip_D394: attributeValue(head, 'tip_D394', '[^"]+'),
    tip_decont: attributeValue(head, 'tip_decont', '[^"]+'),
    country: isAudit ? countryOf(elementText(head, 'AuditFileCountry', '(\\w+)'), head) : '',
  };
}

/** Other countries have a standard audit file too, and name themselves in its header or its namespace. */
export function countryOf(named: string | null, rootTag: string): string {
  const [, ofNamespace = ''] = /StandardAuditFile-Tax[\w-]{0,50}:([A-Z]{2})(?![a-z])/i.exec(rootTag) ?? [];
  return (named || ofNamespace).toUpperCase();
}

/** The month that a declaration names in its attributes. */
export function filedMonth(text: string): Pick<ClassifiedFile, 'luna' | 'an'> {
  const head = withoutComments(text);
  const number = (names: string) => wholeNumber(attributeValue(head, names, '\\d+'));
  return { luna: number('luna'), an: number('an|an_r') };
}

function withoutComments(text: string): string {
  return text.replace(/<!--[\s\S]*?-->/g, '');
}

const elementsOf: [DeclarationType, RegExp][] = [
  ['SAF-T', /^(declaratie406|saft|AuditFile)$/i],
  ['D300', /^(declaratie300|decont)$/i],
  ['D394', /^declaratie394$/i],
  ['D390', /^declaratie390$/i],
];

/** The root element decides; a declaration wrapped into something else shows further down. */
function findType(head: string): DeclarationType | null {
  const names = Array.from(head.matchAll(/<(?:[\w-]+:)?([\w.-]+)/g), (element) => element[1] ?? '');
  const typeOf = (name = '') => elementsOf.find(([, pattern]) => pattern.test(name))?.[0];
  const root = typeOf(names[0]);
  if (root) return root;
  if (/\sxmlns(?::[\w-]+)?\s*=\s*"mfp:anaf:dgti:d406/i.test(head)) return 'SAF-T';
  return elementsOf.find(([type]) => names.some((name) => typeOf(name) === type))?.[0] ?? null;
}

function findCompanyCode(head: string): string | null {
  const attribute = /(?<![\w:.-])(?:cui|cui_pi[a-z]?)\s*=\s*"(?:RO)?(\d+)"/i.exec(head);
  if (attribute?.[1]) return attribute[1];
  // With "RO 123" passed over, the code of the first partner would be taken.
  return elementText(head, 'RegistrationNumber', '(?:RO\\s*)?(\\d+)', 'i');
}

/** A quarter or any longer period counts as its closing month, under which it is filed. */
function findAuditPeriod(head: string): Pick<DeclarationHead, 'luna' | 'an' | 'periodStart' | 'periodEnd'> {
  const start = selectionMonth(head, 'SelectionStartDate');
  const end = selectionMonth(head, 'SelectionEndDate');
  if (start) return { luna: end?.month ?? null, an: (end ?? start).year, periodStart: start, periodEnd: end };

  const number = (element: string, digits: string) =>
    wholeNumber(elementText(head, element, `(${digits})\\s*<`, 'i'));
  const [month, year] = [number('PeriodStart', '\\d+'), number('PeriodStartYear', '\\d{4}')];
  const [endMonth, endYear] = [number('PeriodEnd', '\\d+'), number('PeriodEndYear', '\\d{4}')];
  const periodStart = month !== null && year !== null ? { year, month } : null;
  const hasEnd = endMonth !== null && endYear !== null;
  return {
    luna: hasEnd ? endMonth : year === null ? null : month,
    an: hasEnd ? endYear : year,
    periodStart,
    periodEnd: hasEnd ? { year: endYear, month: endMonth } : end,
  };
}

function selectionMonth(head: string, element: string): Month | null {
  const [year, month] = elementText(head, element, '(\\d{4}-\\d{2}-\\d{2})')?.split('-') ?? [];
  return year && month ? { year: Number(year), month: Number(month) } : null;
}

function findName(head: string, tip: DeclarationType | null): string | null {
  if (tip === null) return null;
  const name =
    tip === 'SAF-T'
      ? /<(?:[\w-]+:)?Company>[\s\S]{0,1500}?<(?:[\w-]+:)?Name>([^<]+)/i.exec(head)?.[1]
      : (attributeValue(head, 'den', '[^"]+') ??
        attributeValue(head, 'den_decl', '[^"]+') ??
        attributeValue(head, 'denumire', '[^"]+'));
  return name === undefined || name === null ? null : decodeXmlReferences(name.trim());
}

function attributeValue(head: string, names: string, value: string): string | null {
  const attribute = new RegExp(`(?<![\\w:.-])(?:${names})\\s*=\\s*"(${value})"`, 'i');
  return attribute.exec(head)?.[1] ?? null;
}

/** The part in parentheses of the first such element whose text begins with the pattern. */
function elementText(head: string, name: string, pattern: string, flags = ''): string | null {
  return new RegExp(`<(?:[\\w-]+:)?${name}>\\s*${pattern}`, flags).exec(head)?.[1] ?? null;
}

function wholeNumber(digits: string | null): number | null {
  const number = digits === null ? Number.NaN : Number(digits);
  return Number.isSafeInteger(number) ? number : null;
}
