// Which releases this computer has begun, and so with its own setup. Another one has another setup: what goes on from there with a
// click, or looks like a change of the setup, could take production's database away.

import { settingsFile } from '../../../core/settings-file'
import type { Deployment } from '../../../deploy/records'
import { projectFile } from '../../common/project-file'
import type { Stage10Memory } from '../memory'
import type { LiveRelease } from '../record/versions'
import { runtimeFingerprint } from './fingerprint'
import { setupForSteps } from './for-steps'

const KEPT = 50

const fileOf = (projectId: string) =>
  settingsFile<{ releases: string[] }>(projectFile('stage10', projectId, 'begun.json'))

export function readBegun(projectId: string): string[] {
  const { releases } = fileOf(projectId).read()
  return Array.isArray(releases) ? releases.filter(id => typeof id === 'string') : []
}

/** The word was typed here. Throws when that can't be kept. */
export function noteBegun(record: Pick<Stage10Memory, 'project' | 'begunHere'>, deploymentId: string): void {
  record.begunHere = [...record.begunHere, deploymentId].slice(-KEPT)
  fileOf(record.project.id).write({ releases: record.begunHere })
}

/** Also after a way back, which starts a container as it was. */
export const isFromHere = (
  { begunHere, entries }: Pick<Stage10Memory, 'begunHere' | 'entries'>,
  { deployment, entry }: LiveRelease,
): boolean =>
  begunHere.some(
    id =>
      id === deployment.id || (entry?.plan.container && entries[id]?.plan.container === entry.plan.container),
  )

/**
 * Whether a release goes on with what its word was typed for. A change of the setup since is fine on the same computer: whoever has
 * made it knows.
 */
export function isAsConfirmed(
  record: Stage10Memory,
  { id, route }: Pick<Deployment, 'id' | 'route'>,
): boolean {
  const entry = record.entries[id]
  // Without either, there is nothing to go on with.
  if (!entry || !record.config || record.begunHere.includes(id)) return true
  if (entry.config.hostname !== record.config.hostname) return false
  // Until its name leads somewhere, nobody knows whether it will be reached over HTTPS.
  return (
    route === 'github_actions' ||
    [entry, undefined].some(
      known => runtimeFingerprint(setupForSteps(record, known).env) === entry.applied?.env,
    )
  )
}
