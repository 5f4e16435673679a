import { extname } from 'node:path';
import { readDeclarationHead, type DeclarationHead } from '../../../../contract/declarationHead.ts';
import { xmlFileParts } from '../../../base/files/xmlFile.ts';
import { attachedXmlParts, isPdf } from '../../../base/files/pdfXmlExtractor.ts';

export interface ClassifiedDeclaration extends DeclarationHead {
  originalName: string;
  /** The XML text in pieces, read from the file whenever somebody goes through it: it may be as long as an audit file. */
  readonly xmlContent: AsyncIterable<string>;
}

/** Tells from the first page of a file's XML what it is, whose, and of which period. */
export async function classifyDeclaration(
  filePath: string,
  originalName: string,
): Promise<ClassifiedDeclaration> {
  const open = () => openXml(filePath, originalName);
  return {
    originalName,
    ...readDeclarationHead(await headOf(open())),
    xmlContent: { [Symbol.asyncIterator]: () => piecesOf(open()) },
  };
}

const headLength = 16_384;

function openXml(filePath: string, name: string): AsyncGenerator<Iterable<string>> {
  const extension = extname(name).toLowerCase();
  if (extension === '.xml') return xmlFileParts(filePath);
  if (extension !== '.pdf') throw new Error(`Format neacceptat: ${name}`);
  if (!isPdf(filePath)) throw new Error(`Fișierul ${name} nu este un PDF valid`);
  return attachedXmlParts(filePath);
}

async function* piecesOf(parts: AsyncIterable<Iterable<string>>): AsyncGenerator<string> {
  for await (const pieces of parts) yield* pieces;
}

/** The beginning of a text that comes in parts. */
export async function headOf(parts: AsyncIterable<Iterable<string>>, length = headLength): Promise<string> {
  let head = '';
  for await (const pieces of parts) {
    for (const piece of pieces) {
      head += piece;
      if (head.length >= length) return head.slice(0, length);
    }
  }
  return head;
}
