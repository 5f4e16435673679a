import { ref } from 'vue';
import { version } from '../../../package.json';

/** The version that runs here; the desktop shell names the installed one. */
export const runningVersion = ref(version);
globalThis.desktopBridge?.getVersion().then(
  (installed) => (runningVersion.value = installed),
  () => undefined,
);
