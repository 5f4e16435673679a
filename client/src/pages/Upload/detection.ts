import type { DeclarationType } from '../../../../contract/uploads.ts';
import { cuiCanonic } from '../../../../server/utils/companyCodes.ts';
import { decodeXmlReferences } from '../../../../server/utils/xmlReferences.ts';

/** What the first page of a file says of it; 0 and '' stand for what it does not say. */
export interface Detected {
  tip: DeclarationType | '';
  cif: string;
  luna: number;
  an: number;
  denumire: string;
}

/**
 * Reads enough of a chosen file to show at once what it is, however large it is. The server looks again
 * when the file arrives, and is the one to decide.
 */
export async function sniffDeclarationFile(file: File): Promise<Detected> {
  const text = await headOf(file).catch(() => '');
  const isPdf = /\.pdf$/i.test(file.name);
  // A form whose XML is compressed shows nothing of it.
  const xml = isPdf ? text.slice(Math.max(0, text.indexOf('<?xml'))) : text;
  const head = xml.replace(/<!--[\s\S]*?-->/g, '');
  const tip = findType(head) || (isPdf ? typeByName(file.name) : '');
  const month = { luna: attributeNumber(head, 'luna'), an: attributeNumber(head, 'an|an_r') };
  return {
    tip,
    cif: findCompanyCode(head),
    ...(tip === 'SAF-T' ? auditPeriod(head, month) : month),
    denumire: decodeXmlReferences(findName(head, tip).trim()),
  };
}

/** A browser keeps to a file as it was when it was chosen, and reads nothing once it has changed. */
export async function isUnchanged(file: File): Promise<boolean> {
  return file
    .slice(0, 1)
    .arrayBuffer()
    .then(() => true)
    .catch(() => false);
}

async function headOf(file: File): Promise<string> {
  const bytes = new Uint8Array(await file.slice(0, 65_536).arrayBuffer());
  const mark = `${bytes[0]} ${bytes[1]}`;
  const encoding = mark === '255 254' ? 'utf-16le' : mark === '254 255' ? 'utf-16be' : 'utf-8';
  return new TextDecoder(encoding).decode(bytes);
}

const types: { tip: DeclarationType; elements: string; fileName: RegExp }[] = [
  {
    tip: 'SAF-T',
    elements: 'declaratie406|saft|AuditFile',
    fileName: /(?<![a-z\d])d?406(?![a-z\d])|saf[-_]?t/,
  },
  { tip: 'D300', elements: 'declaratie300|decont', fileName: /(?<![a-z\d])d?300(?![a-z\d])|decont/ },
  { tip: 'D394', elements: 'declaratie394', fileName: /(?<![a-z\d])d?394(?![a-z\d])/ },
  { tip: 'D390', elements: 'declaratie390', fileName: /(?<![a-z\d])d?390(?![a-z\d])/ },
];

/** The root element decides; a declaration wrapped into something else shows further down. */
function findType(head: string): DeclarationType | '' {
  const typeOf = (text: string) =>
    types.find(({ elements }) => new RegExp(`<(?:[\\w-]+:)?(?:${elements})\\b`, 'i').test(text))?.tip;
  const root = /<[a-z][\w:.-]*/i.exec(head)?.[0] ?? '';
  if (typeOf(root)) return typeOf(root) ?? '';
  if (/\sxmlns(?::[\w-]+)?="mfp:anaf:dgti:d406/i.test(head)) return 'SAF-T';
  return typeOf(head) ?? '';
}

function typeByName(name: string): DeclarationType | '' {
  return types.find(({ fileName }) => fileName.test(name.toLowerCase()))?.tip ?? '';
}

function findCompanyCode(head: string): string {
  return cuiCanonic(
    attribute(head, 'cui|cui_pi[a-z]?', '(?:RO)?\\d+') || element(head, 'RegistrationNumber', '(?:RO)?\\d+'),
  );
}

/** A quarter or any longer period counts as its closing month, under which it is filed. */
function auditPeriod(head: string, month: { luna: number; an: number }) {
  const date = (name: string) => element(head, name, '\\d{4}-\\d{2}-\\d{2}', '').split('-').map(Number);
  const [startYear = 0, startMonth] = date('SelectionStartDate');
  const [endYear = 0, endMonth = 0] = date('SelectionEndDate');
  if (startMonth && endMonth) return { luna: endMonth, an: endYear };
  if (startMonth) return { luna: month.luna, an: startYear };
  if (month.an) return month;

  const number = (name: string, digits: string) => Number(element(head, name, `${digits}(?=\\s*<)`));
  const end = { luna: number('PeriodEnd', '\\d+'), an: number('PeriodEndYear', '\\d{4}') };
  if (end.luna && end.an) return end;
  const start = { luna: number('PeriodStart', '\\d+'), an: number('PeriodStartYear', '\\d{4}') };
  return start.an ? { luna: start.luna || month.luna, an: start.an } : month;
}

function findName(head: string, tip: string): string {
  if (tip === '') return '';
  if (tip !== 'SAF-T') {
    const names = ['den', 'den_decl', 'denumire'];
    return names.map((name) => attribute(head, name, '[^"]+')).find(Boolean) ?? '';
  }
  return /<(?:[\w-]+:)?Company>[\s\S]{0,1500}?<(?:[\w-]+:)?Name>([^<]*)/i.exec(head)?.[1] ?? '';
}

function attributeNumber(head: string, names: string): number {
  return Number(attribute(head, names, '\\d+'));
}

function attribute(head: string, names: string, value: string): string {
  return new RegExp(`(?<![\\w:.-])(?:${names})\\s*=\\s*"(${value})"`, 'i').exec(head)?.[1] ?? '';
}

/** The start of the first such element's text, where it looks like that. */
function element(head: string, name: string, value: string, flags = 'i'): string {
  return new RegExp(`<(?:[\\w-]+:)?${name}>\\s*(${value})`, flags).exec(head)?.[1] ?? '';
}
