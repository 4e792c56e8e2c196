// The pictures of the screens, as the repository keeps them.

import { lstat, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { tildify } from '../../core/process'
import { placeInside } from '../../git'
import { THUMBS_DIR } from './pen-dev/records'
import type { Doubt } from './screen-flow/records'

const WIDTH = 960
const HEIGHT = 16_384
const LARGEST = 20 * 1024 * 1024

const PNG = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')

export interface Thumbnail {
  png: Uint8Array
  /** The size of the picture that the thumbnail was made from. */
  width: number
  height: number
  /** The picture has one color. */
  isBlank: boolean
}

/** How alike the pixels of a single color are, as pictures keep them. */
const SAME = 2

/** What people can't see, nobody has drawn yet, as far as they can tell. */
export function doubtOf(picture: Thumbnail | null | undefined): { doubt?: Doubt } {
  if (!picture) return { doubt: 'unseen' }
  return picture.isBlank ? { doubt: 'empty' } : {}
}

/** Small enough for a window full of them, and for the repository. Null: this is no PNG. */
export async function thumbnailOf(picture: Uint8Array): Promise<Thumbnail | null> {
  const { default: sharp } = await import('sharp')
  try {
    const image = sharp(picture)
    const { format, width, height } = await image.metadata()
    if (format !== 'png') return null
    // A quarter of the time that the defaults take, no larger, and no worse to look at.
    const colors = { palette: true, effort: 1, dither: 0 }
    const small = image.resize({ width: WIDTH, withoutEnlargement: true }).png(colors)
    const png = await small.toBuffer()
    const { channels } = await sharp(png).stats()
    return { png, width, height, isBlank: channels.every(({ min, max }) => max - min <= SAME) }
  } catch {
    return null
  }
}

/** The repository comes from others, and a few kilobytes can hold a picture that the window draws for a minute. */
export function isThumbnail(bytes: Buffer): boolean {
  if (bytes.length < 24 || bytes.length > LARGEST || !bytes.subarray(0, PNG.length).equals(PNG)) return false
  return bytes.readUInt32BE(16) <= WIDTH && bytes.readUInt32BE(20) <= HEIGHT
}

/** By the names of their files. Pictures that are no longer among them go last, so that a failure leaves the old ones. */
export async function replaceThumbs(
  checkout: string,
  pictures: ReadonlyMap<string, Uint8Array>,
): Promise<void> {
  const inside = (path: string) => placeInside({ dir: checkout, display: tildify(checkout) }, path)
  const place = (name: string) => inside(`${THUMBS_DIR}/${name}`)
  // Somebody's link in place of the folder would stop every run, after an hour of drawing.
  const link = await inside(THUMBS_DIR)
  if ((await lstat(link).catch(() => null))?.isSymbolicLink()) await rm(link)
  for (const [name, bytes] of pictures) replaceFile(await place(name), bytes, { flush: false })
  const folder = join(await place('any'), '..')
  for (const name of await readdir(folder)) {
    if (!pictures.has(name)) await rm(join(folder, name), { recursive: true, force: true })
  }
}
