/*
 * Describes the scenes of the manual's first chapter as data: who opens which page, what is done
 * there and what the picture shows. Steps in press are functions that receive the Walk, or plain
 * strings, and they are listed in the order in which they make sense. fillRegistration and
 * readMail are steps that several scenes share.
 */
import type { Scene, Walk } from '../scene.ts';

const fillRegistration = async ({ page }: Walk) => {
  await page.getByLabel('Nume complet').fill('Ana Popescu');
  await page.getByLabel('Email').fill('ana@conta-exemplu.ro');
  await page.getByLabel('Parolă').fill('o parolă lungă');
  await page.getByLabel('CUI').fill('41872368');
  // Moves the focus out of the code field; the text awaited next tells that the company was found.
  await page.getByLabel('Numele firmei').focus();
  await page.getByText('Firmă identificată pe ANAF').waitFor();
  // all() takes the boxes present at that moment and does not wait for more.
  for (const consent of await page.getByRole('checkbox').all()) await consent.check();
};
const readMail = async ({ world, alsoRead }: Walk) => {
  // Takes the latest mail, so the step belongs after the one that causes it to be sent.
  const mail = world.mails.at(-1);
  alsoRead(`${mail?.subject}\n${mail?.text}`);
};

export const scenes: Scene[] = [
  { sections: ['1.1'], by: 'visitor', at: '/' },
  {
    sections: ['1.1'],
    by: 'visitor',
    at: '/app/register',
    press: [fillRegistration],
    picture: '1-inregistrare',
    frame: ['form'],
    marks: ['role=textbox[name="CUI"]', 'role=checkbox', 'role=button[name="Înregistrare"]'],
  },
  {
    sections: ['1.1'],
    by: 'visitor',
    at: '/app/register',
    press: [fillRegistration, 'Înregistrare', readMail],
  },
  {
    // Whose address is not confirmed yet.
    sections: ['1.1', '1.2'],
    by: 'visitor',
    at: '/app/login',
    press: [
      async ({ page }) => {
        // Address and password must stay the same as in fillRegistration, since this scene signs
        // in to the account registered there.
        await page.getByLabel('Email').fill('ana@conta-exemplu.ro');
        await page.getByLabel('Parolă').fill('o parolă lungă');
      },
      'Autentificare',
    ],
  },
  {
    sections: ['1.2'],
    by: 'visitor',
    at: '/app/forgot-password',
    press: [
      ({ page }) => page.getByLabel('Email').fill('ana.popescu@conta-exemplu.ro'),
      ({ page }) => page.keyboard.press('Enter'),
      readMail,
    ],
  },
  {
    sections: ['1.3'],
    at: '/app/',
    press: [
      ({ page }) => page.setViewportSize({ width: 1100, height: 1000 }),
      ...['Tur ghidat', 'Următorul', 'Următorul'],
    ],
    picture: '1-tur',
    frame: ['role=dialog', 'text=Dashboard SAF-T', 'text=Verifică o declarație SAF-T'],
    width: 900,
  },
  {
    sections: ['1.4'],
    at: '/app/import/:sample',
    picture: '1-ecran',
    frame: ['body'],
    height: 640,
    marks: ['.company-switch', 'role=link[name="Sumar"]', 'role=button[name="Mod întunecat"]'],
  },
  {
    sections: ['1.4'],
    at: '/app/import/:sample',
    press: [({ page }) => page.locator('.company-switch').click()],
  },
];
