/** The largest of many, in order, without keeping the others; of equals the first to come goes first. */
export class Largest<T> {
  private readonly most: number;
  private readonly valueOf: (item: T) => number;
  private kept: T[] = [];
  private least = -Infinity;

  constructor(most: number, valueOf: (item: T) => number) {
    this.most = most;
    this.valueOf = valueOf;
  }

  /** Whether an item of this value would be kept: many need not even be made. */
  hasRoomFor(value: number): boolean {
    return value > this.least;
  }

  add(item: T): void {
    if (!this.hasRoomFor(this.valueOf(item))) return;
    this.kept.push(item);
    if (this.kept.length < 4 * this.most) return;
    this.kept = this.list();
    const last = this.kept.at(-1);
    if (last !== undefined) this.least = this.valueOf(last);
  }

  list(): T[] {
    return [...this.kept].sort((a, b) => this.valueOf(b) - this.valueOf(a)).slice(0, this.most);
  }
}
