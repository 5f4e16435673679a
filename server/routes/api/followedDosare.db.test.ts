/*
 * Tests how users follow court cases and are mailed about changes, with local peers for the courts
 * and the mail server. Cases are followed through the API, while the periodic check is called
 * directly. A typical test sets what the court says, lets a user follow it, changes it, runs the
 * check and reads the mails. Both peers are shared, so their cases, mails and faults must be
 * brought back to a known state between tests.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { DosarRecord } from '../../../contract/courts.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startCourts, type CourtCase } from '../../../test/peers/courts.ts';
import { startSmtpServer, type SmtpServerFaults } from '../../../test/peers/smtpServer.ts';
import { startTestServer, type ApiReply } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { checkDosareUrmarite } from '../../services/monitoring/dosareUrmarite.ts';
import { getDosarByNumar } from '../../services/registries/portalJust.ts';

type Ask = (method: 'GET' | 'POST' | 'DELETE', path?: string, body?: object) => Promise<ApiReply['body']>;

const db = getDatabase();
const key = { numar: '10/117/2026', institutie: 'TribunalulCLUJ' };
/**
 * The mail server is given this very object, so a test changes its behaviour by setting a field
 * while it runs.
 */
const faults: SmtpServerFaults = {};

let courts: Awaited<ReturnType<typeof startCourts>>;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
let ana: Ask;
let dan: Ask;

beforeAll(async () => {
  [courts, smtp] = await Promise.all([startCourts([]), startSmtpServer(faults)]);
  // One peer stands in for both court services, and its list of requests therefore covers both.
  Object.assign(settings.outside, { just: courts.url, iccj: courts.url });
  Object.assign(settings.smtp, { host: smtp.host, port: smtp.port, user: smtp.user, pass: smtp.password });
  const { ask } = await startTestServer();
  const signIn = async (email: string): Promise<Ask> => {
    const token = generateToken({ id: await createUser(db, email), email, role: 'user' });
    return async (method, path = '', body = undefined) =>
      (await ask(method, `/api/dosare-urmarite${path}`, { token, body })).body;
  };
  ana = await signIn('ana@exemplu.ro');
  dan = await signIn('dan@exemplu.ro');
});
// Clears the followed cases, the mails and the refused recipient. The faults of the court peer are
// not reset here, so a test that sets courts.fault has to take it back itself.
beforeEach(async () => {
  await db.run('DELETE FROM dosare_urmarite');
  smtp.mails.length = 0;
  faults.refuseRecipient = undefined;
  courts.asked = [];
  inCourt({ stadiu: 'Fond' });
});
afterAll(() => Promise.all([courts.close(), smtp.close()]));

/**
 * Replaces all that the court knows: the followed case with the given differences, then any
 * others. What is not passed again is gone.
 */
function inCourt(more: Partial<CourtCase>, ...others: CourtCase[]): void {
  courts.cases = [{ ...key, parti: [['ALFA SRL']], ...more }, ...others];
}
/**
 * The case as the portal shows it now, which a user sends along when starting to follow. It asks
 * the peer, so it counts among the requests.
 */
const shown = (): Promise<DosarRecord | null> => getDosarByNumar(key.numar, key.institutie, 'portal');
const followed = async (ask: Ask) => (await ask('GET')) as Record<string, unknown>[];
/**
 * Reduces each mail to its first recipient and the line on the stage of the case. That line is
 * undefined if the mail has none.
 */
const told = () =>
  smtp.mails.map(({ recipients, text = '' }) => [recipients[0], /Stadiu[^\n]*/.exec(text)?.[0]]);

it('follows a case once, as the user saw it', async () => {
  expect(await ana('POST', '', { numar: '1', institutie: 'X' })).toEqual({ error: 'Date dosar invalide.' });
  expect(await ana('DELETE', '?numar=1')).toEqual({ error: 'Lipsesc numar/institutie.' });

  const solved = { solutieSumar: 'Admite', solutie: null, data: '2026-01-05', ora: null, complet: null };
  // Set in 2099 and without a solution, so that it counts as a date still to come.
  const date = { ...solved, solutieSumar: null, data: '2099-03-02T00:00:00', dataPronuntare: null };
  // The court has set two more dates since its decision.
  inCourt({
    stadiu: 'Fond',
    sedinte: [{ ...date, data: '2099-05-04' }, date, { ...solved, dataPronuntare: null }],
  });
  // The spaces around the number are sent on purpose; the case must be stored without them.
  const wanted = { ...key, numar: ` ${key.numar} `, nume: 'Alfa', dosar: await shown() };
  const first = await ana('POST', '', wanted);
  expect(first).toEqual({ success: true, id: expect.any(Number) as number });
  // Following again is no error: the same id comes back with a mark.
  expect(await ana('POST', '', wanted)).toEqual({ ...(first as object), alreadyFollowing: true });
  // Same number, different court. The stage is a number where text belongs, and the case is
  // followed all the same, just without a summary.
  await ana('POST', '', { ...key, institutie: 'CurteadeApelCLUJ', sursa: 'iccj', dosar: { stadiu: 7 } });
  // The newest comes first. The summary names 2 March as the next date although the court lists 4
  // May before it.
  expect(await followed(ana)).toMatchObject([
    { institutie: 'CurteadeApelCLUJ', sursa: 'iccj', nume_cautat: null, rezumat: null },
    { ...key, sursa: 'portal', nume_cautat: 'Alfa', rezumat: 'Fond — Admite — următorul termen: 02.03.2099' },
  ]);

  // Dan does not follow this case. His request succeeds without effect, and both of Ana's stay.
  expect(await dan('DELETE', '', key)).toEqual({ success: true });
  expect(await followed(ana)).toHaveLength(2);
  // The case can be named in the query as well as in the body. Only the one at this court goes, so
  // number and court count together.
  await ana('DELETE', `?${new URLSearchParams(key).toString()}`);
  expect(await followed(ana)).toHaveLength(1);
});

