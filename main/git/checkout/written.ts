// Remembers which files the application, agents and tests have written. Such files aren't the user's unfinished work,
// so others may change them. The content counts: once the user has changed a file, it is theirs again.

import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { dirty } from '../commands/dirty'
import { open } from './open'
import { readBytesInside } from './read-inside'

const writtenByRepository = new Map<string, Map<string, string>>()

/** The contents that were written, by path, each as mode and blob id. Callers add to this map. */
export function writtenFilesOf(gitDir: string): Map<string, string> {
  const files = writtenByRepository.get(gitDir) ?? new Map<string, string>()
  writtenByRepository.set(gitDir, files)
  return files
}

/** Notes that the application has written this content. */
export function noteDocument(checkout: string, path: string, content: string | Uint8Array): void {
  writtenFilesOf(join(checkout, '.git')).set(path, nameOf(content))
}

/**
 * Whether the file has changes of the user that aren't committed. It stays theirs when the application adds something,
 * as a task's status.
 */
export async function isUnfinished(checkout: string, path: string): Promise<boolean> {
  const content = await readBytesInside(checkout, path)
  if (!content || writtenFilesOf(join(checkout, '.git')).get(path) === nameOf(content)) return false
  try {
    return await dirty(await open({ path: checkout, display: checkout }), [path])
  } catch {
    return false
  }
}

/** Mode and blob id, as `git ls-tree` lists a file: "100644 1a2b…" */
function nameOf(content: string | Uint8Array): string {
  const bytes = Buffer.from(content)
  const header = `blob ${bytes.length}\0`
  const blob = createHash('sha1').update(header).update(bytes).digest('hex')
  return `100644 ${blob}`
}
