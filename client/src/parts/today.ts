import { onScopeDispose, ref, type Ref } from 'vue';
import { romanianDate } from '../../../contract/calendar.ts';

/** The Romanian date of today, also on a page that stays open overnight. */
export function useToday(): Readonly<Ref<string>> {
  const today = ref(romanianDate());
  const look = () => (today.value = romanianDate());
  const timer = setInterval(look, 60_000);
  // A computer that slept tells nothing until it is looked at again.
  document.addEventListener('visibilitychange', look);
  onScopeDispose(() => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', look);
  });
  return today;
}
