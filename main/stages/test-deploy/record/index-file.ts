// What this computer alone knows of a project's test deployments, in a small file beside the setup.

import { mkdirSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../core/replace-file'
import { shell } from '../../../core/shell'
import { isObject, parseJson } from '../../common/text'
import type { Stage08Memory } from '../memory'
import type { DeploymentIndexEntry } from '../records'
import { fileNameOf } from '../setup/store'

const MOST_DEPLOYMENTS = 50

export type DeploymentIndex = Record<string, DeploymentIndexEntry>

const fileOf = (projectId: string) => join(shell().app.path('userData'), fileNameOf(projectId, 'index.json'))

/** Empty when there is none, or none that can be read. */
export async function readIndex(projectId: string): Promise<DeploymentIndex> {
  const index = parseJson(await readFile(fileOf(projectId), 'utf8').catch(() => ''))
  return isObject(index) ? (index as DeploymentIndex) : {}
}

/** Adds to what is known of a deployment. Throws when it can't be kept. */
export async function remember(
  r: Pick<Stage08Memory, 'project' | 'index'>,
  deploymentId: string,
  entry: DeploymentIndexEntry,
): Promise<void> {
  const index = await readIndex(r.project.id)
  index[deploymentId] = { ...index[deploymentId], ...entry }
  const kept = Object.fromEntries(Object.entries(index).slice(-MOST_DEPLOYMENTS))
  const file = fileOf(r.project.id)
  mkdirSync(dirname(file), { recursive: true })
  replaceFile(file, JSON.stringify(kept, null, 2), 0o600)
  r.index = kept
}
