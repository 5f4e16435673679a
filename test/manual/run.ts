import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { startSmtpServer } from '../peers/smtpServer.ts';
import { chromiumPath } from '../setup/chromium.ts';
import { manualFolder, plain, quotedLabels } from './labels.ts';
import { lookAlike, pixelsOf, smallPng } from './pixels.ts';
import type { Scene } from './scene.ts';

/*
 * Walks through the application as the manual tells it, chapter by chapter: writes the pictures that look different,
 * and ends with an error when a label that a section quotes stands on none of its pages.
 */

const only = process.argv.slice(2).map(Number);
const chapters = Array.from({ length: 10 }, (_, place) => place + 1).filter(
  (chapter) => only.length === 0 || only.includes(chapter),
);
const mailServer = await startSmtpServer();
Object.assign(process.env, {
  SMTP_HOST: mailServer.host,
  SMTP_PORT: String(mailServer.port),
  SMTP_USER: mailServer.user,
  SMTP_PASS: mailServer.password,
  SMTP_FROM: 'Corvanta <noreply@corvanta.ro>',
});
// They read the settings when they are loaded.
const { createWorld } = await import('./world.ts');
const { walkThrough } = await import('./walk.ts');
const world = await createWorld(mailServer.mails);
const browser = await chromium.launch({ executablePath: chromiumPath() });

let faults = 0;
for (const chapter of chapters) {
  const { scenes } = (await import(`./chapters/${chapter}.ts`)) as { scenes: Scene[] };
  console.log(`Capitolul ${chapter}`);
  const texts = new Map<string, string>();
  for (const scene of scenes) {
    try {
      const { picture, text } = await walkThrough(scene, world, browser);
      if (picture) await keep(`${scene.picture}.png`, picture);
      for (const section of scene.sections) texts.set(section, `${texts.get(section) ?? ''}\n${plain(text)}`);
    } catch (error) {
      complain(
        `${scene.sections.join(', ')} ${scene.at}: ${String(error).split('\n').slice(0, 6).join('\n    ')}`,
      );
    }
  }
  for (const [section, labels] of quotedLabels(chapter)) {
    for (const label of new Set(labels)) {
      if (!texts.get(section)?.includes(label)) complain(`${section}: „${label}” nu se află pe paginile ei`);
    }
  }
}
if (only.length === 0) await keepSampleReport();
console.log(faults === 0 ? 'Manualul corespunde aplicației.' : `${faults} nepotriviri.`);
process.exit(faults === 0 ? 0 : 1);

function complain(text: string): void {
  faults += 1;
  console.error(`  ${text}`);
}

/** Pictures that nobody could tell apart stay as they are. */
async function keep(name: string, picture: Buffer): Promise<void> {
  const file = join(manualFolder, name);
  const small = smallPng(await pixelsOf(browser, picture));
  if (existsSync(file)) {
    const before = readFileSync(file);
    if (small.equals(before)) return;
    if (lookAlike(await pixelsOf(browser, small), await pixelsOf(browser, before))) return;
  }
  writeFileSync(file, small);
  console.log(`  ${name} (${Math.round(small.length / 1024)} KB)`);
}

/** What the manual shows of the report for an accountant's clients, on the public site. */
async function keepSampleReport(): Promise<void> {
  const { folders } = await import('../../server/config/folders.ts');
  const reply = await fetch(
    `${world.base}/api/imports/${world.imports.sample}/raport/pdf?token=${world.ana.token}`,
  );
  if (!reply.ok) return complain(`Raportul financiar: ${reply.status}`);
  const report = Buffer.from(await reply.arrayBuffer());
  const file = join(folders.landing, 'model-raport-financiar.pdf');
  if (existsSync(file) && readFileSync(file).equals(report)) return;
  writeFileSync(file, report);
  console.log('  landing/model-raport-financiar.pdf');
}
