/*
 * Plays one scene in a browser context of its own and returns the text read on the way, with a
 * picture if the scene names one. After the address and after each step it waits until the
 * requests have ended and two screenshots in a row are equal, and only then reads the text. The
 * picture comes last: the window grows, the marks are drawn, and the clip is measured anew. The
 * functions for the clock and the marks run inside the page, so they can use only what is handed
 * to them, nothing from this module.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import type { Scene, Walk } from './scene.ts';
import { newAccount, type World } from './world.ts';

/** The layout that readers know. */
const viewport = { width: 1440, height: 1000 };

/** What a scene looks like, and everything that can be read there on the way. */
export interface Seen {
  picture: Buffer | null;
  text: string;
}

export async function walkThrough(scene: Scene, world: World, browser: Browser): Promise<Seen> {
  const { by = 'ana' } = scene;
  // A newcomer's account is made for this scene alone, so what the scene changes does not show in
  // Ana's pictures.
  const account = by === 'ana' ? world.ana : by === 'visitor' ? null : await newAccount(world.base);
  const context = await browser.newContext({
    viewport,
    deviceScaleFactor: 1.5,
    colorScheme: 'light',
    reducedMotion: 'reduce',
    timezoneId: 'Europe/Bucharest',
    locale: 'ro-RO',
    ...account?.browser,
  });
  // Goes in before the page exists, so it runs ahead of the application's own scripts, again in
  // each document that is opened. The time is fixed once for the whole scene.
  await context.addInitScript(holdClock, Date.now());
  if (account) await context.addInitScript(account.settle);
  const page = await context.newPage();
  page.setDefaultTimeout(15_000);
  // Must listen before the address is opened, or the first requests would go uncounted.
  const isQuiet = watchRequests(page);
  const texts: string[] = [];
  const walk: Walk = { page, context, world, alsoRead: (text) => texts.push(text) };
  try {
    // In an address, ":trading-08" gives the name "trading-08" and is replaced by that import's
    // number. Digits directly after a colon are left alone, since a name begins with letters.
    const path = scene.at.replace(/:([a-z]+(?:-\d+)?)/g, (_, name: string) => {
      const id = world.imports[name];
      if (!id) throw new Error(`No import is called ${name}`);
      return String(id);
    });
    await page.goto(world.base + path);
    await settle(page, isQuiet);
    texts.push(await readText(page));
    for (const step of scene.press ?? []) {
      if (typeof step === 'string') await press(page, step);
      else await step(walk);
      await settle(page, isQuiet);
      // Read after each step, so a label still counts when a later step closes the dialog it stood
      // in.
      texts.push(await readText(page));
    }
    return {
      picture: scene.picture ? await takePicture(page, scene, isQuiet) : null,
      text: texts.join('\n'),
    };
  } finally {
    // The caller catches errors and goes on with the same browser, so the context must close after
    // a failure too.
    await context.close();
  }
}

/** The first button, link, tab or field of this name. */
async function press(page: Page, label: string): Promise<void> {
  const roles = ['button', 'link', 'tab', 'menuitem', 'option', 'switch', 'checkbox', 'radio'] as const;
  const any = roles.map((role) => page.getByRole(role, { name: label }));
  // The joined locators match in the order of the document, not of the roles. A role's name may
  // match in part and in any case, while plain text must match whole.
  const target = any.reduce((all, one) => all.or(one)).or(page.getByText(label, { exact: true }));
  await target.filter({ visible: true }).first().click();
}

/** Answers whether all that the page asked for has come; streams of events have no end. */
function watchRequests(page: Page): () => boolean {
  const open = new Set<unknown>();
  page.on('request', (request) => {
    if (request.resourceType() !== 'eventsource') open.add(request);
  });
  page.on('requestfinished', (request) => open.delete(request));
  // A failed request must leave the set as well, or the page would never count as quiet.
  page.on('requestfailed', (request) => open.delete(request));
  return () => open.size === 0;
}

/** Waits until everything has come and nothing moves. */
async function settle(page: Page, isQuiet: () => boolean): Promise<void> {
  let before: Buffer | null = null;
  // Sixty turns of 150 ms make at least 9 seconds. After that it only warns, and the scene goes on
  // with the page as it is.
  for (let turn = 0; turn < 60; turn += 1) {
    await wait(150);
    if (!isQuiet()) continue;
    const now = await page.screenshot({ caret: 'hide' });
    if (before?.equals(now)) return;
    before = now;
  }
  console.warn(`  ${page.url()} nu se liniștește.`);
}

