import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { inflateSync } from 'node:zlib'
import type { CheckoutHandle } from './execute'

/**
 * The lines of a commit object ("tree …", "parent …", its message), read from git's own file. Only recent commits have one:
 * null means that git has to be asked.
 */
export async function commitInFile(
  { commonDir }: Pick<CheckoutHandle, 'commonDir'>,
  commit: string,
): Promise<string[] | null> {
  try {
    const file = await readFile(join(commonDir, 'objects', commit.slice(0, 2), commit.slice(2)))
    return inflateSync(file).toString().split('\n')
  } catch {
    return null
  }
}
