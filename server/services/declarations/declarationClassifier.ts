import { extname } from 'node:path';
import { readDeclarationHead, type DeclarationHead } from '../../../contract/declarationHead.ts';
import { readXmlFile, xmlFileParts } from '../../base/files/xmlFile.ts';
import { attachedXmlParts, extractXmlFromPdf, isPdf } from '../../base/files/pdfXmlExtractor.ts';

export interface ClassifiedDeclaration extends DeclarationHead {
  originalName: string;
  /** The whole XML text, read from the file whenever it is asked for. */
  readonly xmlContent: Promise<string>;
}

/** Tells from the first page of a file's XML what it is, whose, and of which period. */
export async function classifyDeclaration(
  filePath: string,
  originalName: string,
): Promise<ClassifiedDeclaration> {
  const { head, read } = await openXml(filePath, originalName);
  return {
    originalName,
    ...readDeclarationHead(head),
    get xmlContent() {
      return read();
    },
  };
}

const headLength = 16_384;

async function openXml(filePath: string, name: string) {
  const extension = extname(name).toLowerCase();
  if (extension === '.xml') {
    return { head: await headOf(xmlFileParts(filePath)), read: () => readXmlFile(filePath) };
  }
  if (extension !== '.pdf') throw new Error(`Format neacceptat: ${name}`);

  if (!isPdf(filePath)) throw new Error(`Fișierul ${name} nu este un PDF valid`);
  const head = await headOf(attachedXmlParts(filePath));
  if (head === '') throw new Error(`Nu s-a putut extrage XML din PDF-ul ${name}`);
  return { head, read: () => extractXmlFromPdf(filePath) };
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
