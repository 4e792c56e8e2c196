// Build-result.md: what the checks of a run came to, for people and for the test deployment. It is written when all of them
// are done, and again when the stage is approved.

import type { Env } from '../../../core/platform'
import type { Run } from '../../../session/records'
import type { Stage07Memory } from '../memory'

export interface ResultOptions {
  run: Run
  env: Env
  /** The stage is being approved. */
  approval?: { note: string | null }
}

/** Into the repository and the pipeline service, if it says anything new. Throws when one of them doesn't take it. */
export async function writeBuildResult(_r: Stage07Memory, _options: ResultOptions): Promise<void> {
  throw new Error('This isn’t built yet.')
}
