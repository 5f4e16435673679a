/** What the desktop shell offers the pages; absent on the web. */
export interface DesktopBridge {
  openFileDialog(options?: object): Promise<string | null>;
  openFolderDialog(): Promise<string | null>;
  getVersion(): Promise<string>;
  getUserDataPath(): Promise<string>;
  getChangelog(): Promise<string>;
  /** Both ask the user where the archive is, and tell when he has changed his mind. */
  createBackup(): Promise<{ ok: true; filePath: string } | ShellRefusal>;
  restoreBackup(): Promise<{ ok: true; safetyDir: string } | ShellRefusal>;
  /** Only who has asked hears of a check that failed. */
  checkForUpdates(options?: { isAsked: boolean }): Promise<void>;
  downloadUpdate(): Promise<void>;
  installUpdate(): Promise<void>;
  onUpdateAvailable(callback: (update: AvailableUpdate) => void): void;
  onUpdateNotAvailable(callback: () => void): void;
  onUpdateProgress(
    callback: (progress: { percent: number; transferred: number; total: number }) => void,
  ): void;
  onUpdateDownloaded(callback: (update: { version: string }) => void): void;
  onUpdateError(callback: (message: string) => void): void;
  /** What the program itself has to say. */
  onNotice(callback: (notice: ProgramNotice) => void): void;
  /** Signs in at the tax authority with a certificate of this computer. */
  efacturaOauthGetCode(options: {
    authorizeUrl: string;
  }): Promise<{ ok: true; code: string } | { ok: false; error: string }>;
}

/** What the user has cancelled is no failure. */
export interface ShellRefusal {
  ok: false;
  canceled?: true;
  error?: string;
}

export interface ProgramNotice {
  title: string;
  text: string;
  /** What its user was waiting for; anything else is a warning. */
  isDone?: boolean;
}

export interface AvailableUpdate {
  version: string;
  releaseDate?: string;
  releaseNotes: string;
}

declare global {
  var isDesktopShell: true | undefined;
  var desktopBridge: DesktopBridge | undefined;
}

export function inDesktopShell(): boolean {
  return globalThis.isDesktopShell === true;
}

/** The public web service, as the desktop build reaches it. */
export const publicServiceOrigin = import.meta.env.VITE_PUBLIC_SERVICE || 'https://corvanta.ro';

/**
 * Stands before every "/api/public" address: on the web the page's own server answers, but the
 * desktop's local server has no registries.
 */
export const publicServiceBase = inDesktopShell() ? publicServiceOrigin : '';
