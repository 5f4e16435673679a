import { ref, shallowRef, type Ref, type ShallowRef } from 'vue';
import { apiErrorText, isPassing } from './errors.ts';
import { useLatest } from './latest.ts';

export interface Load<Arguments extends unknown[], Data> {
  /** The last reply; it stays while the same is asked again, and when that fails. */
  data: ShallowRef<Data | undefined>;
  /** True from the start until the latest request has ended. */
  loading: Readonly<Ref<boolean>>;
  /** Part of it: the server cannot answer yet, and is asked again. */
  waiting: Readonly<Ref<boolean>>;
  /** Why the latest request failed, in words for the user: only `load` knows what `reload` would repeat. */
  error: Readonly<Ref<string | null>>;
  /** Asks; with other parameters than before, what was said of those goes at once. */
  load: (...parameters: Arguments) => Promise<void>;
  /** The latest request again. */
  reload: () => Promise<void>;
  /** The same, while the reader goes on with what is there. False when it has failed, of which nobody is told. */
  refresh: () => Promise<boolean>;
}

/**
 * One area of a page that shows a reply of the server; `LoadArea` draws its states. Whatever a page asks for there goes
 * through `load`, or its failure would stand over a button that repeats an older question. What cannot be answered yet is
 * asked for again by itself, and counts as loading until then.
 */
export function useLoad<Arguments extends unknown[], Data>(
  request: (...parameters: Arguments) => Promise<Data>,
): Load<Arguments, Data> {
  const data = shallowRef<Data>();
  const loading = ref(true);
  const waiting = ref(false);
  const error = ref<string | null>(null);
  const latest = useLatest();
  let asked: Arguments | undefined;

  async function load(...parameters: Arguments): Promise<void> {
    if (JSON.stringify(parameters) !== JSON.stringify(asked)) data.value = undefined;
    asked = parameters;
    loading.value = true;
    await ask(parameters);
  }

  async function ask(parameters: Arguments): Promise<boolean> {
    const isLatest = latest();
    try {
      const reply = await request(...parameters);
      if (!isLatest()) return true;
      waiting.value = false;
      data.value = reply;
      error.value = null;
    } catch (failure) {
      if (!isLatest()) return true;
      if (isPassing(failure)) {
        waiting.value = true;
        await failure.passed(isLatest);
        return isLatest() ? ask(parameters) : true;
      }
      waiting.value = false;
      if (!loading.value) return false;
      error.value = apiErrorText(failure);
    }
    loading.value = false;
    return true;
  }

  return {
    data,
    loading,
    waiting,
    error,
    load,
    reload: async () => asked && load(...asked),
    refresh: async () => !asked || ask(asked),
  };
}
