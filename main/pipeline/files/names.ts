// Makes names of files out of what people and agents have called things.

import { basename } from 'node:path/posix'

/**
 * Signs that Windows, macOS or Linux refuses, and those that turn the direction of writing: with them, the name of a
 * program can look like that of a picture.
 */
const FORBIDDEN = /[<>:"|?*\p{Cc}\p{Bidi_Control}]/gu

/** A name for a file in the chosen folder. Folders before the name are left out, so it can't lead anywhere else. */
export function safeName(fileName: string, fallback: string): string {
  const name = basename(fileName.replaceAll('\\', '/')).replace(FORBIDDEN, '-').trim()
  return /^\.*$/.test(name) ? fallback : name
}
