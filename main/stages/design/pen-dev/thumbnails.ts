// Has Pen.dev draw the pictures of the screens.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { inTemporaryFolder } from '../../../core/temporary-folder'
import type { ShownScreen } from '../screen-flow/records'
import { replaceThumbs, type Thumbnail, thumbnailOf } from '../thumbnails'
import { PenError } from './records'

const WIDTH = 960
/** No larger picture can be drawn. */
const HEIGHT = 16_384

/** Ids come from the document, and stand in names of files. */
const isPlain = (id: string): boolean => /^[^/\\\p{Cc}]{1,100}$/u.test(id) && !id.includes('..')

const scaleOf = (width: number, height: number): number => {
  // Rounded up, it would be too high.
  const most = Math.floor((HEIGHT / Math.max(1, height)) * 1000)
  return Math.min(1, Math.max(0.05, Math.min(Math.round((WIDTH / width) * 1000), most) / 1000))
}

/**
 * `exportPng` writes "<id>.png" into the folder. The old pictures stay until all new ones are there. Answers with those, by the
 * ids of their frames.
 */
export async function renewThumbnails(
  checkout: string,
  screens: readonly ShownScreen[],
  exportPng: (id: string, folder: string, scale: number) => Promise<unknown>,
): Promise<ReadonlyMap<string, Thumbnail>> {
  const pictures = await inTemporaryFolder('thumbs', async folder => {
    const made: Promise<[string, Thumbnail][]>[] = []
    for (const { found, nodeId, width, height } of screens) {
      const scale = scaleOf(width ?? 0, height ?? 0)
      const isDrawable = width && Math.max(width, height ?? 0) * scale <= HEIGHT
      if (!found || !isDrawable || !isPlain(nodeId)) continue
      await exportPng(nodeId, folder, scale).catch(mayFail)
      made.push(pictureOf(nodeId, folder))
    }
    return (await Promise.all(made)).flat()
  })
  await replaceThumbs(checkout, new Map(pictures.map(([id, { png }]) => [`${id}.png`, png])))
  return new Map(pictures)
}

/** Pen.dev may be unable to draw a frame that somebody has made. Whether it is still there, the next call finds out. */
function mayFail(error: unknown): void {
  const isAboutFrame = error instanceof PenError && error.code === 'failed' && !error.isSilent
  if (!isAboutFrame) throw error
}

/** None when it can't be read: the screen goes without then. */
async function pictureOf(id: string, folder: string): Promise<[string, Thumbnail][]> {
  const file = await readFile(join(folder, `${id}.png`)).catch(() => null)
  const picture = file && (await thumbnailOf(file))
  if (!picture) console.error(`[plovin] Pen.dev has drawn no picture ${id}.png.`)
  return picture ? [[id, picture]] : []
}
