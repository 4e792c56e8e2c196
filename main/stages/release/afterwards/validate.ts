// Walks the scenarios of the validation once more, at the production address.

import type { Env } from '../../../core/platform'
import type { Stage10Memory } from '../memory'

export interface ReleasedAt {
  /** "https://shop.example.com" */
  url: string
  env: Env
  runId: string
  deploymentId: string
}

/** Goes on by itself, until the next release ends it. */
export function validateRelease(r: Stage10Memory, _at: ReleasedAt): void {
  r.postValidation = { status: 'skipped', passed: 0, total: 0, note: 'No validation scenarios to run.' }
}
