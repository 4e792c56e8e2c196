/** Decides at random, and the same for the same seed. */
export class Dice {
  constructor(private state: number) {}

  /** From 0 to 1. */
  private roll(): number {
    this.state = (this.state + 0x6d2b79f5) | 0
    let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }

  chance(probability: number): boolean {
    return this.roll() < probability
  }

  /** A whole number from 1 to `last`. */
  number(last: number): number {
    return 1 + Math.floor(this.roll() * last)
  }

  pick<T>(choices: readonly T[]): T {
    return choices[this.number(choices.length) - 1]!
  }

  /** Picks one that comes as often as its number says, against the others. */
  pickWeighted<T>(choices: readonly (readonly [number, T])[]): T {
    return this.pick(choices.flatMap(([weight, choice]) => Array<T>(weight).fill(choice)))
  }
}
