import { ref } from 'vue';
import { apiErrorText, useLatest } from '../../ui/index.ts';

export interface Outcome {
  status: 'ok' | 'eroare';
  text: string;
}

/**
 * What the buttons of a card do: one at a time, and the card tells how the latest one ended.
 *
 *     const { running, outcome, act } = useAction<'save' | 'test'>();
 *     const save = () => act('save', async () => {
 *       await apiClient.saveSmtpConfig(form);
 *       return 'Setările SMTP au fost salvate.';
 *     }, 'Eroare la salvare.');
 *
 *     <Button :busy="running === 'save'" :disabled="running !== null" @click="save">Salvează</Button>
 *     <ActionOutcome :outcome="outcome" />
 */
export function useAction<Name extends string>() {
  const running = ref<Name | null>(null);
  const outcome = ref<Outcome | null>(null);
  const latest = useLatest();

  /** `work` answers what to say at its end; `otherwise` stands in where a failed reply says nothing. */
  async function act(name: Name, work: () => Promise<string | void>, otherwise?: string): Promise<void> {
    if (running.value) return;
    const isLatest = forget();
    running.value = name;
    try {
      const text = await work();
      if (text && isLatest()) outcome.value = { status: 'ok', text };
    } catch (failure) {
      if (isLatest()) refuse(apiErrorText(failure, otherwise));
    }
    running.value = null;
  }

  /** Takes back what is said, also by an action that is still under way. */
  function forget() {
    outcome.value = null;
    return latest();
  }

  /** For what the card itself finds wrong. */
  function refuse(text: string): void {
    outcome.value = { status: 'eroare', text };
  }

  return { running, outcome, act, refuse, forget };
}
