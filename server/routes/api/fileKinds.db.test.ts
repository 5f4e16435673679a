/*
 * Imports one example file of each kind into the database, runs the checks on it and asks a
 * running server for every path in the table of questions. The groups a kind can answer must come
 * back with 200, the others with 409 and a reason in the text. Table and cases meet in the group
 * names, so a new path needs one entry in its group, and a new kind one row of its own.
 */
import { beforeAll, expect, it } from 'vitest';
import type { ImportRow } from '../../../contract/imports.ts';
import { fileKinds, type ExampleKind } from '../../../test/fixtures/fileKinds.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { runAllVerifications } from '../../services/corelatii/index.ts';

const db = getDatabase();
let server: Awaited<ReturnType<typeof startTestServer>>;
beforeAll(async () => {
  server = await startTestServer();
});

/** What each file can be asked, below /api/imports/:id; everything else is answered with the reason. */
const asked = {
  checks: ['verificari', 'summary', 'verificari/pdf', 'export/zip'],
  risk: ['risk-score', 'timeline', 'audit-simulation', 'raport-audit/pdf'],
  documents: ['facturi', 'furnizori-raport', 'tax-breakdown', 'export/facturi'],
  trade: ['facturi-fictive'],
  'whole trade': ['d390/preview', 'd394/preview'],
  accounts: ['conturi', 'export/balanta'],
  journal: ['jurnal-lines', 'export/jurnal'],
  'whole ledger': ['cash-flow'],
  figures: ['bilant', 'ratiouri', 'predictie-anaf', 'raport-narativ', 'raport/pdf', 'evaluare/pdf'],
};
type Group = keyof typeof asked;
/**
 * The keys are typed as groups by hand, because Object.keys returns plain strings.
 */
const all = Object.keys(asked) as Group[];

// Each row names a kind, the groups it can answer and a part of the refusal for the rest. 'books'
// can answer all groups, so its reason is not compared with anything.
it.each<[ExampleKind, can: Group[], reason: string]>([
  ['books', all, ''],
  ['assets', ['checks'], 'Fișierul cuprinde numai activele imobilizate'],
  ['stocks', ['checks'], 'Fișierul cuprinde numai stocurile'],
  [
    'segment',
    ['checks', 'risk', 'documents', 'trade', 'accounts', 'journal', 'figures'],
    'Fișierul este segmentul 1 din 2',
  ],
  [
    'nonResident',
    ['checks', 'risk', 'documents', 'trade', 'whole trade'],
    'Fișierul unui nerezident cuprinde facturile',
  ],
  [
    'bank',
    ['checks', 'risk', 'documents', 'accounts', 'journal'],
    'Planul de conturi al băncilor (BANK) nu este suportat',
  ],
  [
    'withoutJournal',
    ['checks', 'risk', 'documents', 'trade', 'whole trade', 'accounts'],
    'îi lipsește secțiunea GeneralLedgerEntries',
  ],
  [
    'withoutDocuments',
    ['checks', 'risk', 'accounts', 'journal', 'whole ledger', 'figures'],
    'îi lipsește secțiunea SourceDocuments',
  ],
])('a file of the kind "%s" answers what it can', async (kind, can, reason) => {
  const userId = await createUser(db);
  const { importId } = await importFixture(db, fileKinds[kind](), { userId });
  // Run before the first question, so that all paths are asked about a checked import.
  await runAllVerifications(importId);
  const token = generateToken({ id: userId, email: '', role: 'user' });
  const wrong: string[] = [];
  for (const group of all) {
    for (const path of asked[group]) {
      const reply = await fetch(`${server.base}/api/imports/${importId}/${path}`, {
        headers: { Authorization: `Bearer ${token}` },
      });
      // Read as text because PDFs and ZIPs are among the replies, which could not be parsed as
      // JSON.
      const text = await reply.text();
      // For example, 'cash-flow' asked of a 'bank' file is right only with 409 and the sentence
      // about the chart of accounts of banks.
      const isRight = can.includes(group)
        ? reply.status === 200
        : reply.status === 409 && text.includes(reason);
      // Collected instead of asserted at once, so that one run shows every path that went wrong.
      // The text is cut to 150 characters to keep the report readable.
      if (!isRight) wrong.push(`${path}: ${reply.status} ${text.slice(0, 150)}`);
    }
  }
  expect(wrong).toEqual([]);
  const [row] = (await server.ask('GET', '/api/imports', { token })).body as ImportRow[];
  // Matches the table above: assets and stocks are the two kinds without the 'risk' group, and
  // they alone must be listed without a score.
  expect(row?.risk_score === null).toBe(kind === 'assets' || kind === 'stocks');
});
