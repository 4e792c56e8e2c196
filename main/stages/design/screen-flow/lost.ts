// Whether what an agent has drawn is still there when its turn is over. Until somebody saves it, Pen.dev has it in memory alone.

import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Tree } from '../../../git'
import { PEN_FILE, penFileDigest } from '../pen-dev'
import type { ReadInventory } from './memory'
import type { Progress } from './progress'

type Drawn = Extract<Progress, { step: 'drawn' }>

/** The file was saved after the turn: whatever was closed since then, nothing is missing. */
export async function isSavedSince({ over }: Drawn, tree: Tree): Promise<boolean> {
  const digest = over && (await penFileDigest(tree.path))
  if (!digest || digest === over.design) return false
  const { mtimeMs } = await stat(join(tree.path, PEN_FILE))
  return mtimeMs >= over.endedAt
}

interface Closing {
  /** What had to be opened anew to read the screens. */
  reopened: 'application' | 'document' | null
  /** Since the turn. */
  isSaved: boolean
}

export function isLost(
  { over }: Drawn,
  { screens, design }: ReadInventory,
  { reopened, isSaved }: Closing,
): boolean {
  const found = screens.filter(screen => screen.found).length
  if (!found || isSaved) return !found
  const isIncomplete = found < screens.length
  if (reopened === 'application') return isIncomplete
  // The document alone may have been closed. It may as well have been behind another one, with all that was drawn.
  const isAsBefore = design !== null && design === over?.design
  return isAsBefore && (isIncomplete || reopened === 'document')
}
