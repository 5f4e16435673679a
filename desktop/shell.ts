/**
 * What the program needs of the system it runs on: a window, its dialogs, and whatever lies outside. The installed
 * browser provides it (`browserShell.ts`); a native shell could as well.
 */
export interface Shell {
  /** Fulfilled when the window is no more: by its user's will, or because its page has crashed. */
  readonly closed: Promise<'closed' | 'crashed'>;
  close(): Promise<void>;
  toFront(): Promise<void>;
  /** Tells on the splash page what went wrong. `chosen` is whether the user took the offer, a button beside it. */
  showFailure(title: string, text: string, offer: string | null): Promise<{ chosen: Promise<boolean> }>;
  /** Tells on the splash page what takes its time, in place of a failure. */
  showWork(text: string): Promise<void>;
  /** Shows a page of the local server; a page of the client that is there already stays. */
  showClient(path: string): Promise<void>;
  /** Has the client fetch everything again, unless its server has moved: then `showClient` does. */
  reload(): Promise<void>;
  /** The value of an expression in the window's page. */
  run<T>(expression: string): Promise<T>;
  /** An event for the subscribers of the bridge. */
  tell(channel: string, detail?: unknown): Promise<void>;
  /** Whether the user chose to go ahead. */
  ask(question: Question): Promise<boolean>;
  /** The path of a file that the user chooses, null when he does not; `kinds` such as ".zip,.xml". */
  chooseFile(kinds: string): Promise<string | null>;
  chooseFolder(title: string): Promise<string | null>;
  /** Saves what an address delivers where the user wants it: the file's path, or null. */
  save(address: string): Promise<string | null>;
  /** Opens a file or an address with the program that the system has for it. */
  open(target: string): void;
  /** A window of its own, which knows nothing of any window before it. */
  openPrivateWindow(): Promise<PrivateWindow>;
}

export type Answer = (channel: string, argument: unknown) => unknown;

export interface Question {
  title: string;
  message: string;
  detail: string;
  /** The button that goes ahead; the other is "Anulează". */
  action: string;
}

export interface PrivateWindow {
  /** Fulfilled when the user has closed it. */
  readonly closed: Promise<void>;
  /** Opens an address. `mayAsk` is asked about every document before it is requested, redirects included. */
  visit(address: string, mayAsk: (address: string) => boolean): Promise<void>;
  /** The address that it shows, and the text that the page shows. */
  read(): Promise<{ address: string; text: string }>;
  close(): Promise<void>;
}
