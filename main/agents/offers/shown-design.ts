// Which version of a checkout's design Pen.dev has in memory, as far as it was opened from here. Pen.dev outlives this
// application, and never hears of what others have pushed meanwhile.

import { settingsFile } from '../../core/settings-file'
import { fileVersion } from '../../git'

const DESIGN = '.vask/design/design.pen'

/** By the names that git gives to contents. */
interface ShownDesign {
  /** What the branch had when it was opened. */
  opened?: string | null
  /** What was last written from what it shows, to be committed. */
  written?: string | null
  /** Another document has taken the file's place since it was opened. */
  replaced?: boolean
}

/** By checkout. */
const file = settingsFile<Record<string, ShownDesign>>('pen-dev.json')

/** Null: it was never opened from here. */
export const shownDesign = (checkout: string): ShownDesign | null => file.read()[checkout] ?? null

/** What is done with the file, right afterwards; "kept" right before it is committed as it was saved by hand. */
export async function noteDesign(
  checkout: string,
  what: 'opened' | 'written' | 'replaced' | 'kept',
): Promise<void> {
  const { committed, here } = await fileVersion(checkout, DESIGN)
  const known = shownDesign(checkout)
  const changes: Record<typeof what, ShownDesign> = {
    opened: { opened: committed },
    written: { opened: committed, written: here },
    replaced: { ...known, replaced: true },
    // The saved file is still what is shown, or what that began with.
    kept: { ...known, written: here },
  }
  const design = changes[what]
  try {
    file.change({ [checkout]: design })
  } catch (error) {
    console.error('[plovin] What Pen.dev shows can’t be noted:', error)
  }
}
