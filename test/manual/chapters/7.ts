/*
 * Shows for chapter 7 the views that span several periods or companies. Small factories make the
 * steps for choosing a company, filling a select or adding to a group, each waiting on the page
 * where the next step depends on it. The scene of 7.8 starts without data and so imports two
 * companies before it can group them.
 */
import { soundXml } from '../../fixtures/soundBooks/index.ts';
import type { Scene, Walk } from '../scene.ts';

const name = 'Băcănia Dealul Verde SRL';
/**
 * The two codes that 7.8 adds to its group, once the files of both companies are imported.
 */
const grocer = '57120345';
const architects = '57618731';

/**
 * Returns a list to be spread into `press`. It begins at the menu and ends when the verification
 * is done, so two uploads can follow each other in one walk.
 */
const upload = (company: 'trading' | 'services'): NonNullable<Scene['press']> => [
  'Verifică o declarație SAF-T',
  ({ page }) =>
    page.locator('input[type=file]').setInputFiles({
      name: `D406_${company}.xml`,
      mimeType: 'text/xml',
      buffer: Buffer.from(soundXml(company, '2025-09')),
    }),
  'Importă și Verifică',
  ({ page }) => page.getByText('Vezi Verificările').waitFor({ timeout: 60_000 }),
];
const addFirm =
  (code: string) =>
  async ({ page }: Walk) => {
    await page.getByLabel('CUI firmă').fill(code);
    await page.getByRole('button', { name: 'Adaugă', exact: true }).click();
    // Waits until the code is listed, so that the next company is not typed while this one is
    // still being added.
    await page.getByLabel('Firmele grupului').getByText(code).waitFor();
  };
const openFirm =
  (name: string) =>
  async ({ page }: Walk) => {
    // The click gives the field the focus, which the typing below needs: `keyboard.type` writes to
    // whatever has it.
    await page.getByRole('combobox', { name: 'CUI Firmă' }).click();
    await page.keyboard.type(name);
    await page.getByRole('option', { name }).click();
  };
const select =
  (field: string, choice: RegExp | string) =>
  async ({ page }: Walk) => {
    // `selectOption` wants an option's whole label, while callers give only a part, such as
    // 'Tâmplăria'. So the first option containing that part is found and its own trimmed text is
    // used as the label.
    const option = page.getByLabel(field, { exact: true }).locator('option').filter({ hasText: choice });
    await page
      .getByLabel(field, { exact: true })
      .selectOption({ label: (await option.first().innerText()).trim() });
  };

export const scenes: Scene[] = [
  {
    sections: ['7.1'],
    at: '/app',
    press: ['Comparație perioade', openFirm(name)],
    picture: '7-comparatie',
    frame: ['.card:has-text("Date comparative")'],
    width: 600,
  },
  { sections: ['7.2'], at: '/app', press: ['Istoric verificări', openFirm(name)] },
  { sections: ['7.3'], at: '/app', press: ['Dashboard Multi-Perioadă', openFirm(name)] },
  {
    sections: ['7.4'],
    at: '/app',
    press: ['Sinteză sume pe firme'],
    picture: '7-sinteza',
    frame: ['.card:has(table)'],
    width: 770,
  },
  { sections: ['7.5'], at: '/app', press: ['Portofoliu clienți'] },
  { sections: ['7.5'], at: '/app/import/:sample' },
  {
    sections: ['7.6'],
    at: '/app',
    press: [
      'Analiză produse',
      select('Firma', name),
      'Analizează',
      ({ page }) => page.getByRole('button', { name: 'Cafea boabe 250 g' }).first().click(),
      'Marje',
      'Oportunități',
      'Alerte',
    ],
  },
  {
    sections: ['7.7'],
    at: '/app',
    press: ['Statistică UE', select('Firma', 'Tâmplăria'), select('Trimestru', 'Trim. I '), 'Afișează'],
  },
  {
    sections: ['7.8'],
    by: 'newcomer',
    at: '/app',
    press: [
      ...upload('trading'),
      ...upload('services'),
      'Situații consolidate',
      ({ page }) => page.getByLabel('Nume grup nou').fill('Grupul Popescu'),
      'Creează',
      addFirm(grocer),
      addFirm(architects),
      'Generează raportul',
      'Intragrup & Oglindă',
    ],
  },
];
