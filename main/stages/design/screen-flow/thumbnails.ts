// The pictures of the screens, as the design tool has exported them, for the window to show.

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

/** By the id of the frame. */
type Pictures = Record<string, string>

export async function thumbnails(projectId: string): Promise<Result<Pictures>> {
  const view = store.driver.peek(projectId)
  const checkout = view && (await findCheckout(projectId))
  if (!checkout) return ok({})
  const nameOf =
    view.mode === 'import' && view.source?.toolId === 'figma' ? thumbFile : (id: string) => `${id}.png`
  const files = view.screens
    .filter(({ found }) => found)
    .map(({ nodeId }): [string, string] => [nodeId, nameOf(nodeId)])
    .filter(([, name]) => !/[/\\]|\.\./.test(name))
  const here = await picturesIn(checkout.path, files)
  const isComplete = files.every(([id]) => here[id])
  if (isComplete && (await isShown(projectId, checkout.path))) return ok(here)
  return ok({ ...here, ...(await onBranch(projectId, files)) })
}

/** Whether the folder has the design whose screens are shown: a colleague may have read back another one since. */
async function isShown(projectId: string, folder: string): Promise<boolean> {
  const found = await store.recordOf(projectId)
  const design = found.ok && found.data.inventory?.design
  return !design || (await penFileDigest(folder)) === design
}

/** Reads several pictures at once. What isn't there, or is no picture, is left out. */
async function picturesIn(folder: string, files: readonly [string, string][]): Promise<Pictures> {
  const read = files.map(async ([id, name]): Promise<[string, string][]> => {
    const bytes = await readBytesInside(folder, `${THUMBS_DIR}/${name}`).catch(() => null)
    return bytes && isThumbnail(bytes) ? [[id, `data:image/png;base64,${bytes.toString('base64')}`]] : []
  })
  return Object.fromEntries((await Promise.all(read)).flat())
}

/** The folder may be on another stage's branch, or a colleague has designed the screens. */
async function onBranch(projectId: string, files: readonly [string, string][]): Promise<Pictures> {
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
