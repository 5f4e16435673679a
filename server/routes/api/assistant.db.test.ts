/*
 * Tests the chat and the narrative report from the HTTP request to what reaches the AI provider.
 * All provider addresses lead to one local peer, which records requests in ai.asked and fails in
 * the ways a test sets on it. personWith makes an account with its AI settings, chat posts a
 * conversation, and read takes the streamed reply apart. The peer's faults, the server's keys and
 * the error log are shared, so they are reset before each test.
 */
import { beforeAll, beforeEach, expect, it, test, vi } from 'vitest';
import type { AiStreamFrame } from '../../../contract/assistant.ts';
import { credit, debit, emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { startAiProviders } from '../../../test/peers/aiProviders.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { saveAiSettings } from '../../services/accounts/aiSettings.ts';
import { findRule } from '../../services/corelatii/rules/index.ts';
import { romanianDate } from '../../utils/clock.ts';
import { runAllVerifications } from '../../services/corelatii/index.ts';

let server: Awaited<ReturnType<typeof startTestServer>>;
let ai: Awaited<ReturnType<typeof startAiProviders>>;
/**
 * Keeps expected failures out of the test output and lets tests check what was logged.
 */
const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);

beforeAll(async () => {
  server = await startTestServer();
  ai = await startAiProviders();
  const providers = ['anthropic', 'openai', 'glm', 'minimax', 'deepseek', 'gemini'] as const;
  for (const provider of providers) settings.outside[provider] = ai.url;
  // Vitest runs a function returned from beforeAll as the clean-up after the tests.
  return ai.close;
});
beforeEach(() => {
  // The peer is changed in place because it reads its own fields. Its brokenOff count is not reset
  // here, so a test must compare it with an earlier value.
  Object.assign(ai, { asked: [], pauses: 0, breaksOff: false, isCut: false, fails: '', fault: null });
  // By default the server has no key, so a test that needs one has to set it.
  settings.aiKeys = { anthropic: null, openai: null };
  log.mockClear();
});

const key = 'key-of-the-user';
const question = { messages: [{ role: 'user', content: 'Ce este contul 401?' }] };
const wholeAnswer = 'Soldul contului 401 este **creditor**, cum trebuie să fie.';

/**
 * Creates a new account on each call. Without a change the provider stays at its default, which
 * the tests below take to be Anthropic.
 */
async function personWith(change: Parameters<typeof saveAiSettings>[1] = {}) {
  const userId = await createUser(getDatabase());
  await saveAiSettings(userId, change);
  const token = generateToken({ id: userId, email: '', role: 'user' });
  const ask = (path: string, body?: unknown) => server.ask('POST', `/api${path}`, { token, body });
  return { userId, ask };
}

/** The answer's text, and how it ended. */
function read(body: unknown) {
  // In the event stream each frame is a line of JSON after 'data: ', which is six characters long;
  // other lines are skipped.
  const frames = String(body)
    .split('\n')
    .filter((line) => line.startsWith('data: '))
    .map((line) => JSON.parse(line.slice(6)) as AiStreamFrame);
  const text = frames.map((frame) => (frame.type === 'delta' ? frame.text : '')).join('');
  // Keeps every frame that is not text, so comparing it with a list of one also proves that the
  // answer ended only once.
  return { text, end: frames.filter(({ type }) => type !== 'delta') };
}

const chat = async (ask: Awaited<ReturnType<typeof personWith>>['ask'], body: object = question) =>
  read((await ask('/ai/chat', body)).body);

