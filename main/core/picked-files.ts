// Files that people have picked. A screen gets a token for each: it can name what was picked, and nothing else on the disk.

import { randomUUID } from 'node:crypto'

/** So many files are remembered. With one more, the oldest is forgotten. */
const LIMIT = 10

interface PickedFiles<T> {
  /** Remembers the file, and answers its token. */
  keep(file: T): string
  find(token: unknown): T | null
  drop(token: string): void
}

export function pickedFiles<T>(): PickedFiles<T> {
  /** The oldest first. */
  const filesByToken = new Map<unknown, T>()
  return {
    keep(file) {
      const token = randomUUID()
      filesByToken.set(token, file)
      for (const oldest of [...filesByToken.keys()].slice(0, -LIMIT)) filesByToken.delete(oldest)
      return token
    },
    find: token => filesByToken.get(token) ?? null,
    drop: token => void filesByToken.delete(token),
  }
}