/** Texts, and what fields, pictures and buttons without a text are called. */
function readText(page: Page): Promise<string> {
  // The body's text is what is displayed, with capitals as the styles make them; textContent adds
  // the text as written, and hidden text. Elements with children count only for the listed tags,
  // where a label may be split among them. Backslashes are doubled because the template takes one
  // away.
  return page.evaluate(`[
    document.body.innerText,
    ...Array.from(document.querySelectorAll('body *:not(script, style)'), (element) => [
      element.childElementCount === 0 || /^(BUTTON|A|LABEL|TH|TD|H\\d|SUMMARY|P|LI)$/.test(element.tagName)
        ? element.textContent : '',
      element.getAttribute('aria-label'), element.title, element.placeholder, element.alt,
      element.tagName === 'INPUT' && element.type !== 'password' ? element.value : '',
    ].filter(Boolean).join('\\n')),
  ].join('\\n')`);
}

/** The window grows until everything is in it: nothing is scrolled away. */
async function takePicture(
  page: Page,
  { frame = ['main'], marks = [], width = Infinity, height = Infinity, picture }: Scene,
  isQuiet: () => boolean,
): Promise<Buffer> {
  const first = (selector: string) => page.locator(selector).filter({ visible: true }).first();
  const measure = async () => {
    const drawn = await page.locator('[data-mark]').all();
    const boxes = await Promise.all([...frame.map(first), ...drawn].map((element) => element.boundingBox()));
    const found = boxes.map((box, index) => {
      if (!box) throw new Error(`${picture}: ${frame[index]} is not to be seen`);
      return box;
    });
    // The first selector alone decides the margin. An element from x 300 to 500 gives a clip from
    // 288 to 512, but a dialog is cut at its very edge.
    const margin = ['main', 'role=dialog'].includes(frame[0]!) ? 0 : 12;
    const x = Math.max(0, Math.min(...found.map((box) => box.x)) - margin);
    const y = Math.max(0, Math.min(...found.map((box) => box.y)) - margin);
    const right = Math.min(
      x + width,
      viewport.width,
      Math.max(...found.map((box) => box.x + box.width)) + margin,
    );
    const bottom = Math.min(y + height, Math.max(...found.map((box) => box.y + box.height)) + margin);
    return { x, y, width: right - x, height: bottom - y };
  };
  // Boxes are measured from the window's corner, so a scrolled page would shift them.
  await page.evaluate('scrollTo(0, 0)');
  const whole = await measure();
  const own = page.viewportSize() ?? viewport;
  // Content that ends at 1580 in a window of 1000 makes the window 1580 high. The layout may move
  // with it, hence the new wait and the second measuring below.
  if (whole.y + whole.height > own.height) {
    await page.setViewportSize({ ...own, height: Math.ceil(whole.y + whole.height) });
    await settle(page, isQuiet);
  }
  // Only after the growing: a mark has a fixed place, worked out from where its element stands at
  // that moment.
  for (const [index, mark] of marks.entries()) await first(mark).evaluate(drawMark, index + 1);
  const clip = await measure();
  if (clip.width > 900) console.log(`  ${picture}: ${Math.round(clip.width)} pixeli lățime`);
  return page.screenshot({ clip, animations: 'disabled', caret: 'hide' });
}

/** Runs in the page, whose timers go on: some pages ask again after a while. */
function holdClock(now: number): void {
  const SystemDate = Date;
  // Only a call without arguments gets the held time; a date built from parts or a string stays
  // what it says.
  globalThis.Date = class extends SystemDate {
    constructor(...parts: []) {
      if (parts.length === 0) super(now);
      else super(...parts);
    }
    static override now(): number {
      return now;
    }
  } as DateConstructor;
}

/** Runs in the page. Dialogs lie above everything else, so a mark in one must stand in it. */
function drawMark(element: unknown, number: number): void {
  interface Element {
    ownerDocument: { body: Element; createElement: (tag: string) => Element };
    closest: (selector: string) => Element | null;
    getBoundingClientRect: () => { x: number; y: number; height: number };
    append: (mark: Element) => void;
    setAttribute: (name: string, value: string) => void;
    textContent: string;
  }
  const at = element as Element;
  const { x, y, height } = at.getBoundingClientRect();
  const mark = at.ownerDocument.createElement('b');
  mark.textContent = String(number);
  mark.setAttribute('data-mark', '');
  // The mark stands 30 pixels left of the element, centred on at most its first 60 pixels. With x
  // 10, y 100 and height 200, left is 2 rather than -20, and top is 100 + 30 - 13 = 117.
  mark.setAttribute(
    'style',
    `position: fixed; z-index: 99999; left: ${Math.max(2, x - 30)}px; top: ${y + Math.min(height, 60) / 2 - 13}px;
     width: 26px; height: 26px; box-sizing: border-box; border: 2px solid #fff; border-radius: 50%;
     background: #dc2626; color: #fff; font: 700 14px/22px sans-serif; text-align: center;
     box-shadow: 0 1px 4px rgb(0 0 0 / 40%)`,
  );
  (at.closest('dialog, [popover]') ?? at.ownerDocument.body).append(mark);
}
