// What the application and others' programs have written, by repository: whoever comes next may go on with it, and it is nobody's
// unfinished work. Each file is known by its content, so that it is the user's again once they have changed it.

import { createHash } from 'node:crypto'
import { join } from 'node:path'

const written = new Map<string, Map<string, string>>()

export function writtenIn(gitDir: string): Map<string, string> {
  const known = written.get(gitDir) ?? new Map<string, string>()
  written.set(gitDir, known)
  return known
}

/** Under the name that git would give it. */
export function noteDocument(checkout: string, path: string, content: string | Uint8Array): void {
  const bytes = Buffer.from(content)
  const blob = createHash('sha1').update(`blob ${bytes.length}\0`).update(bytes).digest('hex')
  writtenIn(join(checkout, '.git')).set(path, `100644 ${blob}`)
}
