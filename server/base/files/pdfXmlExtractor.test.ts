/*
 * Builds PDFs in memory, writes each to disk and checks which attached XML the extractor hands
 * back, or which Romanian message it fails with. Most cases go through two helpers at the end: one
 * stores the bytes and gives a path, the other joins the decoded parts into one string. Apart from
 * correct forms there are damaged, repacked, oversized and endlessly repetitive ones, so the
 * limits on memory and time are tested along with the choice between attachments.
 */
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import PDFDocument from 'pdfkit';
import { describe, expect, it, vi } from 'vitest';
import { d394, pdfForm } from '../../../test/fixtures/declarations.ts';
import { turnsDuring } from '../../../test/setup/turns.ts';
import { testFolder } from '../../../test/setup/environment.ts';
import { MAX_UPLOAD_SIZE } from '../../config/uploadLimit.ts';
import * as memory from '../../utils/memory.ts';
import { attachedXmlParts, isPdf } from './pdfXmlExtractor.ts';

// Calls still reach the real function; the wrapper only records them, so that reads of one path
// can be counted. The rest of the module stays as it is, since the extractor also needs its
// `stat`.
vi.mock(import('node:fs/promises'), async (load) => {
  const own = await load();
  return { ...own, readFile: vi.fn(own.readFile) as never };
});

const declaration = d394();
const other = '<AuditFile><Header/></AuditFile>';
const longer = `<a>${'x'.repeat(100)}</a>`;

describe('the XML attached to a PDF form', () => {
  // A stream said to be compressed is tried with a zlib header, then without, then as stored. A
  // length that is missing or runs past the end of the file gives way to a search for `endstream`.
  it.each([
    ['compressed', [declaration], declaration],
    ['without a zlib header', [{ content: other, packed: 'raw' as const }], other],
    [
      'stored as it is, though said to be compressed',
      [{ content: other, packed: 'stored' as const, claimsFlate: true }],
      other,
    ],
    [
      'with its length in another object',
      [{ content: declaration, length: 'indirect' as const }],
      declaration,
    ],
    [
      'with an impossible length',
      [{ content: other, packed: 'stored' as const, length: 'wrong' as const }],
      other,
    ],
    ['without a length', [{ content: other, packed: 'stored' as const, length: 'missing' as const }], other],
    ['in UTF-16 with a mark', [Buffer.from(`\ufeff${other}ăș`, 'utf16le').swap16()], `${other}ăș`],
    [
      'named .xml and a declaration, before longer XML',
      [longer, { content: declaration, name: 'D.XML' }],
      declaration,
    ],
    [
      'a declaration without a name, before other XML with one',
      [longer, { content: declaration }],
      declaration,
    ],
    ['the longest of XML files that are no declarations', [{ content: other }, { content: longer }], longer],
    ['beside files that are no XML', ['text', { content: other, name: 'b.txt' }], other],
  ])('is found %s', async (_case, files, expected) => {
    expect(await attachedXml(saved(pdfForm(...files)))).toBe(expected);
  });

  it('is looked for in two large PDFs at a time: each is in memory whole', async () => {
    // The padding lifts the file above 20,000,000 bytes, from where on only two are searched at a
    // time.
    const large = saved(Buffer.concat([pdfForm(declaration), Buffer.alloc(20_000_000)]));
    const read = () => vi.mocked(readFile).mock.calls.filter(([path]) => path === large).length;
    const found = Array.from({ length: 6 }, async () => [await attachedXml(large), read()] as const);
    // Whoever is first may see four reads: the two that began, and two more that took the freed
    // places while its text was still being decoded. Without the limit it would see six.
    expect(await Promise.race(found)).toEqual([declaration, expect.toSatisfy((count) => count <= 4)]);
    expect((await Promise.all(found)).map(([xml]) => xml)).toEqual(Array(6).fill(declaration));
  });

  it('is found in a PDF of another maker', async () => {
    const document = new PDFDocument();
    const parts: Buffer[] = [];
    document.on('data', (part: Buffer) => parts.push(part));
    // The type puts the word "stream" into the dictionary, where it must not be taken for the
    // start of the data.
    document.file(Buffer.from(declaration), { name: 'declaratie.xml', type: 'application/octet-stream' });
    document.end();
    await new Promise((resolve) => document.on('end', resolve));
    expect(await attachedXml(saved(Buffer.concat(parts)))).toBe(declaration);
  });

  it('is the last one of a form that was corrected and saved again', async () => {
    const first = pdfForm(d394({ an: 2024 }));
    const again = pdfForm(declaration).toString('latin1');
    // With equal numbers the later object simply replaces the earlier one. Renumbered, 5 becomes
    // 15, both attachments are found, and the `%%EOF` between them has to decide.
    const renumbered = again.replace(/\b([345]) 0 (?=obj|R)/g, '1$1 0 ');
    for (const added of [again, renumbered]) {
      const form = Buffer.concat([first, Buffer.from(added, 'latin1')]);
      expect(await attachedXml(saved(form))).toBe(declaration);
    }
  });

  it.each([
    ['what an upload may hold', MAX_UPLOAD_SIZE + 1],
    ['what its length allows', 20_000_000],
  ])('is dropped when it inflates beyond %s', async (_limit, size) => {
    // 20,000,000 spaces deflate to roughly 20 KB; 200 times that is about 4 million, so unpacking
    // stops long before the end.
    const bomb = Buffer.alloc(size, ' ');
    bomb.write(declaration);
    expect(await attachedXml(saved(pdfForm(bomb, { content: other })))).toBe(other);
    await expect(attachedXml(saved(pdfForm(bomb)))).rejects.toThrow('niciunul nu este XML valid');
  });

  it('is told to be too large when it is the declaration itself', async () => {
    // Stored unpacked, its own length already allows the full limit. It is therefore reported as
    // too large, and the smaller XML beside it is not given out instead.
    const content = Buffer.alloc(MAX_UPLOAD_SIZE + 1, ' ');
    content.write(declaration);
    const form = pdfForm({ content, name: 'declaratie.xml', packed: 'stored' }, { content: other });
    await expect(attachedXml(saved(form))).rejects.toThrow(
      'Fișierul XML atașat în PDF depășește limita de 100 MB',
    );
  });

  it('lets other requests in while a large one is read', async () => {
    let turns = 0;
    const counting = setInterval(() => (turns += 1), 1);
    const accounts = Array.from({ length: 1_500_000 }, (_, i) => `<Account>${i}</Account>`);
    // The form, of some 38 million characters, is built and written without a pause, so the timer
    // can count only while it is being read.
    await attachedXml(saved(pdfForm(`<AuditFile>${accounts.join('')}</AuditFile>`)));
    clearInterval(counting);
    expect(turns).toBeGreaterThan(10);
  });

  it.each([
    [Buffer.concat([Buffer.from(' '), pdfForm(declaration)]), 'Fișierul nu este un PDF valid'],
    [Buffer.alloc(0), 'Fișierul nu este un PDF valid'],
    [pdfForm(), 'PDF-ul nu conține fișiere atașate (XML)'],
    [
      Buffer.from('%PDF-1.7 << /Type /Filespec /F (a.xml) /EF << /F 9 0 R >> >>'),
      'Nu s-a găsit niciun fișier XML atașat în PDF',
    ],
    [pdfForm('doar text'), 'PDF-ul conține fișiere atașate, dar niciunul nu este XML valid'],
  ])('that is missing answers why', async (content, message) => {
    await expect(attachedXml(saved(content))).rejects.toThrow(message);
  });

  it('is not said to be missing when the server lacks memory, wherever it is read', async () => {
    const path = saved(pdfForm(declaration));
    const ended = Object.assign(new Error('ended'), { code: 'ENOMEM' });
    const endIfAsked = vi.spyOn(memory, 'endIfAsked');
    await attachedXml(path);
    // A first run counts the calls; then each one in turn, from the last to the first, throws
    // once. The very same error must come out, not a message about missing XML.
    for (let turns = endIfAsked.mock.calls.length; turns > 0; turns -= 1) {
      let left = turns;
      endIfAsked.mockImplementation(() => {
        if ((left -= 1) === 0) throw ended;
      });
      await expect(attachedXml(path)).rejects.toBe(ended);
    }
    endIfAsked.mockRestore();
  });
});

