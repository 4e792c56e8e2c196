import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { exists } from '../exists'

/**
 * The commits of the submodules: without them, git takes one that both sides have moved on for a conflict, also where the one side
 * has all of the other.
 */
export async function lendSubmodules(from: string, to: string): Promise<void> {
  for (const entry of await readdir(from, { withFileTypes: true }).catch(() => [])) {
    const [its, own] = [join(from, entry.name), join(to, entry.name)]
    if (!entry.isDirectory()) continue
    if (!(await exists(join(its, 'HEAD')))) {
      await lendSubmodules(its, own)
      continue
    }
    await mkdir(own, { recursive: true })
    await writeFile(join(own, 'HEAD'), 'ref: refs/heads/main\n')
    await writeFile(join(own, 'commondir'), `${its}\n`)
  }
}
