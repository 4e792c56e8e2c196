// The version that a rollback would bring back once the next release is out.

import type { Deployment } from '../../../deploy/records'
import type { Stage10Memory } from '../memory'
import { calledOf, keptUntil, liveRelease, rollbackTarget, versionOf } from '../record/versions'
import type { ReleaseEntry } from '../records'

interface KeptRelease {
  deployment: Deployment
  called: string
  /** Null: nobody here knows what was done for it. */
  entry: ReleaseEntry | null
  /** The release is live, and is to be replaced. */
  upcoming: boolean
}

export function keptForRollback(r: Stage10Memory): KeptRelease | null {
  const live = liveRelease(r)?.deployment ?? null
  const isReplaced = live && r.image && r.image.version !== versionOf(r, live)
  const previous = isReplaced ? null : rollbackTarget(r)
  const deployment = previous ?? live
  if (!deployment) return null
  const entry = r.entries[deployment.id] ?? null
  return { deployment, called: calledOf(r, deployment), entry, upcoming: deployment === live }
}

/** "2026-01-08" */
export const keptText = (r: Stage10Memory, { deployment }: KeptRelease): string =>
  keptUntil(r, deployment).slice(0, 10)
