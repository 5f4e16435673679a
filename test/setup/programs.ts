/*
 * Runs desktop programs under names of the test's choosing, against a web service that knows two
 * accounts. The hooks start that service and put its address in the environment before any test
 * opens a program; at the end they close what is still open, and the service last. `openProgram`
 * stores a running program in a map, where `pageOf` and `closeProgram` find it by name. The page
 * helpers work on such a page, by its controls or by requests that carry the token from its local
 * storage.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll } from 'vitest';
import { startProgram } from '../../desktop/program.ts';
import { startWebService } from '../peers/webService.ts';
import { lookAt } from './browser.ts';
import { useDisplay } from './display.ts';
import { testFolder } from './environment.ts';
import { knowsProgram, signInAs } from './settingsPage.ts';

export const users = ['ana@exemplu.ro', 'ion@exemplu.ro'] as const;

type Program = NonNullable<Awaited<ReturnType<typeof startProgram>>>;

/**
 * The desktop program as it runs on its users' computers, in windows that nobody sees. Each computer is a name, and
 * a data folder of that name.
 */
export function usePrograms() {
  useDisplay();
  const saved = join(testFolder, 'saved');
  const opened: string[] = [];
  const programs = new Map<string, Program>();
  // Ten ports for each worker: worker 2 begins at 3320, and its second new name gets 3321. An
  // eleventh name would reach into the range of worker 3.
  const firstPort = 3300 + 10 * Number(process.env.VITEST_POOL_ID ?? 0);
  let ports = 0;
  let web: Awaited<ReturnType<typeof startWebService>>;

  beforeAll(async () => {
    const account = { password: 'parola', name: null };
    web = await startWebService(
      { id: 71, email: users[0], ...account },
      { id: 72, email: users[1], ...account },
    );
    process.env.WEB_SERVICE_URL = web.url;
    mkdirSync(saved);
  });
  afterAll(async () => {
    // `closeProgram` removes the name from the map during this loop, which a Map's iterator
    // allows.
    for (const name of programs.keys()) await closeProgram(name);
    await web.close();
  });

  return {
    saved,
    opened,
    // A function, because the service exists only once `beforeAll` has run, after this object was
    // returned.
    web: () => web,
    places,
    openProgram,
    closeProgram,
    programOf,
    pageOf: (name: string) => programOf(name).shell.page,
    signIn,
    restore,
    importsOf,
  };

  function places(name: string) {
    const folder = join(testFolder, name);
    // Other tests start programs at the same time.
    const port = join(folder, 'port');
    mkdirSync(folder, { recursive: true });
    // Written once per folder, so a name that is closed and opened again finds its earlier port,
    // and the counter moves on only for a new name.
    if (!existsSync(port)) writeFileSync(port, String(firstPort + ports++));
    return {
      folder,
      saveTo: saved,
      // Records the target, in one list that all programs of the file share.
      open: (target: string) => void opened.push(target),
    };
  }

  async function openProgram(name: string, options = places(name)): Promise<Page> {
    const program = await startProgram(options);
    if (!program) throw new Error('The program runs already');
    programs.set(name, program);
    program.shell.page.setDefaultTimeout(30_000);
    return program.shell.page;
  }

  async function closeProgram(name: string): Promise<void> {
    const { shell, ended } = programOf(name);
    // Removed before the waiting starts, so a second call for the same name fails at once with "is
    // not open".
    programs.delete(name);
    await shell.page.close();
    // Closing the page is what ends the program; after this wait the same name can be opened anew.
    await ended;
  }

  function programOf(name: string): Program {
    const program = programs.get(name);
    if (!program) throw new Error(`${name} is not open`);
    return program;
  }
}

/** Somebody who knows the program and, in a new installation, wants no second step. */
async function signIn(page: Page, email: string, isNew = true): Promise<void> {
  await page.evaluate(knowsProgram(1));
  await signInAs(page, email, 'parola');
  // Accepts both /app/ and /app/setari as the place where signing in leads.
  await page.waitForURL(/\/app\/(setari)?$/);
  if (!isNew) return;
  // The invitation to a second step would come with the first import.
  await page.evaluate(`fetch('/api/auth/2fa-prompt', {
    method: 'POST',
    headers: { Authorization: 'Bearer ' + localStorage.getItem('token'), 'Content-Type': 'application/json' },
    body: '{"action":"dismiss"}',
  })`);
  // The page loaded before the dismissal was stored, so it has to load its state again.
  await page.reload();
}

/**
 * Resolves against the page's present address, so the port need not be known: `setari` becomes
 * /app/setari on the same origin.
 */
export const visit = (page: Page, path: string) => page.goto(new URL(`/app/${path}`, page.url()).href);

async function restore(page: Page, archive: string, isAsked = true): Promise<void> {
  await visit(page, 'setari');
  // Has to listen before the click that opens the chooser, or the event would pass unheard.
  page.once('filechooser', (chooser) => void chooser.setFiles(archive));
  await page.getByRole('button', { name: 'Restaurează din backup' }).click();
  await page.getByRole('button', { name: 'Alege arhiva' }).click();
  if (isAsked) await confirmRestore(page);
}

export async function confirmRestore(page: Page): Promise<void> {
  const question = page.getByRole('dialog', { name: 'Confirmare restaurare' });
  await question.waitFor();
  await lookAt(page, 'desktop-restaurare');
  await question.getByRole('button', { name: 'Restaurează' }).click();
}

function importsOf(page: Page): Promise<unknown[]> {
  // Runs inside the page because the token is in its local storage. The status is not checked: a
  // refusal comes back as its JSON body.
  return page.evaluate(`fetch('/api/imports', {
    headers: { Authorization: 'Bearer ' + localStorage.getItem('token') },
  }).then((reply) => reply.json())`);
}
