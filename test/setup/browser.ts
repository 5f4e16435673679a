import axe from 'axe-core';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { chromium, type Browser, type BrowserContextOptions, type Locator, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect } from 'vitest';
import { chromiumPath } from './chromium.ts';

const pictures = join(import.meta.dirname, '../e2e/pictures');

export const narrow: BrowserContextOptions = { viewport: { width: 390, height: 844 }, hasTouch: true };

/**
 * A browser for the tests of one file. Every visitor is a person of their own, with an empty storage:
 *
 *     const visit = useBrowser();
 *     const { page, faults } = await visit(narrow);
 */
export function useBrowser() {
  let browser: Browser;
  beforeAll(async () => {
    browser = await chromium.launch({ executablePath: chromiumPath() });
  });
  afterAll(() => browser.close());

  return async (options: BrowserContextOptions = {}) => {
    const context = await browser.newContext({
      viewport: { width: 1440, height: 1000 },
      timezoneId: 'Europe/Bucharest',
      ...options,
    });
    const page = await context.newPage();
    page.setDefaultTimeout(30_000);
    return { context, page, faults: watchFaults(page) };
  };
}

/** Everything that went wrong in a page without the visitor being told. */
function watchFaults(page: Page): string[] {
  const faults: string[] = [];
  page.on('pageerror', (error) => faults.push(error.message));
  page.on('console', (message) => {
    if (message.type() === 'error' || message.type() === 'warning') faults.push(message.text());
  });
  page.on('response', (response) => {
    if (response.status() >= 400) faults.push(`${response.status()} ${response.url()}`);
  });
  return faults;
}

/** Types so fast that no search can begin between two keys, however busy the machine is. */
export function typeAtOnce(box: Locator, text: string): Promise<void> {
  return box.evaluate((input: { value: string } & EventTarget, keys) => {
    for (const key of keys) {
      input.value += key;
      input.dispatchEvent(new Event('input', { bubbles: true }));
    }
  }, text);
}

/**
 * Takes pictures for people to look at, and lets no serious barrier pass. A page of the client in its
 * light theme is looked at in the dark one too.
 */
export async function lookAt(page: Page, name: string): Promise<void> {
  await lookOnce(page, name);
  if ((await page.evaluate('document.documentElement.dataset.theme')) !== 'light') return;
  await page.evaluate("document.documentElement.dataset.theme = 'dark'");
  await lookOnce(page, `${name}-intunecat`);
  await page.evaluate("document.documentElement.dataset.theme = 'light'");
}

async function lookOnce(page: Page, name: string): Promise<void> {
  mkdirSync(pictures, { recursive: true });
  await page.screenshot({ path: join(pictures, `${name}.png`), animations: 'disabled' });
  await page.evaluate(axe.source);
  const { violations } = await page.evaluate<axe.AxeResults>('axe.run()');
  const barriers = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical');
  expect(barriers.map(({ id, nodes }) => `${name}: ${id} at ${nodes[0]?.target.join(' ')}`)).toEqual([]);
}
