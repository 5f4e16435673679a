/*
 * Covers the declarations of chapter 6: checking, making and comparing them, and fetching invoices
 * from e-Factura. Two files are built in memory when the module loads, an April D394 and a
 * September SAF-T, and are handed to file inputs without touching the disk. The e-Factura steps
 * are kept as two lists, so that one scene can stop after the first and another can go on with the
 * second.
 */
import { d394 } from '../../fixtures/declarations.ts';
import { firmNamed } from '../../fixtures/firms.ts';
import { soundXml } from '../../fixtures/soundBooks/index.ts';
import type { Scene, Walk } from '../scene.ts';

/** A link or a button of just this name; pages often have longer ones too. */
const exactly =
  (role: 'link' | 'button', name: string) =>
  ({ page }: Walk) =>
    page.getByRole(role, { name, exact: true }).first().click();
/**
 * The long type is simply whatever Playwright's `setInputFiles` takes, here a file in memory with
 * name, type and bytes.
 */
const upload = (file: Parameters<ReturnType<Walk['page']['locator']>['setInputFiles']>[0]) => (walk: Walk) =>
  walk.page.locator('input[type=file]').first().setInputFiles(file);

/** The sample company's next month, with purchases from whom it should not have deducted VAT. */
const purchases = [
  ['Gaterul Arieșului SRL', 9400],
  ['Metal Global Impex SRL', 3100],
  ['Enache Petru PFA', 1250],
  ['Spații Birouri Avram SRL', 2800],
] as const;
/**
 * One purchase line for each supplier, with its code looked up by name. VAT is 19% of the base in
 * whole lei: 9400 gives 1786, and 1250 gives 237.5, which rounds to 238.
 */
const april = d394({
  luna: 4,
  cui: '41872368',
  den: 'Tâmplăria Făget SRL',
  operations: purchases.map(([name, baza]) => ({
    tip: 'A',
    cuiP: firmNamed(name).code,
    denP: name,
    nrFact: 1,
    baza,
    tva: Math.round(baza * 0.19),
  })),
});

/**
 * Has the shape Playwright expects of a file that exists only in memory.
 */
const september = {
  name: 'D406_2025_09.xml',
  mimeType: 'text/xml',
  buffer: Buffer.from(soundXml('trading', '2025-09')),
};

/** From the first import by way of the certificate to the comparison. */
const efactura: NonNullable<Scene['press']> = [
  upload(september),
  'Importă și Verifică',
  ({ page }) => page.getByText('Vezi Verificările').waitFor({ timeout: 60_000 }),
  'Setări',
  ({ page }) => page.getByRole('button', { name: 'Conectează semnătura la SPV' }).click(),
  ({ page }) => page.getByRole('link', { name: 'Crișan Daniela' }).click(),
  'Preia și istoricul',
  ({ page }) => page.getByText('Se preiau facturile').waitFor({ state: 'hidden' }),
];
/**
 * Continues where `efactura` ends, since it needs both the imported file and the fetched invoices.
 * The automatic matching must be switched on and saved before 'Re-verificare', whose results are
 * then awaited by the text of a finding. The save button is sought inside its own form, because
 * other forms may have one of the same name.
 */
const compare: NonNullable<Scene['press']> = [
  'Setări',
  ({ page }) => page.getByLabel('Activează corelarea automată').check(),
  ({ page }) =>
    page
      .locator('form:has-text("Activează corelarea automată")')
      .getByRole('button', { name: 'Salvează' })
      .click(),
  'Dashboard SAF-T',
  ({ page }) => page.getByRole('link', { name: 'Verificări', exact: true }).first().click(),
  'Re-verificare',
  ({ page }) => page.getByText('Factură primită în e-Factura').first().waitFor({ timeout: 60_000 }),
  'Toate categoriile',
];

/**
 * Scenes that upload a file of their own or connect a certificate run as 'newcomer'; the others
 * work on data that is already there. The last scene spreads `efactura` and `compare` into one
 * list and closes the opened invoice with Escape in between, so that it does not cover the menu.
 */
export const scenes: Scene[] = [
  {
    sections: ['6.1'],
    at: '/app',
    press: ['Verificare D394 / D390', ({ page }) => page.getByRole('row', { name: 'D394_' }).click()],
  },
  {
    sections: ['6.1'],
    by: 'newcomer',
    at: '/app',
    press: [
      'Verificare D394 / D390',
      upload({ name: 'D394_41872368_2025_04.xml', mimeType: 'text/xml', buffer: Buffer.from(april) }),
      ({ page }) => page.getByText('Înapoi la listă').waitFor(),
    ],
    picture: '6-parteneri',
    frame: ['.card:has-text("Rezultate verificare")'],
  },
  {
    sections: ['6.2'],
    at: '/app',
    press: [
      'Dashboard SAF-T',
      exactly('link', 'Sumar'),
      exactly('link', 'D394'),
      exactly('button', 'Descarcă XML'),
    ],
  },
  {
    sections: ['6.3'],
    at: '/app/import/:sample',
    press: [
      exactly('link', 'D390'),
      async ({ page }) => {
        // Must be exact: names otherwise match by part and without regard to case, and 'Prenume
        // declarant' contains 'nume declarant'.
        await page.getByLabel('Nume declarant', { exact: true }).fill('Făgețan');
        await page.getByLabel('Prenume declarant').fill('Ioana');
        await page.getByLabel('Funcție').fill('Administrator');
        await page.getByLabel('Adresa').fill('Str. Morii 8, Făget');
      },
      exactly('button', 'Descarcă XML'),
    ],
  },
  {
    sections: ['6.4'],
    at: '/app',
    press: [
      'Rapoarte D394 / D390',
      ({ page }) => page.getByRole('checkbox').first().check(),
      'Generează rapoarte',
    ],
  },
  {
    sections: ['6.5'],
    at: '/app',
    press: [
      'Corelație cu SAF-T',
      exactly('button', 'Verifică'),
      'Comparare Declarații',
      ({ page }) => page.getByRole('button', { name: 'Vezi' }).first().click(),
      ({ page }) => page.getByText('Achiziții (A, fără TVA la încasare) cota 19% — Bază').click(),
    ],
    picture: '6-comparare',
    frame: ['role=dialog'],
  },
  {
    sections: ['6.6'],
    by: 'newcomer',
    at: '/app/upload',
    press: efactura,
    picture: '6-efactura',
    frame: ['.card:has-text("Sincronizare automată")', '.card:has-text("Facturi arhivate")'],
    height: 480,
  },
  {
    sections: ['6.6'],
    by: 'newcomer',
    at: '/app/upload',
    press: [
      ...efactura,
      ({ page }) => page.getByRole('row', { name: 'Primită' }).first().click(),
      ({ page }) => page.keyboard.press('Escape'),
      ...compare,
    ],
  },
];
