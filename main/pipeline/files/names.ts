// File and folder names made of what people and agents have named things.

import { basename } from 'node:path/posix'

/** What one of the systems refuses, and marks that turn the direction of writing: behind them a program can look like a picture. */
const FORBIDDEN = /[<>:"|?*\p{Cc}\p{Bidi_Control}]/gu

/** The name alone: whatever folders stand before it, the file stays in the one that was chosen. */
export function safeName(fileName: string, fallback: string): string {
  const name = basename(fileName.replaceAll('\\', '/')).replace(FORBIDDEN, '-').trim()
  return /^\.*$/.test(name) ? fallback : name
}
