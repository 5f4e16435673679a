import { cuiCanonic } from '../../../../../contract/companyCodes.ts';
import { filedMonth, readDeclarationHead } from '../../../../../contract/declarationHead.ts';
import type { DeclarationType } from '../../../../../contract/uploads.ts';
import { declaredCodePage } from '../../../../../contract/xmlCodePage.ts';

/** What the first page of a file says of it; 0 and '' stand for what it does not say. */
export interface Detected {
  tip: DeclarationType | '';
  cif: string;
  luna: number;
  an: number;
  denumire: string;
  /** Which file of its period an audit file says it is. */
  comment?: string;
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
  const { tip, cui, luna, an, denumire, header_comment } = readDeclarationHead(xml);
  const filed = filedMonth(xml);
  return {
    tip: tip ?? (isPdf ? typeByName(file.name) : ''),
    cif: cuiCanonic(cui),
    luna: luna ?? filed.luna ?? 0,
    an: an ?? filed.an ?? 0,
    denumire: denumire ?? '',
    ...(header_comment ? { comment: header_comment } : {}),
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
  const unicode = mark === '255 254' ? 'utf-16le' : mark === '254 255' ? 'utf-16be' : 'utf-8';
  return new TextDecoder(declaredCodePage(bytes) ?? unicode).decode(bytes);
}

const fileNames: [DeclarationType, RegExp][] = [
  ['SAF-T', /(?<![a-z\d])d?406(?![a-z\d])|saf[-_]?t/],
  ['D300', /(?<![a-z\d])d?300(?![a-z\d])|decont/],
  ['D394', /(?<![a-z\d])d?394(?![a-z\d])/],
  ['D390', /(?<![a-z\d])d?390(?![a-z\d])/],
];

function typeByName(name: string): DeclarationType | '' {
  return fileNames.find(([, pattern]) => pattern.test(name.toLowerCase()))?.[0] ?? '';
}
