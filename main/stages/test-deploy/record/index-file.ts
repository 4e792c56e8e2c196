// What this computer alone knows of a project's test deployments, in a small file beside the setup.

import { settingsFile } from '../../../core/settings-file'
import { projectFile } from '../../common/project-file'
import type { Stage08Memory } from '../memory'
import type { DeploymentIndexEntry } from '../records'

const MOST_DEPLOYMENTS = 50

type DeploymentIndex = Record<string, DeploymentIndexEntry>

const fileOf = (projectId: string) =>
  settingsFile<DeploymentIndex>(projectFile('stage08', projectId, 'index.json'))

/** Empty when there is none, or none that can be read. */
export const readIndex = (projectId: string): DeploymentIndex => fileOf(projectId).read() as DeploymentIndex

/** Adds to what is known of a deployment. Throws when it can't be kept. */
export function remember(
  record: Pick<Stage08Memory, 'project' | 'index'>,
  deploymentId: string,
  entry: DeploymentIndexEntry,
): void {
  const index = readIndex(record.project.id)
  index[deploymentId] = { ...index[deploymentId], ...entry }
  const kept = Object.fromEntries(Object.entries(index).slice(-MOST_DEPLOYMENTS))
  fileOf(record.project.id).write(kept)
  record.index = kept
}
