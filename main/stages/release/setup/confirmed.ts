// Remembers which releases were begun on this computer, with its own setup. Each computer has its own setup of production. If one went on
// with a release that another has begun, production might lose the address of its database.

import { settingsFile } from '../../../core/settings-file'
import type { Deployment } from '../../../deploy/records'
import { projectFile } from '../../common/project-file'
import type { Stage10Memory } from '../memory'
import type { LiveRelease } from '../record/versions'
import type { ReleaseEntry } from '../records'
import { runtimeFingerprint } from './fingerprint'
import { setupForSteps } from './for-steps'

const MOST_KEPT = 50

const fileOf = (projectId: string) =>
  settingsFile<{ releases: string[] }>(projectFile('stage10', projectId, 'begun.json'))

export function readBegun(projectId: string): string[] {
  const { releases } = fileOf(projectId).read()
  return Array.isArray(releases) ? releases.filter(id => typeof id === 'string') : []
}

/** Notes that a release was confirmed on this computer. Throws when the file can't be written. */
export function noteBegunHere(
  record: Pick<Stage10Memory, 'project' | 'begunHere'>,
  deploymentId: string,
): void {
  record.begunHere = [...record.begunHere, deploymentId].slice(-MOST_KEPT)
  fileOf(record.project.id).write({ releases: record.begunHere })
}

/** Whether a release was begun on this computer. A rollback counts, too, if its container was made by a release from here. */
export const isFromHere = (
  { begunHere, entries }: Pick<Stage10Memory, 'begunHere' | 'entries'>,
  { deployment, entry }: LiveRelease,
): boolean =>
  begunHere.some(
    id =>
      id === deployment.id || (entry?.plan.container && entries[id]?.plan.container === entry.plan.container),
  )

/**
 * Whether a release can be tried again with this computer's setup: that has to be what the user has confirmed. If the release was begun
 * here, the setup may have changed since, because then the user knows of it.
 */
export function isAsConfirmed(
  record: Stage10Memory,
  { id, route }: Pick<Deployment, 'id' | 'route'>,
): boolean {
  const entry = record.entries[id]
  // Without an entry or a setup, the retry is refused for that reason anyway.
  if (!entry || !record.config || record.begunHere.includes(id)) return true
  if (entry.config.hostname !== record.config.hostname) return false
  if (route === 'github_actions') return true
  // Variables with the address depend on whether visitors use HTTPS. The entry may have learned that only later, so both ways are compared.
  const hasSameVariables = (knownEntry?: ReleaseEntry) =>
    runtimeFingerprint(setupForSteps(record, knownEntry).env) === entry.applied?.env
  return hasSameVariables(entry) || hasSameVariables()
}
