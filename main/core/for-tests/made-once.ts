// What many files of tests need and none of them changes: whoever needs it first makes it, for the whole run.

import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { inject } from 'vitest'

/** Gives the folder that `make` has filled. */
export async function madeOnce(name: string, make: (folder: string) => unknown): Promise<string> {
  const folder = join(inject('sharedFolder'), name)
  const unfinished = `${folder}.unfinished`
  while (!existsSync(folder)) {
    if (!tookTurn(unfinished)) {
      await sleep(50)
      continue
    }
    try {
      await make(unfinished)
    } catch (error) {
      rmSync(unfinished, { recursive: true, force: true })
      throw error
    }
    // The folder may have been finished between the two looks at it.
    if (existsSync(folder)) rmSync(unfinished, { recursive: true, force: true })
    else renameSync(unfinished, folder)
  }
  return folder
}

/** Makes the folder, and so takes the turn to fill it. False: another file of tests has it already. */
function tookTurn(folder: string): boolean {
  try {
    mkdirSync(folder)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}
