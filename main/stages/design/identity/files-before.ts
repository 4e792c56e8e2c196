// How files were before an agent works on them, so that they can be the same again.

import { lstat, readFile, rm } from 'node:fs/promises'
import { replaceFile } from '../../../core/replace-file'

export async function filesBefore(placeOf: (path: string) => Promise<string>, paths: readonly string[]) {
  const contents = new Map<string, Uint8Array>()
  for (const path of paths) {
    const place = await placeOf(path)
    if ((await lstat(place).catch(() => null))?.isFile()) contents.set(path, await readFile(place))
  }
  const clear = async () => {
    for (const path of paths) await rm(await placeOf(path), { recursive: true, force: true })
  }
  return {
    clear,
    async putBack() {
      await clear()
      for (const [path, content] of contents) replaceFile(await placeOf(path), content)
    },
  }
}

export type FilesBefore = Awaited<ReturnType<typeof filesBefore>>
