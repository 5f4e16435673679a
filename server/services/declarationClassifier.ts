/*
 * Classifies an uploaded declaration from the beginning of its XML, which is either the file
 * itself or attached to a PDF. `openXml` supplies that beginning and a way to read the rest later;
 * regular expressions then pick out type, company code, period and name, without parsing the
 * document. The type is found first, since it decides where period and name are looked for. A
 * value that is not found becomes null, while an unsupported or unreadable format throws.
 */
import { extname } from 'node:path';
import type { ClassifiedFile, DeclarationType } from '../../contract/uploads.ts';
import { leadingWholeNumber } from '../utils/numbers.ts';
import { readXmlFile, xmlFileParts } from '../utils/xmlFile.ts';
import { decodeXmlReferences } from '../utils/xmlReferences.ts';
import { attachedXmlParts, extractXmlFromPdf, isPdf } from './pdfXmlExtractor.ts';

/**
 * `month` counts from 1, as the declarations write it: "2025-03-31" gives 3.
 */
export interface Month {
  year: number;
  month: number;
}

export interface ClassifiedDeclaration extends ClassifiedFile {
  originalName: string;
  /** Audit files only; `luna` and `an` are those of the closing month. */
  periodStart: Month | null;
  periodEnd: Month | null;
  /** The whole XML text, read from the file whenever it is asked for. */
  readonly xmlContent: Promise<string>;
}

/** Tells from the first page of a file's XML what it is, whose, and of which period. */
export async function classifyDeclaration(
  filePath: string,
  originalName: string,
): Promise<ClassifiedDeclaration> {
  const { head, read } = await openXml(filePath, originalName);
  // Elements and attributes inside comments must not be taken for the declaration's own.
  const declaration = head.replace(/<!--[\s\S]*?-->/g, '');
  const tip = findType(declaration);
  return {
    originalName,
    tip,
    cui: findCompanyCode(declaration),
    ...(tip === 'SAF-T' ? findAuditPeriod(declaration) : findMonth(declaration)),
    denumire: findName(declaration, tip),
    // A getter, so classifying keeps no full text in memory. Each access reads the file again, and
    // so does copying the object with a spread.
    get xmlContent() {
      return read();
    },
  };
}

/**
 * Counted in characters. Whatever stands further down cannot influence the classification.
 */
const headLength = 16_384;

/**
 * The extension of the given name decides, not that of the path on disk.
 */
async function openXml(filePath: string, name: string) {
  const extension = extname(name).toLowerCase();
  if (extension === '.xml') {
    return { head: await headOf(xmlFileParts(filePath)), read: async () => readXmlFile(filePath) };
  }
  if (extension !== '.pdf') throw new Error(`Format neacceptat: ${name}`);

  if (!isPdf(filePath)) throw new Error(`Fișierul ${name} nu este un PDF valid`);
  const head = await headOf(attachedXmlParts(filePath));
  if (head === '') throw new Error(`Nu s-a putut extrage XML din PDF-ul ${name}`);
  return { head, read: () => extractXmlFromPdf(filePath) };
}

/**
 * Returning from within the loop also closes the iterator, so no more of a large file is requested
 * than needed.
 */
async function headOf(parts: AsyncIterable<Iterable<string>>): Promise<string> {
  let head = '';
  for await (const pieces of parts) {
    for (const piece of pieces) {
      head += piece;
      if (head.length >= headLength) return head.slice(0, headLength);
    }
  }
  return head;
}

const elementsOf: [DeclarationType, RegExp][] = [
  ['SAF-T', /^(declaratie406|saft|AuditFile)$/i],
  ['D300', /^(declaratie300|decont)$/i],
  ['D394', /^declaratie394$/i],
  ['D390', /^declaratie390$/i],
];