it('answers with each provider, its own key and its default model', async () => {
  const limits = { max_tokens: 2048 };
  // The limit and the name of its field depend on the model: o3-mini gets 8192 as
  // max_completion_tokens, while gpt-4o from the same provider gets 2048 as max_tokens.
  const cases: [Parameters<typeof saveAiSettings>[1], object][] = [
    [
      { provider: 'anthropic', anthropicKey: key },
      { model: 'claude-opus-4-6', ...limits },
    ],
    [
      { provider: 'openai', openaiKey: key },
      { model: 'gpt-4o', ...limits },
    ],
    [
      { provider: 'openai', openaiKey: key, model: 'o3-mini' },
      { model: 'o3-mini', max_completion_tokens: 8192 },
    ],
    [
      { provider: 'glm', key },
      { model: 'glm-4.6', max_tokens: 8192 },
    ],
    [
      { provider: 'minimax', key },
      { model: 'MiniMax-Text-01', ...limits },
    ],
    [
      { provider: 'deepseek', key },
      { model: 'deepseek-chat', ...limits },
    ],
    [
      { provider: 'gemini', key },
      { model: 'gemini-2.5-flash', max_tokens: 8192 },
    ],
  ];
  for (const [change, expected] of cases) {
    const { ask } = await personWith(change);
    const { text, end } = await chat(ask);
    expect([text, end]).toEqual([
      wholeAnswer,
      [{ type: 'done', usage: { input_tokens: 10, output_tokens: 20 } }],
    ]);
    const { json, headers } = ai.asked.at(-1) ?? {};
    expect(json).toMatchObject(expected);
    // The key goes out as a bearer token for all of them, Anthropic included.
    expect(headers?.authorization).toBe(`Bearer ${key}`);
  }
});

it('puts a paused answer together, and says when one was cut', async () => {
  const { ask } = await personWith({ anthropicKey: key });
  // Two pauses make three requests. The peer sends the whole answer each time, so the text comes
  // three times and the usage adds up to 3 × 10 and 3 × 20 tokens.
  ai.pauses = 2;
  expect(await chat(ask)).toEqual({
    text: wholeAnswer.repeat(3),
    end: [{ type: 'done', usage: { input_tokens: 30, output_tokens: 60 } }],
  });
  // Each continuation sends back what was already answered, one message more than the request
  // before.
  expect(ai.asked.map(({ json }) => (json.messages as unknown[]).length)).toEqual([1, 2, 3]);

  ai.isCut = true;
  const compatible = await personWith({ provider: 'deepseek', key });
  // Anthropic and the providers with an OpenAI-like interface must both add the notice after the
  // answer's own last words.
  for (const person of [ask, compatible.ask]) {
    expect((await chat(person)).text).toMatch(/fie\.\n\n\*Răspunsul s-a oprit aici/);
  }
});

it('never takes a failure for an answer, and tells it in words', async () => {
  const people = {
    Anthropic: await personWith({ anthropicKey: key }),
    DeepSeek: await personWith({ provider: 'deepseek', key }),
  };
  const refused = {
    Anthropic: await personWith({ anthropicKey: 'refused key' }),
    DeepSeek: await personWith({ provider: 'deepseek', key: 'refused key' }),
  };
  const cut = 'a întrerupt răspunsul. Încercați din nou în câteva minute.';
  for (const name of ['Anthropic', 'DeepSeek'] as const) {
    // Each call first clears the earlier faults, so the cases do not affect one another. Without a
    // fourth argument it asks as the person whose key is accepted.
    const fails = async (faults: object, text: string, message: string, { ask } = people[name]) => {
      Object.assign(ai, { breaksOff: false, fails: '', fault: null }, faults);
      expect(await chat(ask)).toEqual({ text, end: [{ type: 'error', message: `${name} ${message}` }] });
    };
    const reason = { Anthropic: 'invalid x-api-key', DeepSeek: 'Incorrect API key provided' }[name];
    await fails({}, '', `a refuzat cererea (HTTP 401): ${reason}`, refused[name]);
    // Text that arrived before the break is kept, but the answer must end with an error instead of
    // a done frame.
    await fails({ breaksOff: true }, wholeAnswer, cut);
    await fails({ fails: 'Overloaded' }, wholeAnswer, 'a refuzat cererea: Overloaded');
    await fails({ fault: 'closed' }, '', 'nu răspunde. Încercați din nou în câteva minute.');
    // A reply that succeeds but holds no stream is reported like one that was broken off, not as
    // an empty answer.
    await fails({ fault: 'welcome page' }, '', cut);
    await fails({ fault: 'error page' }, '', 'a refuzat cererea (HTTP 500).');
  }
  expect(log.mock.calls[0]?.[0]).toMatch(/^\[AI Chat Error\] /);
});

