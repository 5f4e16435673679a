import { readonly, ref, shallowRef } from 'vue';
import { errorText } from './http.ts';

/**
 * One area of a page that shows what the server answered:
 *
 *     const { data, loading, error, load } = useRequest(apiClient.getSummary);
 *     void load(props.id);
 *
 * Only the latest request counts: whatever a newer one has overtaken is dropped. The data of the last
 * success stay until the next one, so a failed refresh never looks like an empty result.
 */
export function useRequest<Arguments extends unknown[], Reply>(
  send: (...args: Arguments) => Promise<{ data: Reply }>,
  failureText?: string,
) {
  const data = shallowRef<Reply | null>(null);
  const loading = ref(false);
  const error = ref('');
  let latest = 0;

  async function load(...args: Arguments): Promise<void> {
    const request = ++latest;
    loading.value = true;
    error.value = '';
    try {
      const reply = await send(...args);
      if (request === latest) data.value = reply.data;
    } catch (failure) {
      if (request === latest) error.value = errorText(failure, failureText);
    } finally {
      if (request === latest) loading.value = false;
    }
  }

  return { data, loading: readonly(loading), error: readonly(error), load };
}
