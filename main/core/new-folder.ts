// New folders where people have their own: nothing that is there is written over.

import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'

/** Makes the folder "shop", or "shop 2" where there is a "shop" already. Answers its path. */
export async function newFolder(parent: string, name: string): Promise<string> {
  await mkdir(parent, { recursive: true })
  for (let count = 1; ; count++) {
    const folder = join(parent, count === 1 ? name : `${name} ${count}`)
    try {
      await mkdir(folder)
      return folder
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

/** Makes a folder and fills it. When that fails, the folder is removed again. */
export async function fillNewFolder(
  parent: string,
  name: string,
  fill: (folder: string) => Promise<unknown>,
): Promise<string> {
  const folder = await newFolder(parent, name)
  try {
    await fill(folder)
    return folder
  } catch (error) {
    await rm(folder, { recursive: true, force: true }).catch(() => {})
    throw error
  }
}
