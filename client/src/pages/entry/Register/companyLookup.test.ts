/*
 * Runs lookUpCompany against a replaced fetch and checks that every outcome listed, from a found
 * name to a broken connection, comes back as a value and not as an exception.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { lookUpCompany } from './companyLookup.ts';

afterEach(() => vi.unstubAllGlobals());

it.each<[Response | Error, object]>([
  [Response.json({ found: true, date_generale: { denumire: 'ALFA SRL' } }), { name: 'ALFA SRL' }],
  [Response.json({ found: false }), { error: 'CUI-ul nu a fost găsit pe ANAF' }],
  [Response.json({ error: 'Prea multe cereri.' }, { status: 429 }), { error: 'Prea multe cereri.' }],
  [new Response('<html>', { status: 502 }), { error: 'Eroare la interogarea ANAF' }],
  [
    new TypeError('Failed to fetch'),
    { error: 'Serverul nu a răspuns. Verificați conexiunea și încercați din nou.' },
  ],
])('reads the answer %o', async (answer, company) => {
  // An Error stands for a request that got no answer, so it is thrown; a Response is returned
  // whatever its status.
  const ask = vi.fn(async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  });
  vi.stubGlobal('fetch', ask);
  expect(await lookUpCompany('12345674')).toEqual(company);
  expect(ask).toHaveBeenCalledWith('/api/public/anaf/lookup/12345674', undefined);
});