it('uses the server’s key only for its own provider, and 30 times an hour', async () => {
  const missing = (name: string) => ({
    text: '',
    end: [
      {
        type: 'error',
        message: `Nicio cheie API ${name} configurată. Adaugă cheia ta în selectorul de model.`,
      },
    ],
  });
  const { ask } = await personWith();
  expect(await chat(ask)).toEqual(missing('Anthropic'));
  settings.aiKeys = { anthropic: 'key-of-the-server', openai: 'another' };
  // The server has keys for Anthropic and OpenAI only, and neither may be used for a third
  // provider. The check below shows that no request went out at all.
  expect(await chat((await personWith({ provider: 'glm' })).ask)).toEqual(missing('GLM (Z.ai)'));
  expect(ai.asked).toEqual([]);

  for (let answer = 0; answer < 30; answer += 1) expect((await chat(ask)).text).toBe(wholeAnswer);
  // The 31st question is refused before the provider is asked, so the peer has still seen 30
  // requests.
  expect((await chat(ask)).end).toEqual([
    { type: 'error', message: expect.stringContaining('Adaugă cheia ta API Anthropic') },
  ]);
  expect(ai.asked.length).toBe(30);
  // A user who brings a key is still answered, and the request carries that key although the
  // server has one too.
  expect((await chat((await personWith({ anthropicKey: key })).ask)).text).toBe(wholeAnswer);
  expect(ai.asked.at(-1)?.headers.authorization).toBe(`Bearer ${key}`);
});

it('answers with the server’s key only what the operator offers', async () => {
  settings.aiKeys = { anthropic: 'key-of-the-server', openai: 'another' };
  const costly = await personWith({ provider: 'openai', model: 'o1-pro' });
  // Each question is 25,002 characters long, so three exceed 75,000 while the last two come to
  // 50,004.
  const page = 'x'.repeat(25_000);
  const turn = (content: string) => [
    { role: 'user', content },
    { role: 'assistant', content: 'Da.' },
  ];
  const messages = [...turn(`1 ${page}`), ...turn(`2 ${page}`), { role: 'user', content: `3 ${page}` }];
  expect((await chat(costly.ask, { messages })).text).toBe(wholeAnswer);
  const { model, messages: sent } = ai.asked[0]?.json as { model: string; messages: { content: string }[] };
  // With the server's key the chosen o1-pro gives way to gpt-4o, and the oldest turns are dropped.
  // The answer to the first question goes with it, so what is left starts with a question. The
  // slice skips the system message.
  expect([model, sent.slice(1).map(({ content }) => content.slice(0, 2))]).toEqual([
    'gpt-4o',
    ['2 ', 'Da', '3 '],
  ]);

  // One message leaves no older turns to drop. Its size stays below the 10,000,000 that the route
  // lets readJson accept, so the refusal comes from the limit on the shared key and not from
  // reading the body.
  const book = { messages: [{ role: 'user', content: 'x'.repeat(9_600_000) }] };
  expect((await chat(costly.ask, book)).end).toEqual([
    { type: 'error', message: expect.stringContaining('prea lungă pentru cheia comună') },
  ]);
  expect(ai.asked.length).toBe(1);
  // Messages without a word are paid for too.
  await chat(costly.ask, {
    messages: Array.from({ length: 5_000 }, () => ({ role: 'user', content: '' })),
  });
  // Of 5,000 empty messages 3,000 are sent, after the system message. The entry is also taken off
  // the list here, so that the next request stands at index 1.
  expect(ai.asked.pop()?.json.messages).toHaveLength(3001);
  // Whoever pays for it decides.
  await saveAiSettings(costly.userId, { openaiKey: key });
  await chat(costly.ask, { messages });
  expect(ai.asked[1]?.json.model).toBe('o1-pro');
  // The system message and all five turns: with the user's own key nothing is dropped.
  expect(ai.asked[1]?.json.messages).toHaveLength(6);
  expect((await chat(costly.ask, book)).text).toBe(wholeAnswer);
});

