import type { AvailableUpdate } from '../api/desktop.ts';

/** What the desktop shell has told of updates, and whether the user has put the dialog away. */
export interface UpdateState {
  phase: 'idle' | 'available' | 'downloading' | 'ready' | 'error';
  version: string;
  releaseNotes: string;
  percent: number;
  dismissed: boolean;
}

export const noUpdate: UpdateState = {
  phase: 'idle',
  version: '',
  releaseNotes: '',
  percent: 0,
  dismissed: false,
};

export const updateEvents = {
  available: (state: UpdateState, { version, releaseNotes }: AvailableUpdate): UpdateState => ({
    ...state,
    phase: 'available',
    version,
    releaseNotes,
    dismissed: false,
  }),
  notAvailable: (state: UpdateState): UpdateState => ({ ...state, phase: 'idle' }),
  progress: (state: UpdateState, { percent }: { percent: number }): UpdateState => ({
    ...state,
    phase: 'downloading',
    percent: Math.round(percent),
  }),
  downloaded: (state: UpdateState, { version }: { version: string }): UpdateState => ({
    ...state,
    phase: 'ready',
    version,
    dismissed: false,
  }),
  error: (state: UpdateState): UpdateState => ({ ...state, phase: 'error' }),
};

/** A running download cannot be put away. */
export function isUpdateShown({ phase, dismissed }: UpdateState): boolean {
  return phase === 'downloading' || (phase !== 'idle' && !dismissed);
}

/** The points of the release notes, without their markup and headings. */
export function releaseNoteLines(notes: string): string[] {
  return notes
    .split(/\r?\n/)
    .map((line) =>
      line
        .replaceAll('**', '')
        .replace(/^[\s*-]+/, '')
        .trim(),
    )
    .filter((line) => line && !line.startsWith('#'));
}
