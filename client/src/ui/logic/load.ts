import { ref, shallowRef, type Ref, type ShallowRef } from 'vue';
import { apiErrorText, isPassing } from './errors.ts';
import { useLatest } from './latest.ts';

export interface Load<Arguments extends unknown[], Data> {
  /** The last reply; it stays while a newer one loads, and when that fails. */
  data: ShallowRef<Data | undefined>;
  /** True from the start until the latest request has ended. */
  loading: Ref<boolean>;
  /** Why the latest request failed, in words for the user. */
  error: Ref<string | null>;
  load: (...parameters: Arguments) => Promise<void>;
  /** The same request again. */
  reload: () => Promise<void>;
  /** The same, while the reader goes on with what is there. */
  refresh: () => Promise<void>;
}

/**
 * One area of a page that shows a reply of the server; `LoadArea` draws its states. What cannot be answered yet is
 * asked for again by itself, and counts as loading until then.
 */
export function useLoad<Arguments extends unknown[], Data>(
  request: (...parameters: Arguments) => Promise<Data>,
): Load<Arguments, Data> {
  const data = shallowRef<Data>();
  const loading = ref(true);
  const error = ref<string | null>(null);
  const latest = useLatest();
  let wanted: Arguments | undefined;

  async function load(...parameters: Arguments): Promise<void> {
    wanted = parameters;
    loading.value = true;
    await ask(parameters);
  }

  async function ask(parameters: Arguments): Promise<void> {
    const isLatest = latest();
    try {
      const reply = await request(...parameters);
      if (!isLatest()) return;
      data.value = reply;
      error.value = null;
    } catch (failure) {
      if (!isLatest()) return;
      if (isPassing(failure)) {
        await failure.passed(isLatest);
        return isLatest() ? ask(parameters) : undefined;
      }
      error.value = apiErrorText(failure);
    }
    loading.value = false;
  }

  return {
    data,
    loading,
    error,
    load,
    reload: async () => wanted && load(...wanted),
    refresh: async () => wanted && ask(wanted),
  };
}