it('knows the day, and the rules whose codes stand in the conversation', async () => {
  const { ask } = await personWith({ provider: 'deepseek', key });
  // The code is in lower case here and must still be recognised. The second question names no rule
  // that is checked below, so BAL-001 has to be found in an earlier turn.
  const [first, next] = ['Explică-mi codul bal-001', 'Cum îl corectez în D-300?'];
  const messages = [
    { role: 'user', content: first },
    { role: 'assistant', content: 'Vezi JRN-001.' },
    { role: 'user', content: next },
  ];
  await chat(ask, { messages });
  const [system] = ai.asked[0]?.json.messages as { content: string }[];
  const { finds, category } = findRule('BAL-001')!;
  expect(system?.content).toContain(`**BAL-001** (${category}): ${finds}\nTemei legal: `);
  // The next question may mean what the answer has named.
  expect(system?.content).toContain('**JRN-001**');
  expect(system?.content).not.toContain('**BAL-002**');
  // Turns a date such as 2025-04-01 into 01.04.2025.
  expect(system?.content).toContain(`Astăzi este ${romanianDate().split('-').reverse().join('.')}.`);
});

it('sends the conversation with what it is about, of the caller’s own imports only', async () => {
  const { userId, ask } = await personWith({ provider: 'deepseek', key });
  const file = soundFile('trading', '2025-09');
  // The ampersand shows that the name reaches the model as written, not escaped for HTML.
  file.header.company_name = 'Alfa & Beta SRL';
  const { importId } = await importFixture(getDatabase(), file, { userId });
  await runAllVerifications(importId);
  // Twelve turns with the numbers 0 to 11 as text, starting with one of the assistant's.
  const long = Array.from({ length: 12 }, (_, turn) => ({
    role: turn % 2 ? 'user' : 'assistant',
    content: String(turn),
  }));
  await chat(ask, { messages: long, importId, pageContext: 'x'.repeat(5000) });
  const [system, first, ...others] = ai.asked[0]?.json.messages as { role: string; content: string }[];
  // Turn 0 is dropped so that the conversation starts with the user; turn 1 comes first and turns
  // 2 to 11 make the other ten.
  expect([first, others.length]).toEqual([{ role: 'user', content: '1' }, 10]);
  expect(system?.content).toMatch(
    /\n\n---\n\n## Fișier SAF-T analizat\n- \*\*Firmă:\*\* Alfa & Beta SRL \(CUI: /,
  );
  expect(system?.content).toMatch(/\n- \*\*[^*]+\*\*: 0 erori, \d+ avertismente, \d+ ok\n/);
  expect(system?.content).toMatch(/\n- Clasa 4: SD [\d.]+ RON \/ SC [\d.]+ RON\n/);
  // The page's text is cut from 5,000 characters to 3,000 and closes the system message.
  expect(system?.content).toMatch(/\n\n---\n\nx{3000}$/);
  await getDatabase().run("UPDATE imports SET status = 'processing' WHERE id = ?", [importId]);
  await chat(ask, { ...question, importId });
  const half = ai.asked.at(-1)?.json.messages as { content: string }[];
  // While the import is being processed, one sentence takes the place of the figures, and the
  // pattern allows nothing after it.
  expect(half[0]?.content).toMatch(
    /\n\n---\n\nFișierul SAF-T al firmei Alfa & Beta SRL este încă citit: [^\n]*$/,
  );

  const stranger = await personWith({ anthropicKey: key });
  // Someone else's import gets the same 404 as one that does not exist. These are plain JSON
  // replies with their own status, because the checks are done before the stream opens.
  for (const [body, status, error] of [
    [{ ...question, importId }, 404, 'Import negăsit'],
    [{ messages: [] }, 400, 'Mesaje invalide'],
    [{ messages: 'text' }, 400, 'Mesaje invalide'],
    [{ messages: [{ role: 'system', content: 'x' }] }, 400, 'Mesaje invalide'],
  ] as const) {
    expect(await stranger.ask('/ai/chat', body)).toEqual({ status, body: { error } });
  }
  expect(await stranger.ask(`/imports/${importId}/raport-narativ-ai`)).toMatchObject({ status: 404 });
});

