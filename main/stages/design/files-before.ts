// Remembers files of the checkout before an agent works on them, so that they can be put back.

import { readBytesInside, writeInside } from '../../git'

export interface FilesBefore {
  /** Deletes the files, so that whatever is there later is the agent's own work. */
  clear(): Promise<void>
  /** Gives the files the contents that they had, and deletes those that weren't there. */
  putBack(): Promise<void>
}

export async function filesBefore(checkout: string, paths: readonly string[]): Promise<FilesBefore> {
  const contents = new Map<string, Uint8Array | null>()
  for (const path of paths) contents.set(path, await readBytesInside(checkout, path))
  return {
    async clear() {
      for (const path of paths) await writeInside(checkout, path, null)
    },
    async putBack() {
      for (const [path, content] of contents) {
        const isSame = content && (await readBytesInside(checkout, path))?.equals(content)
        // With `isBack`, a file that the user has written doesn't begin to count as the application's.
        if (!isSame) await writeInside(checkout, path, content, { isBack: true })
      }
    },
  }
}
