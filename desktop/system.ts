import { execFile, spawn } from 'node:child_process';

/* What no browser does. Each is a program with a list of arguments, never a shell's command line. */

/** Opens a saved file, or an address of the web, with the program that the user has for it. */
export function openWithSystem(target: string): void {
  const [program, ...parameters] = (openers[process.platform] ?? ['xdg-open']).concat(target);
  const opener = spawn(program ?? '', parameters, { stdio: 'ignore', detached: true });
  opener.once('error', (error) => console.error('[Deschidere]', error.message));
  opener.unref();
}

const openers: Partial<Record<NodeJS.Platform, string[]>> = {
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
  darwin: ['open'],
};

/** Runs beside the ending program; in sight, it starts the new version when it is done. */
export function runInstaller(installer: string, inSight: boolean): void {
  const running = spawn(installer, inSight ? [] : ['/S'], { stdio: 'ignore', detached: true });
  running.once('error', (error) => console.error('[Actualizare]', error.message));
  running.unref();
}

/** The path of the folder that the user chose; null when he did not, or when there is no such dialog here. */
export async function chooseFolder(title: string): Promise<string | null> {
  const path = await runDialog(folderDialogs, { DIALOG_TITLE: title });
  return path?.replace(/\r?\n$/, '') || null;
}

/** Fulfilled when the user has read it. */
export async function showMessage(title: string, text: string): Promise<void> {
  await runDialog(messageBoxes, { DIALOG_TITLE: title, DIALOG_TEXT: text });
}

type Dialogs = Partial<Record<NodeJS.Platform, (title: string, text: string) => string[]>>;

/** What a dialog shows, it reads from its surroundings where it is a script: there it is nothing but text. */
function runDialog(dialogs: Dialogs, shown: { DIALOG_TITLE: string; DIALOG_TEXT?: string }) {
  const command = dialogs[process.platform] ?? dialogs.linux;
  const [program = '', ...parameters] = command?.(shown.DIALOG_TITLE, shown.DIALOG_TEXT ?? '') ?? [];
  return new Promise<string | null>((resolve) => {
    execFile(program, parameters, { encoding: 'utf8', env: { ...process.env, ...shown } }, (error, output) =>
      resolve(error ? null : output),
    );
  });
}

const folderDialogs: Dialogs = {
  win32: () => ['powershell', '-NoProfile', '-STA', '-Command', windowsDialog],
  darwin: () => [
    'osascript',
    '-e',
    'POSIX path of (choose folder with prompt (system attribute "DIALOG_TITLE"))',
  ],
  linux: (title) => ['zenity', '--file-selection', '--directory', `--title=${title}`],
};

const messageBoxes: Dialogs = {
  win32: () => ['powershell', '-NoProfile', '-STA', '-Command', windowsMessage],
  darwin: () => [
    'osascript',
    '-e',
    'display alert (system attribute "DIALOG_TITLE") message (system attribute "DIALOG_TEXT")',
  ],
  linux: (title, text) => ['zenity', '--error', '--no-markup', `--title=${title}`, `--text=${text}`],
};

const windowsMessage = `
  Add-Type -AssemblyName System.Windows.Forms
  [void][System.Windows.Forms.MessageBox]::Show($env:DIALOG_TEXT, $env:DIALOG_TITLE, 'OK', 'Error')`;

/** The dialog needs an owner, or it would open behind the window. */
const windowsDialog = `
  [Console]::OutputEncoding = [Text.Encoding]::UTF8
  Add-Type -AssemblyName System.Windows.Forms
  $owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
  $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
  $dialog.Description = $env:DIALOG_TITLE
  if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.SelectedPath }`;
