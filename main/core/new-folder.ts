import { mkdir } from 'node:fs/promises'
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
