// How files of the checkout were before an agent works on them, so that they can be the same again.

import { readBytesInside, writeInside } from '../../git'

export interface FilesBefore {
  /** What is there already isn't drawn over, and passes for nobody else's work. */
  clear(): Promise<void>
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
        if (!isSame) await writeInside(checkout, path, content, { isBack: true })
      }
    },
  }
}
