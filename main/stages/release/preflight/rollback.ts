// Finds the version that a rollback would bring back once the next release is out.

import type { Deployment } from '../../../deploy/records'
import type { Stage10Memory } from '../memory'
import { calledOf, keptUntil, liveRelease, rollbackTarget, versionOf } from '../record/versions'
import type { ReleaseEntry } from '../records'

interface KeptRelease {
  deployment: Deployment
  /** What people call it: "v1.5.0", or "1a2b3c4" without release notes. */
  called: string
  /** Null: neither a log nor this computer tells how it was released. */
  entry: ReleaseEntry | null
  /** It is live still: the next release is about to replace it. */
  upcoming: boolean
}

export function keptForRollback(record: Stage10Memory): KeptRelease | null {
  // A newer version leaves the live one to go back to. When the live version itself is released again, it is
  // still the one before, if there is one.
  const live = liveRelease(record)?.deployment ?? null
  const isLiveAgain = live !== null && record.image?.version === versionOf(record, live)
  const isReplaced = live !== null && record.image !== null && !isLiveAgain
  const previous = isReplaced ? null : rollbackTarget(record)
  const deployment = previous ?? (isLiveAgain ? null : live)
  if (!deployment) return null
  const entry = record.entries[deployment.id] ?? null
  return { deployment, called: calledOf(record, deployment), entry, upcoming: deployment === live }
}

/** Until when its host keeps it: "2026-01-08" */
export const keptText = (record: Stage10Memory, { deployment }: KeptRelease): string =>
  keptUntil(record, deployment).slice(0, 10)
