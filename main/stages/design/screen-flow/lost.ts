// Finds out whether Pen.dev still has what an agent has drawn. Until somebody saves it, it is only in the application's memory, and gone
// when that is closed.

import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Tree } from '../../../git'
import { PEN_FILE, penFileDigest } from '../pen-dev'
import type { InventoryReadBack } from './memory'
import type { Progress } from './progress'

type DrawnProgress = Extract<Progress, { step: 'drawn' }>

/** Whether the design file was saved after the agent's turn. Then nothing is missing, whatever was closed since. */
export async function isSavedSince({ turnEnd }: DrawnProgress, tree: Tree): Promise<boolean> {
  const digest = turnEnd && (await penFileDigest(tree.path))
  if (!digest || digest === turnEnd.design) return false
  const { mtimeMs } = await stat(join(tree.path, PEN_FILE))
  return mtimeMs >= turnEnd.endedAt
}

interface Closing {
  /** What had to be opened anew to read the screens, since somebody had closed it. */
  reopened: 'application' | 'document' | null
  /** Whether the file was saved since the turn. */
  isSaved: boolean
}

/** Judges by what was read back from Pen.dev, after whatever was closed had been opened again. */
export function isLost(
  { turnEnd }: DrawnProgress,
  { screens, design }: InventoryReadBack,
  { reopened, isSaved }: Closing,
): boolean {
  const foundCount = screens.filter(screen => screen.found).length
  if (!foundCount) return true
  if (isSaved) return false
  const isIncomplete = foundCount < screens.length
  if (reopened === 'application') return isIncomplete

  // The document may have been closed, or only have been behind another one with all that was drawn. So the file has to tell.
  const isAsBeforeTurn = design !== null && design === turnEnd?.design
  return isAsBeforeTurn && (isIncomplete || reopened === 'document')
}
