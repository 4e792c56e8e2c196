// Makes small pictures of the screens, and keeps them in the repository.

import { lstat, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { tildify } from '../../core/process'
import { noteDocument, placeInside } from '../../git'
import { THUMBS_DIR } from './pen-dev/records'
import type { Doubt } from './screen-flow/records'

/** In pixels. */
const MOST_WIDTH = 960
const MOST_HEIGHT = 16_384
const MOST_BYTES = 20 * 1024 * 1024

const PNG_SIGNATURE = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')
/** Where a PNG file has its width and its height, in 4 bytes each. */
const WIDTH_OFFSET = 16
const HEIGHT_OFFSET = 20
const HEADER_BYTES = 24

export interface Thumbnail {
  png: Uint8Array
  /** The size of the picture that the thumbnail was made from. */
  width: number
  height: number
  /** The picture has only one color, so nothing is drawn in it. */
  isBlank: boolean
}

/** Between the brightest and the darkest pixel of a single color, in each channel (0 to 255). PNG palettes aren't quite exact. */
const MOST_DIFFERENCE = 2

/** Why people can't tell from the picture that the screen is drawn. */
export function doubtOf(picture: Thumbnail | null | undefined): { doubt?: Doubt } {
  if (!picture) return { doubt: 'unseen' }
  return picture.isBlank ? { doubt: 'empty' } : {}
}

/** Makes a picture small enough for a window full of them, and for the repository. Null: it is no PNG. */
export async function thumbnailOf(picture: Uint8Array): Promise<Thumbnail | null> {
  const { default: sharp } = await import('sharp')
  try {
    const image = sharp(picture)
    const { format, width, height } = await image.metadata()
    if (format !== 'png') return null
    // A quarter of the time that the defaults take, no larger, and no worse to look at.
    const colors = { palette: true, effort: 1, dither: 0 }
    const png = await image.resize({ width: MOST_WIDTH, withoutEnlargement: true }).png(colors).toBuffer()
    const { channels } = await sharp(png).stats()
    return { png, width, height, isBlank: channels.every(({ min, max }) => max - min <= MOST_DIFFERENCE) }
  } catch {
    return null
  }
}

/**
 * Whether a file of the repository can be shown. It comes from others, and a few kilobytes can hold a picture so large that the window draws
 * it for a minute.
 */
export function isThumbnail(bytes: Buffer): boolean {
  if (bytes.length < HEADER_BYTES || bytes.length > MOST_BYTES) return false
  const isPng = bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)
  if (!isPng) return false
  return bytes.readUInt32BE(WIDTH_OFFSET) <= MOST_WIDTH && bytes.readUInt32BE(HEIGHT_OFFSET) <= MOST_HEIGHT
}

/** `pictures` by the names of their files. All others are deleted, but last, so that a failure leaves the old pictures. */
export async function replaceThumbs(
  checkout: string,
  pictures: ReadonlyMap<string, Uint8Array>,
): Promise<void> {
  const placeOf = (path: string) => placeInside({ dir: checkout, display: tildify(checkout) }, path)
  const placeOfPicture = (name: string) => placeOf(`${THUMBS_DIR}/${name}`)

  // Nothing is written through a link. Left there, it would have every run fail at this point, after an hour of drawing.
  const thumbsDir = await placeOf(THUMBS_DIR)
  if ((await lstat(thumbsDir).catch(() => null))?.isSymbolicLink()) await rm(thumbsDir)

  for (const [name, bytes] of pictures) {
    replaceFile(await placeOfPicture(name), bytes, { flush: false })
    noteDocument(checkout, `${THUMBS_DIR}/${name}`, bytes)
  }

  // Asking for the place of a file makes its folder, which is missing when there are no pictures.
  const folder = join(await placeOfPicture('any'), '..')
  for (const name of await readdir(folder)) {
    if (!pictures.has(name)) await rm(join(folder, name), { recursive: true, force: true })
  }
}
