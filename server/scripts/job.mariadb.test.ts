/*
 * Runs two jobs as real processes and checks that each finishes and has delivered its alert by
 * then. The mail server, ANAF and the trade register are local peers started once for both cases,
 * and their addresses reach the job through its environment. Each case stores a monitored partner
 * first, since the job has to find that row in the database.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { firms } from '../../test/fixtures/firms.ts';
import { createUser } from '../../test/fixtures/importFixture.ts';
import { startAnaf } from '../../test/peers/anaf.ts';
import { startSmtpServer } from '../../test/peers/smtpServer.ts';
import { startJobProcess } from '../../test/setup/jobProcess.ts';
import { startTradeRegister } from '../../test/setup/tradeRegister.ts';
import { getDatabase } from '../config/database.ts';
import { settings } from '../config/settings.ts';
import { migrate } from '../migrate/index.ts';

let anaf: Awaited<ReturnType<typeof startAnaf>>;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
let register: Awaited<ReturnType<typeof startTradeRegister>>;

beforeAll(async () => {
  await migrate();
  [anaf, smtp, register] = await Promise.all([
    startAnaf(),
    startSmtpServer({ slow: 300 }),
    startTradeRegister(),
  ]);
});
afterAll(() => Promise.all([anaf.close(), smtp.close(), register.close()]));

/**
 * The peers' ports are known only after beforeAll, so the environment is put together at each call
 * and not when the file loads.
 */
const run = (job: string) =>
  startJobProcess(job, {
    ANAF_BASE_URL: anaf.url,
    SMTP_HOST: smtp.host,
    SMTP_PORT: String(smtp.port),
    SMTP_USER: smtp.user,
    SMTP_PASS: smtp.password,
    ONRC_DB_HOST: '127.0.0.1',
    ONRC_DB_PORT: String(register.port),
    ONRC_DB_USER: 'root',
    ONRC_DB_NAME: settings.onrc.name,
  }).ended;

it.each([
  ['partners', 'status_tva', 'Alertă ANAF'],
  ['trade-register', 'onrc_stare_cod', 'Alertă ONRC'],
])('%s ends once its mails are sent', { timeout: 120_000 }, async (job, column, title) => {
  const user = await createUser(getDatabase(), `${job}@exemplu.ro`);
  const insolvent = firms.find(({ insolventFrom, vat }) => insolventFrom && vat)!;
  // The column name comes from the table of cases above, so it can be spliced into the statement;
  // the values go through placeholders.
  await getDatabase().run(`INSERT INTO monitorizare_parteneri (user_id, cui, ${column}) VALUES (?, ?, ?)`, [
    user,
    insolvent.code,
    column === 'status_tva' ? 0 : 1048,
  ]);
  expect((await run(job)).text).toContain(`Lucrarea ${job} s-a încheiat.`);
  // Read right after the process has ended: a job that quit before its mail was delivered would
  // leave no mail here, or the one of the case before.
  expect(smtp.mails.at(-1)?.subject).toMatch(`${title}: `);
});
