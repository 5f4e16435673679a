/** Amounts in lei of which each is taken once, by whoever looks for one like it. */
export class AmountsLeft {
  /** How often each occurs, in bani. */
  private readonly counts = new Map<number, number>();

  add(amount: number): void {
    const bani = inBani(amount);
    this.counts.set(bani, (this.counts.get(bani) ?? 0) + 1);
  }

  /** Whether there was one, up to two bani away: programs round line by line. */
  take(amount: number): boolean {
    const found = [0, 1, -1, 2, -2]
      .map((away) => inBani(amount) + away)
      .find((bani) => this.counts.get(bani));
    if (found === undefined) return false;
    this.counts.set(found, (this.counts.get(found) ?? 0) - 1);
    return true;
  }
}

const inBani = (lei: number) => Math.round(lei * 100);
