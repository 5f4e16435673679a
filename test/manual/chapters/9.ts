/*
 * Covers settings, mail, API keys, the assistant and the desktop program for chapter 9. Most steps
 * fill in forms, but those of 9.7 make the page believe that it runs inside the desktop program.
 * For that the walk must share a process with the server, since it changes the server's `settings`
 * object directly.
 */
import { settings } from '../../../server/config/settings.ts';
import type { Scene, Walk } from '../scene.ts';

/** The page as the desktop program shows it, whose server answers this computer's user only. */
const inProgram = async ({ page }: Walk) => {
  // An init script runs before the page's own scripts at each load, so it must be added before the
  // reload. The proxy answers the two named calls itself; under any other name it gives a function
  // that stores the listener passed to it as a global of that name. This is how the last scene can
  // call `onUpdateAvailable` and `onUpdateDownloaded` as if the program had.
  await page.addInitScript(`isDesktopShell = true;
    desktopBridge = new Proxy({ getVersion: async () => '1.9.0', getChangelog: async () => '' }, {
      get: (own, name) => own[name] ?? ((listener) => void (globalThis[name] = listener)),
    });`);
  // The setting belongs to the whole server, so it is on only during this reload. Waiting for
  // 'networkidle' lets the requests made while loading be answered before it goes off again.
  settings.desktop = true;
  await page.reload({ waitUntil: 'networkidle' });
  settings.desktop = false;
};

const fillMailServer = async ({ page }: Walk) => {
  await page.getByLabel('Furnizor').selectOption('Gmail / Google Workspace');
  await page.getByLabel('Utilizator (de obicei adresa de email)').fill('ana.popescu@conta-exemplu.ro');
  await page.getByLabel('Parolă', { exact: true }).fill('abcdefghijklmnop');
};

/**
 * For fields that offer suggestions: the text narrows the list, the arrow goes to a suggestion and
 * Enter takes it. The text must therefore be distinct enough to bring the wanted one up first.
 */
const choose = async ({ page }: Walk, label: string, text: string) => {
  await page.getByLabel(label, { exact: true }).fill(text);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
};

const chooseSample = async (walk: Walk) => {
  // The size is set before choosing, so that the page is already laid out as it will be in the
  // picture.
  await walk.page.setViewportSize({ width: 1140, height: 760 });
  await choose(walk, 'Import SAF-T (opțional)', 'Tâmplăria Făget');
};

const issueClientKey = async (walk: Walk) => {
  const { page } = walk;
  await choose(walk, 'Firma', 'Tâmplăria Făget');
  await page.getByLabel('Etichetă').fill('Mihai, administrator');
  await page.getByRole('button', { name: 'Emite cheie' }).click();
  // The button to revoke shows that the key exists. Only then may the page be reloaded, or the
  // request could be cut off; the second wait makes sure that the list is back.
  await page.getByRole('button', { name: 'Revocă' }).waitFor();
  await page.reload();
  await page.getByRole('button', { name: 'Revocă' }).waitFor();
};

/**
 * Put before ` >> `, it confines a mark to this card, so that a general selector such as
 * `role=combobox` finds nothing elsewhere on the page.
 */
const mailServer = '.card:has-text("Server SMTP pentru trimitere emailuri")';
const clientKeys = '.card:has-text("conector per firmă")';

/**
 * In the last scene the update is announced before it is reported as downloaded, and both calls
 * work only after `inProgram`, once the reloaded page has registered its listeners.
 */
export const scenes: Scene[] = [
  { sections: ['9.1', '9.2', '9.3', '9.4', '9.5', '9.6'], at: '/app/' },
  { sections: ['9.1'], at: '/app/firme', press: ['Editează'] },
  { sections: ['9.1'], at: '/app/import/:sample' },
  { sections: ['9.2'], at: '/app/setari' },
  { sections: ['9.2'], at: '/app/import/:sample/verificari' },
  {
    sections: ['9.2.1'],
    by: 'newcomer',
    at: '/app/setari',
    press: ['Folosesc propriul meu server SMTP', fillMailServer],
    picture: '9-email',
    frame: [
      'text=Folosesc propriul meu server SMTP',
      '.notice:has-text("Cum obții parola")',
      'text=Trimite email de test către mine',
    ],
    marks: [
      `${mailServer} >> role=checkbox[name="Folosesc propriul meu server SMTP"]`,
      `${mailServer} >> role=combobox`,
      `${mailServer} >> role=textbox[name="Utilizator (de obicei adresa de email)"]`,
      `${mailServer} >> role=button[name="Salvează"]`,
    ],
  },
  { sections: ['9.3', '9.6'], by: 'newcomer', at: '/app/api-integrare', press: ['Generează cheie API'] },
  { sections: ['9.4'], at: '/app/audit-log' },
  {
    sections: ['9.5'],
    at: '/app/asistent-ai',
    press: [chooseSample],
    picture: '9-asistent',
    frame: ['h1', '.card:has(form)'],
    marks: ['role=combobox[name="Import SAF-T (opțional)"]', 'role=combobox[name="Alege modelul AI"]'],
  },
  {
    sections: ['9.5'],
    by: 'newcomer',
    at: '/app/asistent-ai',
    press: [({ page }) => page.getByLabel('Alege modelul AI').selectOption('DeepSeek Chat (V3)')],
  },
  {
    sections: ['9.6'],
    at: '/app/api-integrare',
    press: [issueClientKey],
    picture: '9-client',
    frame: [clientKeys],
    marks: [`${clientKeys} >> role=combobox`, 'role=button[name="Copiază linkul pentru client"]'],
  },
  { sections: ['9.7'], by: 'newcomer', at: '/app/setari', press: [inProgram, 'Restaurează din backup'] },
  {
    sections: ['9.7'],
    by: 'newcomer',
    at: '/app/despre',
    press: [
      inProgram,
      ({ page }) => page.evaluate("onUpdateAvailable({ version: '2.0.0', releaseNotes: '' })"),
      ({ page }) => page.evaluate("onUpdateDownloaded({ version: '2.0.0' })"),
    ],
  },
];
