import { Client } from '@modelcontextprotocol/client';
import { InMemoryTransport } from '@modelcontextprotocol/server';
import { buildServer } from '../server/services/assistant/mcp/index.ts';
import { busyAccount, companyCode } from './largeImport.ts';

/** What an AI client asks of one import; each must be answered within a second. */
const calls: [name: string, input: object][] = [
  ['balanta_firma', {}],
  ['solduri_parteneri', { tip: 'clienti' }],
  ['note_contabile', {}],
  ['note_contabile', { cont: busyAccount }],
  ['fisa_cont', { cont: busyAccount }],
  ['vechime_creante', { tip: 'furnizori' }],
  ['tva_sumar', {}],
  ['plati_incasari', {}],
  ['sumar_firma', {}],
];

/** Milliseconds until the slowest tool answers; the first call counts. */
export async function measureTools(userId: number): Promise<number> {
  const [ofClient, ofServer] = InMemoryTransport.createLinkedPair();
  await buildServer({ userId, scope: null }).connect(ofServer);
  const client = new Client({ name: 'bench', version: '1' });
  await client.connect(ofClient);
  let longest = 0;
  for (const [name, input] of calls) {
    const start = performance.now();
    const { isError, content } = await client.callTool({ name, arguments: { cui: companyCode, ...input } });
    if (isError) throw new Error(`${name}: ${JSON.stringify(content)}`);
    longest = Math.max(longest, performance.now() - start);
  }
  await client.close();
  return longest;
}
