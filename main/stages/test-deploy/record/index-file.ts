// Keeps what this computer alone knows of a project's test deployments, in a small JSON file beside the setup.

import { settingsFile } from '../../../core/settings-file'
import { projectFile } from '../../common/project-file'
import type { Stage08Memory } from '../memory'
import type { DeploymentIndexEntry } from '../records'

const MOST_DEPLOYMENTS = 50

type DeploymentIndex = Record<string, DeploymentIndexEntry>

const indexFileOf = (projectId: string) =>
  settingsFile<DeploymentIndex>(projectFile('stage08', projectId, 'index.json'))

/** By the deployment's id. Empty when there is no file, or when it can't be read. */
export const readIndex = (projectId: string): DeploymentIndex =>
  indexFileOf(projectId).read() as DeploymentIndex

/** Adds to what is known of a deployment, in the record and in the file. Throws when the file can't be written. */
export function remember(
  record: Pick<Stage08Memory, 'project' | 'index'>,
  deploymentId: string,
  entry: DeploymentIndexEntry,
): void {
  const index = readIndex(record.project.id)
  index[deploymentId] = { ...index[deploymentId], ...entry }
  const newestEntries = Object.fromEntries(Object.entries(index).slice(-MOST_DEPLOYMENTS))
  indexFileOf(record.project.id).write(newestEntries)
  record.index = newestEntries
}
