import { shallowRef, watch } from 'vue';
import type { AvailableUpdate, DesktopBridge } from '../api/desktop.ts';
import { authStore } from '../stores/auth.ts';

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

/** Also what the shell told while nobody was signed in. */
export const updateState = shallowRef(noUpdate);

/** The shell looks for a new version when it starts, and whenever somebody signs in. */
export function followUpdates(bridge: DesktopBridge): void {
  const auth = authStore();
  const state = updateState;
  bridge.onUpdateAvailable((update) => (state.value = updateEvents.available(state.value, update)));
  bridge.onUpdateNotAvailable(() => (state.value = updateEvents.notAvailable(state.value)));
  bridge.onUpdateProgress((progress) => (state.value = updateEvents.progress(state.value, progress)));
  bridge.onUpdateDownloaded((update) => (state.value = updateEvents.downloaded(state.value, update)));
  bridge.onUpdateError(() => (state.value = updateEvents.error(state.value)));
  watch(
    () => auth.isAuthenticated,
    (isSignedIn) => isSignedIn && bridge.checkForUpdates({ isAsked: false }),
  );
}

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
