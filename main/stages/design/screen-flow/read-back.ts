// Reads the screens back from the design tool, with a picture of each, and puts them on the stage's branch.

import type { Env } from '../../../core/platform'
import { messageOf } from '../../../core/result'
import { commitStage, type Tree } from '../../../git'
import type { Run } from '../../../session/records'
import { digestOfLong } from '../../common/documents'
import { pad2, targetOf } from '../../common/record'
import { type OpenPen, penStatus, writeLive } from '../pen-dev'
import { penFile } from './design-file'
import { FigmaError, readBackFigma } from './figma/read'
import { writeFileOf } from './files'
import { renderInventory, SCREENS_FILE } from './inventory'
import { type InventoryReadBack, modeOf, type Stage04Memory } from './memory'
import type { ScreensInventory } from './records'

/** Also writes what Pen.dev shows into the design file, whether or not anybody has saved it there. */
export async function readPen(
  record: Stage04Memory,
  tree: Tree,
  pen: OpenPen,
  listed: ScreensInventory,
): Promise<InventoryReadBack> {
  // With the screens from before, frames that nobody has listed are found, too. In an imported design those are no screens: its agent has
  // left them out for a reason.
  const earlierScreens = modeOf(record) === 'import' ? undefined : (record.inventory?.screens ?? [])
  const { inventory, live } = await pen.readBack(listed, earlierScreens)
  // Has the screens load the pictures again.
  record.thumbsVersion++
  record.document = await writeLive(penFile(record, tree), live)
  record.pen = await penStatus(tree.path, record.document.saved)
  const { text, fileDigest } = record.document
  // The service gets the file with marks in place of secrets. That copy has a digest of its own.
  return { ...inventory, design: fileDigest, copy: await digestOfLong(text) }
}

export async function readFigma(
  record: Stage04Memory,
  tree: Tree,
  listed: ScreensInventory,
  signal?: AbortSignal,
): Promise<InventoryReadBack> {
  const inventory = await readBackFigma(tree.path, listed, signal).catch(error => {
    throw signal?.aborted ? error : new FigmaError(messageOf(error))
  })
  record.thumbsVersion++
  // These are digests of the design file, and a design in Figma has none.
  return { ...inventory, design: null, copy: null }
}

interface DesignCommit {
  /** Without its start "docs(stage-04): ". */
  subject: string
  body?: string | null
  run: Run | null
  env?: Env
}

/** Writes the inventory, with the ids of the frames that were found, and commits all of the stage's files. */
export async function commitDesign(
  record: Stage04Memory,
  tree: Tree,
  inventory: ScreensInventory,
  { subject, body, run, env }: DesignCommit,
): Promise<void> {
  await writeFileOf(tree, SCREENS_FILE, renderInventory(inventory))
  const wording = { subject: `docs(stage-${pad2(record.stage.number)}): ${subject}`, body, run }
  await commitStage(targetOf(record), wording, { env })
}
