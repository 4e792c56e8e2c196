// Makes new pictures of the screens, which Pen.dev draws.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { inTemporaryFolder } from '../../../core/temporary-folder'
import type { ShownScreen } from '../screen-flow/records'
import { replaceThumbs, type Thumbnail, thumbnailOf } from '../thumbnails'
import { PenError } from './records'

/** In pixels. */
const MOST_WIDTH = 960
/** In pixels. Pen.dev can't draw a larger picture. */
const MOST_HEIGHT = 16_384
const LEAST_SCALE = 0.05

/** Whether the id of a frame can be the name of its picture's file. People may have changed the document. */
const isFileName = (id: string): boolean => /^[^/\\\p{Cc}]{1,100}$/u.test(id) && !id.includes('..')

/** The scale in which a frame is drawn: 0.5 for half of its size, and never more than 1. It has three decimals. */
function scaleOf(width: number, height: number): number {
  const byWidth = Math.round((MOST_WIDTH / width) * 1000) / 1000
  // Rounded down: the picture would be too high otherwise.
  const byHeight = Math.floor((MOST_HEIGHT / Math.max(1, height)) * 1000) / 1000
  const scale = Math.max(LEAST_SCALE, Math.min(byWidth, byHeight))
  return Math.min(1, scale)
}

/**
 * `exportPng` has Pen.dev write "<id>.png" into the folder. The old pictures stay until all new ones are there. Gives the new ones by the ids of
 * their frames.
 */
export async function renewThumbnails(
  checkout: string,
  screens: readonly ShownScreen[],
  exportPng: (id: string, folder: string, scale: number) => Promise<unknown>,
): Promise<ReadonlyMap<string, Thumbnail>> {
  const pictures = await inTemporaryFolder('thumbs', async folder => {
    // Pen.dev draws one picture after the other. Meanwhile, those that are drawn are made smaller.
    const thumbnails: Promise<[string, Thumbnail][]>[] = []
    for (const { found, nodeId, width, height } of screens) {
      const scale = scaleOf(width ?? 0, height ?? 0)
      const isDrawable = width && Math.max(width, height ?? 0) * scale <= MOST_HEIGHT
      if (!found || !isDrawable || !isFileName(nodeId)) continue
      await exportPng(nodeId, folder, scale).catch(ignoreUndrawable)
      thumbnails.push(pictureOf(nodeId, folder))
    }
    return (await Promise.all(thumbnails)).flat()
  })
  await replaceThumbs(checkout, new Map(pictures.map(([id, { png }]) => [`${id}.png`, png])))
  return new Map(pictures)
}

/** Pen.dev may be unable to draw a frame that somebody has made. All other errors are thrown on. */
function ignoreUndrawable(error: unknown): void {
  const isAboutFrame = error instanceof PenError && error.code === 'failed' && !error.isSilent
  if (!isAboutFrame) throw error
}

/** An empty list when the picture can't be read: the screen has to do without. */
async function pictureOf(id: string, folder: string): Promise<[string, Thumbnail][]> {
  const file = await readFile(join(folder, `${id}.png`)).catch(() => null)
  const picture = file && (await thumbnailOf(file))
  if (!picture) console.error(`[plovin] Pen.dev has drawn no picture ${id}.png.`)
  return picture ? [[id, picture]] : []
}
