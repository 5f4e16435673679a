import { counted } from '../../corelatii/texts.ts';

/** What the checks of D394 and D390 say alike. */

export function checkedText(count: number): string {
  if (count === 0) return 'Nu a fost verificat niciun partener';
  return `${count === 1 ? 'A fost verificat' : 'Au fost verificați'} ${counted(count, 'partener', 'parteneri')}`;
}

/** Names for a sentence, which tells the first of them and how many more there are. */
export class NameList {
  count = 0;
  private readonly first: string[] = [];

  add(name: string): void {
    this.count += 1;
    if (this.first.length < mostNames) this.first.push(name);
  }

  toString(): string {
    const more = this.count - this.first.length;
    return this.first.join(', ') + (more > 0 ? ` și încă ${counted(more, 'altul', 'alții')}` : '');
  }
}

const mostNames = 10;
