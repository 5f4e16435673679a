import { useToast } from '../ui/index.ts';

/** Puts a text into the clipboard and says so; browsers refuse it at times, and on unencrypted pages always. */
export function useCopying() {
  const toast = useToast();
  return async (text: string, told: string, failed: string): Promise<void> => {
    try {
      await navigator.clipboard.writeText(text);
      toast.ok(told);
    } catch {
      toast.error(failed);
    }
  };
}