it('asks once for all who follow a case, and mails each what is new to them', async () => {
  await ana('POST', '', { ...key, nume: 'Alfa', dosar: await shown() });
  // Sent without the case as seen, so there is no first state for him.
  await dan('POST', '', key);
  inCourt({ stadiu: 'Apel' });
  // Following has asked the court too, and those requests must not count below.
  courts.asked = [];
  await checkDosareUrmarite();
  expect(courts.asked).toHaveLength(1);
  // Dan's case had no state to compare with until now.
  expect(told()).toEqual([['ana@exemplu.ro', 'Stadiu procesual: „Fond" → „Apel"']]);
  expect(await followed(dan)).toMatchObject([{ rezumat: 'Apel' }]);

  inCourt({ stadiu: 'Recurs' });
  await checkDosareUrmarite();
  // Nothing has changed since the check before, so this one must not mail anyone.
  await checkDosareUrmarite();
  expect(told().slice(1)).toEqual([
    ['ana@exemplu.ro', 'Stadiu procesual: „Apel" → „Recurs"'],
    ['dan@exemplu.ro', 'Stadiu procesual: „Apel" → „Recurs"'],
  ]);
});

it('remembers a case of any length', async () => {
  const hearing = { data: '2026-01-05', ora: null, complet: null, solutie: 'Amână', dataPronuntare: null };
  // 300 hearings with 290 letters each make over 87,000 characters to be stored. If the state were
  // cut short, the mail would name more than the one new hearing.
  const sedinte = Array.from({ length: 300 }, (_, nr) => ({
    ...hearing,
    solutieSumar: `${nr} ${'ș'.repeat(290)}`,
  }));
  inCourt({ sedinte });
  await ana('POST', '', { ...key, dosar: await shown() });
  // The new hearing has the same date as all the others, so a comparison by date alone would miss
  // it.
  inCourt({ sedinte: [...sedinte, { ...hearing, solutie: 'Admite', solutieSumar: null }] });
  await checkDosareUrmarite();
  expect(smtp.mails.map(({ text }) => text?.match(/Termen[^\n]*/g))).toEqual([
    ['Termen/soluție: 05.01.2026 — Admite'],
  ]);
});

it('tells a change again until its mail was taken', async () => {
  await ana('POST', '', { ...key, dosar: await shown() });
  inCourt({ stadiu: 'Apel' });
  courts.fault = 'error page';
  // No case could be read, so the check as a whole fails instead of passing for "nothing new".
  await expect(checkDosareUrmarite()).rejects.toThrow('Instanțele nu au răspuns despre niciun dosar.');
  courts.fault = null;
  faults.refuseRecipient = 'ana@exemplu.ro';
  await expect(checkDosareUrmarite()).rejects.toThrow('Niciun e-mail nu a putut fi trimis.');
  expect(told()).toEqual([]);
  // The summary already shows the new stage although the mail was refused. What is shown and what
  // was told are thus kept apart.
  expect(await followed(ana)).toMatchObject([{ rezumat: 'Apel' }]);
  faults.refuseRecipient = undefined;
  // The first check delivers the change held back, still counted from 'Fond', and the second finds
  // nothing left to tell.
  await checkDosareUrmarite();
  await checkDosareUrmarite();
  expect(told()).toEqual([['ana@exemplu.ro', 'Stadiu procesual: „Fond" → „Apel"']]);
});

it('goes on after a case that cannot be read or is gone, and compares it the next time', async () => {
  const other = { numar: '11/117/2026', institutie: 'TribunalulCLUJ', parti: [], stadiu: 'Fond' };
  inCourt({ stadiu: 'Fond' }, other);
  await ana('POST', '', { ...key, dosar: await shown() });
  await ana('POST', '', { ...other, dosar: await getDosarByNumar(other.numar, null, 'portal') });
  // The court does not know this case, and that must not stop the others.
  await ana('POST', '', { numar: '09/1/1999', institutie: 'TribunalulCLUJ' });
  inCourt({ stadiu: 'Apel' }, { ...other, stadiu: 'Recurs' });
  // The first request is answered and the second fails.
  courts.nextFaults = [null, 'error page'];
  await checkDosareUrmarite();
  // Only the second case was read. One failure among several does not make the check fail.
  expect(told()).toEqual([['ana@exemplu.ro', 'Stadiu procesual: „Fond" → „Recurs"']]);
  await checkDosareUrmarite();
  // Still compared with 'Fond': the failed reading has not replaced the state that was remembered.
  expect(told().slice(1)).toEqual([['ana@exemplu.ro', 'Stadiu procesual: „Fond" → „Apel"']]);
});
