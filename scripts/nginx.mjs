// Finds an installed nginx, which Debian keeps out of PATH for all but root.

import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** The path of nginx, or null. */
export function findNginx() {
  const folders = [...(process.env.PATH ?? '').split(delimiter), '/usr/sbin']
  return folders.map(folder => join(folder, 'nginx')).find(existsSync) ?? null
}
