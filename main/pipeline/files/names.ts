// File and folder names made of what people and agents have named things.

import { basename } from 'node:path/posix'

/** What no file's name may have on one of the systems. */
const FORBIDDEN = /[<>:"|?*\p{Cc}]/gu

/** The name alone: whatever folders stand before it, the file stays in the one that was chosen. */
export function safeName(fileName: string, fallback: string): string {
  const name = basename(fileName.replaceAll('\\', '/')).replace(FORBIDDEN, '-').trim()
  return name === '.' || name === '..' ? fallback : name || fallback
}