it('searches a hostile file in a moment', async () => {
  const repeated = ['<<', '/Type/Filespec', '<</Type/EmbeddedFile', '1 0 obj ', '/Type   '];
  // Each of these names another object. In the last content no `endstream` follows, so every
  // lookup runs through the whole file until the cap of 100 attachments ends it.
  const named = Array.from({ length: 5000 }, (_, i) => `${i} 0 obj <</Type/Filespec/EF<</F ${i} 0 R>>>>`);
  const contents = [
    ...repeated.map((part) => `/Filespec${part.repeat(1_000_000)}`),
    `${named.join('')}${'/Filter['.repeat(1_000_000)}stream`,
    `${named.join(' stream ')}${' '.repeat(8_000_000)}`,
  ];
  // A search that goes back again and again takes minutes: the test would run out of time.
  for (const content of contents) {
    await expect(attachedXml(saved(Buffer.from(`%PDF${content}`)))).rejects.toThrow();
  }
});

it('lets others have their turn while a file is searched that names attachments without end', async () => {
  const file = saved(Buffer.from(`%PDF${'/Type/EmbeddedFile '.repeat(500_000)}`));
  const turns = await turnsDuring(() =>
    expect(attachedXml(file)).rejects.toThrow('Nu s-a găsit niciun fișier XML'),
  );
  // 9.5 million bytes make 39 parts of 250,000, and three searches go through them: for objects,
  // Filespecs and embedded files. That gives 117 turns.
  expect(turns).toBeGreaterThan(100);
});

it('tells a PDF by its name or by its first bytes', () => {
  expect(isPdf('/nowhere/FORM.PDF')).toBe(true);
  // Neither path exists: the first is judged by its name alone, and a file that cannot be opened
  // counts as no PDF.
  expect(isPdf('/nowhere/form')).toBe(false);
  expect(isPdf(saved(pdfForm()))).toBe(true);
  expect(isPdf(saved(Buffer.from('<a/>')))).toBe(false);
});

/**
 * Nothing is read until the loop asks for the first part, so failures of the search surface here
 * as a rejection.
 */
async function attachedXml(path: string): Promise<string> {
  let xml = '';
  for await (const pieces of attachedXmlParts(path)) for (const piece of pieces) xml += piece;
  return xml;
}

/**
 * The name has no ending, so only the first bytes can tell what the file is.
 */
function saved(content: Buffer): string {
  const path = join(testFolder, randomUUID());
  writeFileSync(path, content);
  return path;
}
