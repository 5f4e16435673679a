import axios from 'axios';
import { shallowReactive, shallowRef } from 'vue';
import type { ProgressEvent, RefusedFiles, UploadResult } from '../../../../../contract/uploads.ts';
import { apiClient } from '../../../api/client.ts';
import { keepLastImport } from '../../../stores/lastImport.ts';
import { apiErrorText, useToast } from '../../../ui/index.ts';
import { isUnchanged } from './detection.ts';
import { applyStep, firstSteps, newsText, type UploadStep } from './steps.ts';
import { sizeText } from './texts.ts';

/** An upload as this window sees it. It goes on when the page is left, and the page finds it again. */
export interface Run {
  /** Null while the files are on their way. */
  importId: number | null;
  /** Their names; none in a window that did not send them. */
  files: string[];
  /** The audit file, where this window sent it. */
  audit?: File;
  steps: UploadStep[];
  outcome: Outcome | null;
  /** Stops following; the server goes on. */
  leave: () => void;
}

export type Outcome =
  | { kind: 'done'; result: UploadResult }
  /** It ended well, but nobody here heard the result. */
  | { kind: 'verified'; importId: number }
  | ({ kind: 'failed' } & Failure);

export interface Failure {
  message: string;
  /** What the message leaves open: what became of the data, what to do now. */
  advice?: string;
  /** The list of imports shows how things stand. */
  seeList?: boolean;
  /** It was not taken into the selection; nothing was sent. */
  refusedFile?: boolean;
  /** Those of the files sent that are at fault. */
  atFault?: File[];
}

/** The run on the page. */
export const shownRun = shallowRef<Run | null>(null);

const underWay = new Set<Run>();

/** The run whose files are still being sent, if there is one. */
export function sendingRun(): Run | null {
  return [...underWay].find(({ importId }) => importId === null) ?? null;
}

export function sendFiles(files: File[], audit?: File): Run {
  const run = begin({ files: files.map(({ name }) => name), audit });
  void send(run, files);
  return run;
}

/** The run of an import that was started here or in another window. */
export function followRun(importId: number): Run {
  const known = [...underWay].find((run) => run.importId === importId);
  if (known) return known;
  const run = begin({ importId });
  follow(run, importId);
  return run;
}

function begin(known: Partial<Run>): Run {
  const run = shallowReactive<Run>({
    importId: null,
    files: [],
    steps: firstSteps(),
    outcome: null,
    leave: () => undefined,
    ...known,
  });
  underWay.add(run);
  return run;
}

function end(run: Run, outcome: Outcome): void {
  underWay.delete(run);
  run.outcome = outcome;
  if (outcome.kind !== 'failed') {
    keepLastImport(run.importId);
  } else if (shownRun.value !== run) {
    useToast().error(
      'Un import nu s-a încheiat',
      [run.files.join(', '), outcome.message].filter(Boolean).join(': '),
    );
  }
}

async function send(run: Run, files: File[]): Promise<void> {
  // Closing the window now would lose the upload; later the server goes on by itself.
  const askFirst = (event: BeforeUnloadEvent) => event.preventDefault();
  window.addEventListener('beforeunload', askFirst);
  try {
    const form = new FormData();
    for (const file of files) {
      if (!(await isUnchanged(file))) {
        throw new Error(`${file.name} s-a modificat între timp. Alegeți-l din nou.`);
      }
      form.append('files', file);
    }
    const { data } = await apiClient.uploadMulti(form, ({ loaded, total = 0 }) => {
      const sent = loaded < total ? `${sizeText(loaded)} din ${sizeText(total)}` : '';
      run.steps = applyStep(run.steps, 'upload_done', sent);
    });
    run.importId = data.importId;
    follow(run, data.importId);
  } catch (failure) {
    const advice = axios.isAxiosError(failure) && !failure.response ? stillChosen : undefined;
    const atFault = refusedOf(files, failure);
    end(run, { kind: 'failed', message: apiErrorText(failure) || 'Eroare la upload', advice, atFault });
  } finally {
    window.removeEventListener('beforeunload', askFirst);
  }
}

function refusedOf(files: File[], failure: unknown): File[] {
  if (!axios.isAxiosError<Partial<RefusedFiles>>(failure)) return [];
  const positions = failure.response?.data.refused ?? [];
  return files.filter((_file, position) => positions.includes(position));
}

/** How long a run may take once its turn has come. */
const patience = 900_000;
/** Each open stream takes one of the few connections that a browser grants a server. */
const mostFollowed = 2;

function follow(run: Run, importId: number): void {
  let stream = open();
  let timer: number | undefined;
  startTimer();

  run.leave = () => {
    underWay.delete(run);
    stopTimer();
    stream.close();
  };
  const followed = [...underWay].filter((one) => one.importId !== null);
  for (const earlier of followed.slice(0, -mostFollowed)) earlier.leave();

  function open(): EventSource {
    const opened = apiClient.subscribeProgress(importId, hear);
    // The browser opens a broken stream again by itself, but not one that was answered with an error.
    opened.onerror = () => {
      if (opened.readyState !== EventSource.CLOSED) return;
      setTimeout(() => underWay.has(run) && (stream = open()), 3000);
    };
    return opened;
  }

  function hear({ step, message, news, result, refused }: ProgressEvent): void {
    if (step === 'error') {
      const atFault = refused && run.audit ? [run.audit] : [];
      settle({ kind: 'failed', message, advice: nothingKept, atFault });
    } else if (step === 'done') {
      if (result) settle({ kind: 'done', result });
      else void readOutcome(importId).then(settle);
    } else {
      run.steps = applyStep(run.steps, step, newsText(news));
      if (news?.place !== undefined) stopTimer();
      else startTimer();
    }
  }

  function startTimer(): void {
    timer ??= window.setTimeout(() => settle(tookTooLong), patience);
  }

  function stopTimer(): void {
    window.clearTimeout(timer);
    timer = undefined;
  }

  function settle(outcome: Outcome): void {
    if (!underWay.has(run)) return;
    run.leave();
    end(run, outcome);
  }
}

/** The server has forgotten the run, or never knew it: the import itself tells how it went. */
async function readOutcome(importId: number): Promise<Outcome> {
  try {
    const { status } = (await apiClient.getImport(importId)).data;
    if (status === 'verified') return { kind: 'verified', importId };
  } catch {
    // An import that failed is gone.
  }
  return interrupted;
}

const stillChosen = 'Fișierele au rămas în listă: apăsați din nou „Importă și Verifică”.';
const nothingKept =
  'Din acest import nu s-a păstrat nimic, iar celelalte importuri au rămas neschimbate. ' +
  'Dacă fișierul are o greșeală, corectați-l și alegeți-l din nou.';
const tookTooLong: Outcome = {
  kind: 'failed',
  message: 'Timeout — procesarea a durat prea mult',
  advice: 'Serverul lucrează mai departe; importul apare în listă când este gata.',
  seeList: true,
};
const interrupted: Outcome = {
  kind: 'failed',
  message: 'Procesarea s-a întrerupt. Verificați lista importurilor.',
  seeList: true,
};
