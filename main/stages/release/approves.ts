// What a click on "Deploy to production" stands for: the version that has passed the test environment. If another one has passed since
// the screen was shown, people have to see that first.

import type { Stage10Memory } from './memory'
import { isLocked } from './record/phase'
import { liveVersion } from './record/versions'

/** Null: there is nothing new to release. When any of the `pieces` has changed since the user looked, their click is refused. */
export function approves(record: Stage10Memory): { what: string; pieces: unknown } | null {
  const { image } = record
  if (!image || isLocked(record) || image.version === liveVersion(record)) return null
  return { what: image.version, pieces: [image.deploymentId, image.version, image.commit, image.name] }
}
