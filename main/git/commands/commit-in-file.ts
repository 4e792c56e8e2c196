import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { inflateSync } from 'node:zlib'
import type { CheckoutHandle } from './execute'

/** What a commit says, line by line. Null: it has no file of its own, as the newest have, and git has to be asked. */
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
