// File and folder names made of what people and agents have named things.

import { basename } from 'node:path/posix'

const LONGEST_SLUG = 48

/** "Café Ñandú!" becomes "cafe-nandu". */
export const slug = (name: string, fallback: string, longest = LONGEST_SLUG): string =>
  name
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, longest) || fallback

/** What no file's name may have on one of the systems. */
const FORBIDDEN = /[<>:"|?*\p{Cc}]/gu

/** The name alone: whatever folders stand before it, the file stays in the one that was chosen. */
export function safeName(fileName: string, fallback: string): string {
  const name = basename(fileName.replaceAll('\\', '/')).replace(FORBIDDEN, '-').trim()
  return name === '.' || name === '..' ? fallback : name || fallback
}
