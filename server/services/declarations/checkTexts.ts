import { counted } from '../corelatii/texts.ts';

/** What the checks of D394 and D390 say alike. */

export function checkedText(count: number): string {
  if (count === 0) return 'Nu a fost verificat niciun partener';
  return `${count === 1 ? 'A fost verificat' : 'Au fost verificați'} ${counted(count, 'partener', 'parteneri')}`;
}

/** The first names of a list, and how many more there are. */
export function listed(names: readonly string[]): string {
  const more = names.length - mostNames;
  return (
    names.slice(0, mostNames).join(', ') + (more > 0 ? ` și încă ${counted(more, 'altul', 'alții')}` : '')
  );
}

const mostNames = 10;
