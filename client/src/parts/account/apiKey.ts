import { ref } from 'vue';
import { apiClient } from '../../api/client.ts';
import { confirm, useLoad } from '../../ui/index.ts';
import { useAction } from './action.ts';

/** The account's API key, for everything on a page that shows it or builds an address from it. */
export type ApiKeyAccess = ReturnType<typeof useApiKey>;

export function useApiKey() {
  /** Null when the account has none; undefined while nobody knows. */
  const { data: key, loading, error, load } = useLoad(async () => (await apiClient.getApiKey()).data.api_key);
  /** Whether it is shown in full. */
  const shown = ref(false);
  const { running, outcome, act } = useAction<'copy' | 'generate' | 'revoke'>();
  void load();

  const generate = () =>
    act('generate', async () => {
      key.value = (await apiClient.generateApiKey()).data.api_key;
      shown.value = true;
      return 'Cheie API generată cu succes';
    });

  async function regenerate() {
    const text = 'Regenerarea va invalida cheia actuală. Continuați?';
    if (await confirm({ title: 'Regenerare cheie API', text, action: 'Regenerare', danger: true }))
      await generate();
  }

  async function revoke() {
    const text = 'Revocarea va invalida cheia actuală. Continuați?';
    if (!(await confirm({ title: 'Revocare cheie API', text, action: 'Revocare', danger: true }))) return;
    await act('revoke', async () => {
      await apiClient.revokeApiKey();
      key.value = null;
      shown.value = false;
      return 'Cheia API a fost revocată';
    });
  }

  async function copy() {
    await act(
      'copy',
      async () => {
        await navigator.clipboard.writeText(key.value ?? '');
        return 'Cheie copiată în clipboard';
      },
      'Cheia nu a putut fi copiată',
    );
    const told = outcome.value;
    setTimeout(() => {
      if (outcome.value === told && told?.status === 'ok') outcome.value = null;
    }, 2000);
  }

  return { key, loading, error, load, shown, running, outcome, generate, regenerate, revoke, copy };
}

/** Enough of a key to recognise it by. */
export function maskedApiKey(key: string): string {
  return `${key.slice(0, 6)}${'•'.repeat(20)}${key.slice(-4)}`;
}
