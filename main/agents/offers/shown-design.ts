// Remembers which version of a design Pen.dev shows. Pen.dev goes on when this application ends, and it doesn't notice when the
// file changes because others have pushed.

import { settingsFile } from '../../core/settings-file'
import { fileVersion } from '../../git'

const DESIGN = '.vask/design/design.pen'

/** Versions are named by the ids of git's blobs. */
interface ShownDesign {
  /** The version that was committed when the design was opened, or found open. */
  opened?: string | null
  /** The version that was last saved from Pen.dev, to be committed. */
  written?: string | null
  /** Whether another document has taken the file's place since it was opened. */
  replaced?: boolean
}

/** The key is the folder of the checkout. */
const shownDesigns = settingsFile<Record<string, ShownDesign>>('pen-dev.json')

/** Null when nothing was noted yet: somebody may have opened the design by hand. */
export const shownDesign = (checkout: string): ShownDesign | null => shownDesigns.read()[checkout] ?? null

/**
 * To call right after something was done with the design's file. Only "kept" is noted before: the user has saved the file by hand,
 * and it is about to be committed as it is.
 */
export async function noteDesign(
  checkout: string,
  event: 'opened' | 'written' | 'replaced' | 'kept',
): Promise<void> {
  const { committed, here } = await fileVersion(checkout, DESIGN)
  const shownBefore = shownDesign(checkout)
  const changes: Record<typeof event, ShownDesign> = {
    opened: { opened: committed },
    written: { opened: committed, written: here },
    replaced: { ...shownBefore, replaced: true },
    // What the user has saved is still what Pen.dev shows, or an earlier state of it.
    kept: { ...shownBefore, written: here },
  }
  const design = changes[event]
  try {
    shownDesigns.change({ [checkout]: design })
  } catch (error) {
    console.error('[plovin] What Pen.dev shows can’t be noted:', error)
  }
}
