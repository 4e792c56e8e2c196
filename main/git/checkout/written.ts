// What the application and others' programs have written, by repository: whoever comes next may go on with it, and it is nobody's
// unfinished work. Each file is known by its content, so that it is the user's again once they have changed it.

import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { isDirty } from '../commands/dirty'
import { openCheckout } from './open'
import { readBytesInside } from './read-inside'

const writtenByRepository = new Map<string, Map<string, string>>()

export function writtenFilesOf(gitDir: string): Map<string, string> {
  const files = writtenByRepository.get(gitDir) ?? new Map<string, string>()
  writtenByRepository.set(gitDir, files)
  return files
}

export const noteDocument = (checkout: string, path: string, content: string | Uint8Array): void =>
  void writtenFilesOf(join(checkout, '.git')).set(path, nameOf(content))

/** The user has changed the file. What the application adds to it, as a task's status, doesn't make that its own. */
export async function isUnfinished(checkout: string, path: string): Promise<boolean> {
  const content = await readBytesInside(checkout, path)
  if (!content || writtenFilesOf(join(checkout, '.git')).get(path) === nameOf(content)) return false
  const handle = openCheckout({ path: checkout, display: checkout })
  return handle.then(found => isDirty(found, [path])).catch(() => false)
}

/** Mode and blob id, as `git ls-tree` lists a file: "100644 1a2b…" */
function nameOf(content: string | Uint8Array): string {
  const bytes = Buffer.from(content)
  return `100644 ${createHash('sha1').update(`blob ${bytes.length}\0`).update(bytes).digest('hex')}`
}
