// Tells the type of a file by the ending of its name.

import { extname } from 'node:path'

/**
 * The keys are lower case and keep the dot, to match what `typeOf` looks up.
 */
const TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.pdf': 'application/pdf',
  '.txt': 'text/plain',
  '.log': 'text/plain',
  '.md': 'text/markdown',
  '.csv': 'text/csv',
  '.json': 'application/json',
  '.pen': 'application/json',
  '.yaml': 'application/yaml',
  '.yml': 'application/yaml',
  '.html': 'text/html',
  '.zip': 'application/zip',
}

/**
 * Only the last ending counts: `Plan.PDF` gives `application/pdf`, while `a.tar.gz` is looked up
 * as `.gz` and gets the fallback.
 */
export const typeOf = (name: string): string =>
  TYPES[extname(name).toLowerCase()] ?? 'application/octet-stream'
