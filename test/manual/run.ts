import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { chromium } from 'playwright-core';
import { startSmtpServer } from '../peers/smtpServer.ts';
import { chromiumPath } from '../setup/chromium.ts';
import { plain, quotedLabels } from './labels.ts';
import { lookAlike, pixelsOf, smallPng } from './pixels.ts';
import type { Scene } from './scene.ts';

/*
 * Walks through the application as the manual tells it, chapter by chapter: writes the pictures that look different,
 * and ends with an error when a label that a section quotes stands on none of its pages.
 */

const only = process.argv.slice(2).map(Number);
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
const { manualFolder, readChapters } = await import('../../server/services/support/manualChapters.ts');
const world = await createWorld(mailServer.mails);
const browser = await chromium.launch({ executablePath: chromiumPath() });

let faults = 0;
const taken = new Set<string>();
for (const chapter of await readChapters()) {
  if (only.length > 0 && !only.includes(chapter.number)) continue;
  const { scenes } = (await import(`./chapters/${chapter.number}.ts`)) as { scenes: Scene[] };
  console.log(`Capitolul ${chapter.number}`);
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
    for (const label of labels) {
      if (!texts.get(section)?.includes(label)) complain(`${section}: „${label}” nu se află pe paginile ei`);
    }
  }
}
if (only.length === 0) {
  await keepSampleReport();
  await lookForStrayPictures();
}
console.log(faults === 0 ? 'Manualul corespunde aplicației.' : `${faults} nepotriviri.`);
process.exit(faults === 0 ? 0 : 1);

function complain(text: string): void {
  faults += 1;
  console.error(`  ${text}`);
}

/** Pictures that nobody could tell apart stay as they are. */
async function keep(name: string, picture: Buffer): Promise<void> {
  taken.add(name);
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

/** Each picture is taken by a scene and shown by a chapter. */
async function lookForStrayPictures(): Promise<void> {
  const chapters = await readChapters();
  for (const { faults } of chapters) faults.forEach(complain);
  const shown = new Set(
    chapters.flatMap(({ blocks }) =>
      blocks.flatMap((block) => (block.kind === 'picture' ? [basename(block.file)] : [])),
    ),
  );
  for (const name of readdirSync(manualFolder).filter((file) => file.endsWith('.png'))) {
    if (!shown.has(name)) complain(`${name} nu apare în niciun capitol`);
    else if (!taken.has(name)) complain(`${name} nu este făcută de nicio scenă`);
  }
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
  // Each drawing gets a number and a time of its own.
  const contentOf = (pdf: Buffer) => pdf.toString('latin1').replace(/\/ID \[.*?\]|\(D:\d+Z\)/gs, '');
  if (existsSync(file) && contentOf(readFileSync(file)) === contentOf(report)) return;
  writeFileSync(file, report);
  console.log('  landing/model-raport-financiar.pdf');
}
