// Files that people have picked. A screen gets a token for each: it can name what was picked, and nothing else on the disk.

import { randomUUID } from 'node:crypto'

const MOST = 10

interface PickedFiles<T> {
  /** Gives the token. The oldest one goes when there are too many. */
  keep(file: T): string
  find(token: unknown): T | null
  drop(token: string): void
}

export function pickedFiles<T>(): PickedFiles<T> {
  /** The oldest first. */
  const kept = new Map<unknown, T>()
  return {
    keep(file) {
      const token = randomUUID()
      kept.set(token, file)
      for (const oldest of [...kept.keys()].slice(0, -MOST)) kept.delete(oldest)
      return token
    },
    find: token => kept.get(token) ?? null,
    drop: token => void kept.delete(token),
  }
}
