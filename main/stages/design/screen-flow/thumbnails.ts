// Gives the window the pictures of the screens, which the design tool has exported into the repository.

import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ok, type Result } from '../../../core/result'
import { copyStageFiles, findCheckout, readBytesInside } from '../../../git'
import { targetOf } from '../../common/record'
import { penFileDigest, THUMBS_DIR } from '../pen-dev'
import { isThumbnail } from '../thumbnails'
import { thumbFile } from './figma/read'
import { store } from './store'

/** Data URLs, by the id of the frame that they show. */
type Pictures = Record<string, string>
/** The id of a frame, and the name of its picture's file. */
type PictureFile = [nodeId: string, fileName: string]

export async function thumbnails(projectId: string): Promise<Result<Pictures>> {
  const view = store.driver.peek(projectId)
  const checkout = view && (await findCheckout(projectId))
  if (!checkout) return ok({})
  const isInFigma = view.mode === 'import' && view.source?.toolId === 'figma'
  const nameOf = isInFigma ? thumbFile : (nodeId: string) => `${nodeId}.png`
  const leadsElsewhere = (name: string) => /[/\\]|\.\./.test(name)
  const files = view.screens
    .filter(({ found }) => found)
    .map(({ nodeId }): PictureFile => [nodeId, nameOf(nodeId)])
    .filter(([, name]) => !leadsElsewhere(name))

  const picturesHere = await picturesIn(checkout.path, files)
  const isComplete = files.every(([id]) => picturesHere[id])
  if (isComplete && (await isShown(projectId, checkout.path))) return ok(picturesHere)
  return ok({ ...picturesHere, ...(await picturesOnBranch(projectId, files)) })
}

/** Whether the folder has the design whose screens are shown: a colleague may have read back another one since. */
async function isShown(projectId: string, folder: string): Promise<boolean> {
  const record = await store.recordOf(projectId)
  const design = record.ok && record.data.inventory?.design
  return !design || (await penFileDigest(folder)) === design
}

/** Reads several pictures at once. What isn't there, or is no picture, is left out. */
async function picturesIn(folder: string, files: readonly PictureFile[]): Promise<Pictures> {
  const pictures = await Promise.all(
    files.map(async ([nodeId, name]) => {
      const bytes = await readBytesInside(folder, `${THUMBS_DIR}/${name}`).catch(() => null)
      if (!bytes || !isThumbnail(bytes)) return null
      return { nodeId, dataUrl: `data:image/png;base64,${bytes.toString('base64')}` }
    }),
  )
  const readable = pictures.filter(picture => picture !== null)
  return Object.fromEntries(readable.map(({ nodeId, dataUrl }) => [nodeId, dataUrl]))
}

/** The pictures on the stage's branch: the folder may be on another one, or a colleague may have designed the screens. */
async function picturesOnBranch(projectId: string, files: readonly PictureFile[]): Promise<Pictures> {
  const found = await store.recordOf(projectId)
  if (!found.ok || !found.data.checkout || found.data.working) return {}
  const folder = await mkdtemp(join(tmpdir(), 'thumbnails-'))
  try {
    await copyStageFiles(targetOf(found.data), THUMBS_DIR, folder)
    return await picturesIn(folder, files)
  } catch {
    return {}
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