/** The root element decides; a declaration wrapped into something else shows further down. */
function findType(head: string): DeclarationType | null {
  // Closing tags, `<?xml` and `<!DOCTYPE` do not match, so the first name is the root, without its
  // prefix: `<n:AuditFile>` gives "AuditFile".
  const names = Array.from(head.matchAll(/<(?:[\w-]+:)?([\w.-]+)/g), (element) => element[1] ?? '');
  const typeOf = (name = '') => elementsOf.find(([, pattern]) => pattern.test(name))?.[0];
  const root = typeOf(names[0]);
  if (root) return root;
  if (/\sxmlns(?::[\w-]+)?\s*=\s*"mfp:anaf:dgti:d406/i.test(head)) return 'SAF-T';
  // With several known elements inside a wrapper, the order of `elementsOf` decides, not their
  // place: D300 wins over a D394 that stands before it.
  return elementsOf.find(([type]) => names.some((name) => typeOf(name) === type))?.[0] ?? null;
}

function findCompanyCode(head: string): string | null {
  // The prefix "RO" is dropped, so "RO123456" and "123456" give the same code. Attributes take
  // precedence over the element below.
  const attribute = /(?<![\w:.-])(?:cui|cui_pi[a-z]?)\s*=\s*"(?:RO)?(\d+)"/i.exec(head);
  if (attribute?.[1]) return attribute[1];
  return elementText(head, 'RegistrationNumber', '(?:RO)?(\\d+)', 'i');
}

function findMonth(head: string) {
  const an = leadingWholeNumber(attributeValue(head, 'an|an_r', '\\d+'));
  const luna = leadingWholeNumber(attributeValue(head, 'luna', '\\d+'));
  return { luna, an, periodStart: null, periodEnd: null };
}

/** A quarter or any longer period counts as its closing month, under which it is filed. */
function findAuditPeriod(head: string) {
  const start = selectionMonth(head, 'SelectionStartDate');
  const end = selectionMonth(head, 'SelectionEndDate');
  // From 2025-01-01 to 2025-03-31 the result is month 3 of 2025. Without an end date the month
  // stays null and the year is that of the start.
  if (start) return { luna: end?.month ?? null, an: (end ?? start).year, periodStart: start, periodEnd: end };

  // The `<` after the digits demands that the number fill the element: a `PeriodStart` of
  // "2025-01-01" is not read as month 2025.
  const number = (element: string, digits: string) =>
    leadingWholeNumber(elementText(head, element, `(${digits})\\s*<`, 'i'));
  const [month, year] = [number('PeriodStart', '\\d+'), number('PeriodStartYear', '\\d{4}')];
  const [endMonth, endYear] = [number('PeriodEnd', '\\d+'), number('PeriodEndYear', '\\d{4}')];
  const periodStart = month !== null && year !== null ? { year, month } : null;
  const periodEnd = endMonth !== null && endYear !== null ? { year: endYear, month: endMonth } : end;
  const hasEnd = endMonth !== null && endYear !== null;
  // An end counts only with both month and year. Without it the start is used, and a month without
  // a year is dropped.
  return {
    luna: hasEnd ? endMonth : year === null ? null : month,
    an: hasEnd ? endYear : year,
    periodStart,
    periodEnd,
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

/**
 * `names` and `value` are pieces of a regular expression. The value must fill the quotes, and the
 * lookbehind keeps "an" from matching the end of a longer name such as "plan".
 */
function attributeValue(head: string, names: string, value: string): string | null {
  const attribute = new RegExp(`(?<![\\w:.-])(?:${names})\\s*=\\s*"(${value})"`, 'i');
  return attribute.exec(head)?.[1] ?? null;
}

/** The part in parentheses of the first such element whose text begins with the pattern. */
function elementText(head: string, name: string, pattern: string, flags = ''): string | null {
  // Matches only opening tags without attributes. The text need only begin with the pattern,
  // unless the pattern itself asks for what follows.
  return new RegExp(`<(?:[\\w-]+:)?${name}>\\s*${pattern}`, flags).exec(head)?.[1] ?? null;
}
