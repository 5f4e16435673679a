/*
 * Drives sign-in, password, two-step and mail server forms through their visible Romanian labels,
 * so a changed label breaks these helpers. They return after the last click or entry without
 * waiting for the outcome, which is left to the caller. For two-step sign-in, `startPairing` comes
 * first and hands back a source of codes, one of which goes to `confirmPairing`.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { TOTP } from 'otpauth';
import type { Page } from 'playwright-core';
import { appFolder } from '../../server/config/folders.ts';
import type { startSmtpServer } from '../peers/smtpServer.ts';

/* What a user does on the settings page, on the web and in the desktop program alike. */

/** A script for the page of somebody who knows the tour and has read the news. */
export function knowsProgram(userId: number): string {
  // Read as text, not imported. An entry counts when its id stands on an indented line of its own:
  // `  id: 'abc',` gives abc. With a second quoted value on that line, the match would run on to
  // the last quote.
  const entries = readFileSync(join(appFolder, 'client/src/content/whatsNew.ts'), 'utf8');
  const news = JSON.stringify([...entries.matchAll(/^ +id: '(.+)'/gm)].map(([, id]) => id));
  // Only the text of a script: nothing is stored until the caller evaluates it on a page of the
  // right origin.
  return `localStorage.setItem('cv-onboarding-${userId}', 'done');
    localStorage.setItem('whatsnewSeen:${userId}', '${news}');`;
}

export async function signInAs(page: Page, email: string, password: string): Promise<void> {
  await page.getByLabel('Email').fill(email);
  await page.getByLabel('Parolă').fill(password);
  await page.getByRole('button', { name: 'Autentificare' }).click();
}

/**
 * A different `repeated` lets a test see how the form takes two passwords that don't match.
 */
export async function changePassword(
  page: Page,
  current: string,
  wanted: string,
  repeated = wanted,
): Promise<void> {
  // Labels match by substring unless told otherwise, and this one is also the beginning of the
  // two-step forms' labels.
  await page.getByLabel('Parola curentă', { exact: true }).fill(current);
  await page.getByLabel('Parola nouă', { exact: true }).fill(wanted);
  await page.getByLabel('Confirmă parola nouă').fill(repeated);
  await page.getByRole('button', { name: 'Schimbă parola' }).click();
}

/** Answers the codes that the paired authenticator shows from then on. */
export async function startPairing(page: Page, password: string): Promise<() => Promise<string>> {
  await page.getByLabel('Parola curentă (pentru activare)').fill(password);
  await page.getByRole('button', { name: 'Configurează 2FA' }).click();
  await page.getByRole('img', { name: 'QR Code' }).waitFor();
  // The secret is read from the page as a user without a camera would, once the QR code shows that
  // pairing has begun.
  const codes = new TOTP({ secret: await page.getByText('Sau introdu manual:').locator('code').innerText() });
  // Call it right before typing. With 3 seconds left it waits them out and gives the next code;
  // with 12 left it gives the present one at once.
  return async () => {
    // A code that is still good when it has been typed.
    if (codes.remaining() < 5000) await setTimeout(codes.remaining());
    return codes.generate();
  };
}

export async function confirmPairing(page: Page, code: string): Promise<void> {
  await page.getByLabel('Introdu codul din 6 cifre').fill(code);
  await page.getByRole('button', { name: 'Activează 2FA' }).click();
}

export async function switchTwoStepOff(page: Page, password: string): Promise<void> {
  await page.getByLabel('Parola curentă (pentru dezactivare)').fill(password);
  await page.getByRole('button', { name: 'Dezactivează 2FA' }).click();
}

type MailServer = Pick<Awaited<ReturnType<typeof startSmtpServer>>, 'host' | 'port' | 'user' | 'password'>;

export async function fillMailServer(page: Page, { host, port, user, password }: MailServer): Promise<void> {
  await page.getByLabel('Server SMTP (host)').fill(host);
  await page.getByLabel('Port', { exact: true }).fill(String(port));
  await page.getByLabel('Utilizator (de obicei adresa de email)').fill(user);
  await page.getByLabel('Parolă', { exact: true }).fill(password);
}
