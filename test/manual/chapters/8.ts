/*
 * Shows for chapter 8 what the registries say about companies: monitored partners, the fiscal
 * calendar, the ANAF widget, bulk checks, CAEN codes and a company's own page. Company codes are
 * looked up by name in the fixtures, so the steps type the same codes that the test data knows.
 * After a request the steps often wait for a text of the answer, because the next step or the
 * picture needs it.
 */
import { firmNamed } from '../../fixtures/firms.ts';
import { soundXml } from '../../fixtures/soundBooks/index.ts';
import type { Scene } from '../scene.ts';

const codeOf = (name: string) => firmNamed(name).code;
/**
 * Used in four places: added by hand to the monitored partners, opened as a partner's page, sought
 * in the widget and listed among the suppliers.
 */
const inactive = codeOf('Metal Global Impex SRL');
/**
 * Gives the newcomer of 8.1 an import, from which 'Rulează acum' can gather partners.
 */
const september = {
  name: 'D406_2025_09.xml',
  mimeType: 'text/xml',
  buffer: Buffer.from(soundXml('trading', '2025-09')),
};
/** Of whom the registries say different things, and a slip of the pen. */
const suppliers = [
  codeOf('Distribuție Alimentară Nord SRL'),
  codeOf('Spații Birouri Avram SRL'),
  codeOf('Enache Petru PFA'),
  inactive,
  codeOf('Rapid Construct Sud SRL'),
  '12345678',
].join('\n');

/**
 * In 8.1 the scan must report 'Am scanat' before the settings are saved, and the code added by
 * hand is awaited inside the region of monitored partners, not just anywhere on the page. In 8.4
 * the fields are chosen before 'Verifică la ANAF', as they decide what is asked for.
 */
export const scenes: Scene[] = [
  {
    sections: ['8.1'],
    by: 'newcomer',
    at: '/app/upload',
    press: [
      ({ page }) => page.locator('input[type=file]').setInputFiles(september),
      'Importă și Verifică',
      ({ page }) => page.getByText('Vezi Verificările').waitFor({ timeout: 60_000 }),
      'Monitorizare Parteneri',
      'Adăugare automată parteneri',
      'Rulează acum',
      ({ page }) => page.getByText('Am scanat').waitFor(),
      'Salvează setări',
      'Adăugare automată parteneri',
      ({ page }) => page.getByLabel('CUI *').fill(inactive),
      '+ Adaugă',
      ({ page }) =>
        page.getByRole('region', { name: 'Parteneri monitorizați' }).getByText(inactive).waitFor(),
    ],
    picture: '8-parteneri',
    frame: ['.card:has-text("Reverificare ANAF")'],
  },
  { sections: ['8.1'], at: `/app/partener/${inactive}` },
  { sections: ['8.2'], at: '/app', press: ['Calendar Fiscal'] },
  {
    sections: ['8.3'],
    at: '/app',
    press: [
      ({ page }) => page.locator('[data-tour=anaf-widget] button').first().click(),
      ({ page }) => page.getByPlaceholder('Introdu CUI sau nume firmă').fill(inactive),
      ({ page }) => page.keyboard.press('Enter'),
      ({ page }) => page.getByText('Scor Altman Z').waitFor(),
    ],
    picture: '8-widget',
    frame: ['role=dialog >> .states', 'role=dialog >> .facts'],
  },
  {
    sections: ['8.4'],
    at: '/app',
    press: [
      'Verificare Bulk CUI',
      ({ page }) => page.getByLabel('Lista de CUI-uri').fill(suppliers),
      async ({ page }) => {
        const basic = page.getByRole('group', { name: 'Date de bază' });
        // Only boxes still ticked are considered, and names match by part: 'CAEN' fits 'CAEN
        // autorizate' too, so `first()` takes the earlier of the two and the next round seeks the
        // longer name. A field whose box is not ticked would leave `uncheck` waiting until it
        // times out.
        for (const field of ['CAEN', 'CAEN autorizate', 'Sediul', 'Domiciliul', 'Formă', 'Reprezentanți']) {
          await basic.getByRole('checkbox', { name: field, checked: true }).first().uncheck();
        }
      },
      'Verifică la ANAF',
      ({ page }) => page.getByText('2. Rezultate verificare').waitFor(),
    ],
    picture: '8-lista',
    frame: ['.card:has-text("2. Rezultate verificare")'],
  },
  {
    sections: ['8.5'],
    at: '/app',
    press: [
      'Coduri CAEN',
      ({ page }) => page.getByLabel('Cod CAEN sau denumire').fill('mobil'),
      'Caută',
      '3109',
      ({ page }) => page.keyboard.press('Escape'),
      'Firme cu acest CAEN',
    ],
  },
  {
    sections: ['8.6', '8.7'],
    by: 'newcomer',
    at: '/app',
    press: [
      'Verificare CUI',
      ({ page }) => page.getByLabel('Caută o firmă').fill('metal global'),
      ({ page }) => page.keyboard.press('Enter'),
      ({ page }) => page.getByRole('link', { name: 'METAL GLOBAL IMPEX SRL', exact: true }).click(),
      ({ page }) => page.getByRole('button', { name: 'dosare găsite' }).click(),
      ({ page }) => page.getByRole('button', { name: 'Urmărește dosar' }).first().click(),
    ],
    picture: '8-firma',
    frame: ['.card:has-text("Conexiuni cu alte firme")', '.card:has-text("Reprezentanți legali")'],
  },
];
