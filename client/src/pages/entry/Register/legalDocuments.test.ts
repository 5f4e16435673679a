/*
 * A 502 page with a main element must be refused with its status, not returned as a legal text.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { legalDocuments, readLegalDocument } from './legalDocuments.ts';

afterEach(() => vi.unstubAllGlobals());

it('takes no error page for the text of a document', async () => {
  vi.stubGlobal('fetch', async () => new Response('<main>Eroare</main>', { status: 502 }));
  await expect(readLegalDocument(legalDocuments[0])).rejects.toThrow('502');
});
