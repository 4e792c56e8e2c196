// What a release would bring: the version that has passed the test environment. Another one may have passed since the screen was
// shown, and must be shown first.

import type { Stage10Memory } from './memory'
import { isLocked } from './record/phase'
import { liveVersion } from './record/versions'

export function approves(record: Stage10Memory): { what: string; pieces: unknown } | null {
  const { image } = record
  if (!image || isLocked(record) || image.version === liveVersion(record)) return null
  return { what: image.version, pieces: [image.deploymentId, image.version, image.commit, image.name] }
}