test('the narrative’s dossier holds signals, net figures and sensitive balances', async () => {
  const { userId, ask } = await personWith({ provider: 'deepseek', key });
  const file = emptyBooks();
  // The two accounts differ only in their closing balance, 1000.6 against exactly 1000. Only 5311
  // is expected in the dossier, rounded to 1001.
  file.account('5311', { opening_debit_balance: 900, closing_debit_balance: 1000.6 });
  file.account('542', { opening_debit_balance: 900, closing_debit_balance: 1000 });
  file.post([debit('4111', 5000), credit('707', 5000)]);
  // Closing 707 into 121 debits it with the same 5,000. The turnover must still read 5000 and not
  // cancel out to zero.
  file.post([debit('707', 5000), credit('121', 5000)]);
  file.post([debit('628', 1200), credit('401', 1200)]);
  const { importId } = await importFixture(getDatabase(), file, { userId });
  const add = (status: string, rule: string, details: string) =>
    getDatabase().run(
      'INSERT INTO verificari (import_id, categorie, regula, cod_regula, status, detalii) VALUES (?, ?, ?, ?, ?, ?)',
      [importId, 'Test', `Titlu ${rule}`, rule, status, details],
    );
  // The warning is added before the error, yet the dossier must list the error first.
  await add('avertisment', 'A-1', '');
  // The tags are removed and the rest is cut to 220 characters: 'Sold ' takes five, which leaves
  // 215 of the 300 letters.
  await add('eroare', 'Z-1', `<div style="color:red"><strong>Sold</strong> ${'ș'.repeat(300)}</div>`);
  await ask(`/imports/${importId}/raport-narativ-ai`);

  const { messages, max_tokens } = ai.asked[0]?.json as {
    messages: { content: string }[];
    max_tokens: number;
  };
  expect(max_tokens).toBe(4096);
  const dossier = messages.at(-1)?.content.split('=== DOSAR ===\n')[1]?.split('\n') ?? [];
  expect(dossier.slice(1)).toEqual([
    `- [eroare] Z-1 Titlu Z-1 — Sold ${'ș'.repeat(215)}`,
    '- [avertisment] A-1 Titlu A-1',
    '',
    'CIFRE-CHEIE PE PERIOADĂ: cifră de afaceri (RC 70x): 5000 RON; salarii (641): 0 RON; servicii terți (62x): 1200 RON; total cheltuieli (6x): 1200 RON.',
    'SOLDURI SENSIBILE (cont: debit inițial→final | credit inițial→final):',
    '- 5311: D 900→1001 | C 0→0',
  ]);

  // An own account is asked for before anything is read; the server's key counts for one provider.
  settings.aiKeys = { anthropic: null, openai: 'key-of-the-server' };
  await saveAiSettings(userId, { provider: 'openai' });
  expect(await ask(`/imports/${importId}/raport-narativ-ai`)).toMatchObject({
    status: 400,
    body: { noAiAccount: true },
  });
});

it('stops asking when nobody reads the answer any more', async () => {
  const { userId } = await personWith({ provider: 'deepseek', key });
  const token = generateToken({ id: userId, email: '', role: 'user' });
  ai.fault = 'silent';
  const before = ai.brokenOff;
  const reader = new AbortController();
  // Uses fetch directly because the test needs the reply while its body is still open, and a
  // signal to break it off.
  const reply = await fetch(`${server.base}/api/ai/chat`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify(question),
    signal: reader.signal,
  });
  // The status arrives although the provider has sent nothing yet, so the stream opens before the
  // answer starts.
  expect(reply.status).toBe(200);
  await expect.poll(() => ai.asked.length).toBe(1);
  reader.abort();
  // Leaving must also end the request to the provider, which would otherwise go on for nobody. It
  // is no failure, so nothing is logged.
  await expect.poll(() => ai.brokenOff).toBe(before + 1);
  expect(log).not.toHaveBeenCalled();
});
