/*
 * Serves two declarations, D390 and D394, worked out from a stored import as a preview, an XML
 * document or a PDF. Both wrappers end in ofImport and wholeImport, so an answer starts with the
 * import row in hand, and the routes that take a form also refuse a period whose months are
 * lacking. Previews then run through analysis, while documents are handed to download as functions
 * that do the work later. The D394 routes name a place for large imports along the way; the D390
 * routes name none.
 */
import type { Request } from 'express';
import { lackOfMonths } from '../../../contract/declaredMonths.ts';
import type {
  D390FormData,
  D394FormData,
  GeneratedDeclarationRoutes,
} from '../../../contract/generatedDeclarations.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { buildFilename } from '../../base/documents/fileNames.ts';
import { placesOfLarge } from '../../base/work/places.ts';
import type { Places } from '../../base/work/placesFor.ts';
import { wholeImport } from '../../services/books/record.ts';
import { generateD390FromSaft } from '../../services/declarations/filed/d390Generator.ts';
import { generateD390Xml } from '../../services/declarations/filed/d390Xml.ts';
import {
  generateD394FromSaft,
  isLarge,
  periodOfForm,
} from '../../services/declarations/filed/d394Generator.ts';
import { generateD394Xml } from '../../services/declarations/filed/d394Xml.ts';
import { xmlFilename } from '../../services/declarations/filed/declarationXml.ts';
import { generateD390Pdf, generateD394GenPdf } from '../../services/declarations/filed/generatedPdf.ts';
import { recordOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { download } from '../frame/documents.ts';
import { fieldsOf, writtenText } from '../frame/fields.ts';
import { ofImport } from '../frame/ownership.ts';
import { analysis } from '../frame/places.ts';
import { routesOf } from '../frame/routes.ts';

/** The D390 and the D394 that an import makes: to look at, to file, to print. */
export const generatedDeclarationsRoutes = routesOf<GeneratedDeclarationRoutes>({
  'GET /imports/:id/d390/preview': ofWholeImport((importId) =>
    analysis(() => generateD390FromSaft(importId)),
  ),
  'POST /imports/:id/d390/preview': ofDeclaredMonths('D390', (importId, form) =>
    analysis(() => generateD390FromSaft(importId, form)),
  ),
  'POST /imports/:id/d390/xml': ofDeclaredMonths('D390', (importId, form, file) =>
    sendXml(xmlFilename('D390', file, form), async () =>
      generateD390Xml(await generateD390FromSaft(importId, form), form),
    ),
  ),
  'POST /imports/:id/d390/pdf': ofDeclaredMonths('D390', (importId, form, file) =>
    showPdf(file, 'D390', () => generateD390Pdf(importId, form)),
  ),
  'GET /imports/:id/d394/preview': ofWholeImport((importId, _request, file) =>
    analysis(() => generateD394FromSaft(importId), placeOf(file)),
  ),
  'POST /imports/:id/d394/preview': ofDeclaredMonths('D394', (importId, form, file) =>
    analysis(() => generateD394FromSaft(importId, form), placeOf(file)),
  ),
  'POST /imports/:id/d394gen/xml': ofDeclaredMonths('D394', (importId, form, file) =>
    sendXml(
      xmlFilename('D394', file, form),
      async () => generateD394Xml(await generateD394FromSaft(importId, form), form),
      placeOf(file),
    ),
  ),
  'POST /imports/:id/d394gen/pdf': ofDeclaredMonths('D394', (importId, form, file) =>
    showPdf(file, 'D394', () => generateD394GenPdf(importId, form), placeOf(file)),
  ),
});

/** Half a file would make a declaration that lacks the rest, and nobody would see it. */
function ofWholeImport<Reply>(
  answer: (importId: number, request: Request, file: ImportRow) => Reply | Promise<Reply>,
) {
  // ofImport supplies the id, and wholeImport must resolve before answer is called. If it rejects,
  // nothing is generated and the rejection passes on to the caller.
  return ofImport(async (importId, request: Request<{ id: string }>) =>
    answer(importId, request, await wholeImport(importId, { needs: 'whole trade' })),
  );
}

/** So would a quarter of which the file has one month. */
function ofDeclaredMonths<Reply>(
  type: 'D390' | 'D394',
  answer: (importId: number, form: Form, file: ImportRow) => Reply | Promise<Reply>,
) {
  // The form is read once and handed both to the month check and to the answer, so what is checked
  // and what is generated rest on the same values.
  return ofWholeImport((importId, request, file) => {
    const form = formOf(request);
    // The period comes from the row and the form together, since the form can name another month
    // or year than the file does. A text in return is the reason for refusal and goes out with
    // status 409; an empty result lets the answer run.
    const lack = lackOfMonths(type, periodOfForm(file, form), file);
    if (lack) throw new Refusal(409, lack);
    return answer(importId, form, file);
  });
}

/**
 * Joined from both forms so that one reader serves both declarations; a handler passes it on
 * whole, and it fits either generator.
 */
type Form = D390FormData & D394FormData;

/** What the declarant typed and chose; values of any other shape count as absent, and endless texts end. */
function formOf(request: Request): Form {
  const fields = fieldsOf(request);
  // A text sent under alegeri would land in here too, whatever the type says; the return below
  // overwrites it. In the loop an absent name gives NaN, which is not in the list, so it is left
  // alone, while "00" gives 0 and is dropped.
  const texts: Omit<Form, 'alegeri'> = textsOf(fields);
  // No month or year is 0, or "1e999"; elsewhere it is an answer like another.
  for (const name of ['luna', 'an'] as const)
    if ([0, Infinity].includes(Number(texts[name]))) delete texts[name];
  // The spread has to come first, so that the choices win over a plain text of the same name. They
  // pass through the same cut and filter, and end as an empty record when none are left.
  return { ...texts, alegeri: textsOf(recordOf(fields.alegeri)) };
}

/**
 * Keeps fields as texts of 1 to 2000 characters: { luna: '3', nume: '' } becomes { luna: '3' }, so
 * an emptied field and one that was not sent look the same to the generators.
 */
function textsOf(fields: Record<string, unknown>): Record<string, string> {
  const texts = Object.entries(fields).map(
    ([name, value]) => [name, writtenText(value).slice(0, 2000)] as const,
  );
  return Object.fromEntries(texts.filter(([, text]) => text !== ''));
}

/**
 * Undefined names no place, which the optional parameter of the helpers below allows. Being a
 * const, this may be called only once the module has loaded; the routes do so while they answer.
 */
const placeOf = (file: ImportRow) => (isLarge(file) ? placesOfLarge.declarations : undefined);

/**
 * Takes the writing as a function, so that generation happens inside download and not before it.
 * The text becomes UTF-8 bytes there.
 */
function sendXml(name: string, write: () => Promise<string>, first?: Places) {
  return download(name, async () => Buffer.from(await write()), { readsImport: true, first });
}

/**
 * The type of make is borrowed from download, so the two cannot drift apart. Unlike the XML, the
 * PDF is marked inline.
 */
function showPdf(file: ImportRow, type: string, make: Parameters<typeof download>[1], first?: Places) {
  return download(buildFilename(type, file, 'pdf'), make, { inline: true, readsImport: true, first });
}
