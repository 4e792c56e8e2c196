import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'

/** "shop", or "shop 2" where there is one already: nothing of what people have there is written over. */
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

/** Fills a new folder. Where that fails, none is left. */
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
