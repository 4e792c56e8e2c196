// Makes the checks before a release. That takes seconds, so meanwhile the screen shows the last results. Only a release waits for the new
// ones.

import { stageOfKind } from '../../../../common/stage-kinds'
import { getShellEnv } from '../../../core/process'
import { settingsFile } from '../../../core/settings-file'
import { within } from '../../../core/time-limit'
import type { PreflightChecklist } from '../../../deploy/records'
import { call, path } from '../../../session'
import { stageRoute } from '../../common/deploying/deployments'
import { lastChange } from '../../common/deploying/looks'
import { projectFile } from '../../common/project-file'
import { isObject } from '../../common/text'
import type { Stage10Memory } from '../memory'
import type { LocalCheck } from '../records'
import { type Checks, dockerChecks } from './on-docker'
import { actionsChecks, vercelChecks } from './on-services'
import { untestedCheck } from './untested'

const IN_CHECKOUT_MS = 45_000

interface Reading {
  /** Stands for all that the results depend on. When that has changed, the checks have to be made again. */
  inputMark: string
  finished: Promise<void>
}

const readings = new WeakMap<Stage10Memory, Reading>()

const testingOf = ({ project }: Stage10Memory) => stageOfKind(project.stages, 'testing')

const inputMarkOf = (record: Stage10Memory): string =>
  JSON.stringify([
    stageRoute(record),
    record.config,
    record.image,
    record.host,
    record.upstream?.status,
    testingOf(record)?.stale,
    lastChange(record),
  ])

/** Makes the checks. Whoever asks while that goes on gets the same results. Never throws. */
export function readPreflight(record: Stage10Memory): Promise<void> {
  const inputMark = inputMarkOf(record)
  const ongoing = readings.get(record)
  if (ongoing?.inputMark === inputMark) return ongoing.finished
  record.checking = true
  const isNewest = () => readings.get(record) === reading
  const reading: Reading = { inputMark, finished: read(record, isNewest) }
  readings.set(record, reading)
  return reading.finished
}

async function read(record: Stage10Memory, isNewest: () => boolean): Promise<void> {
  // The caller has to note this reading first, so that whoever asks in the same moment finds it.
  await null
  const [checklist, local] = await Promise.all([
    readChecklist(record),
    localChecks(record).catch((error: Error) => {
      console.error('[plovin] The checks before a release failed:', error)
      return null
    }),
  ])
  // Something has changed since, and another reading has begun. Whoever waits for this one wants the newest results.
  if (!isNewest()) return readings.get(record)?.finished
  record.checklist = checklist
  if (local) {
    record.local = local
    keepChecks(record)
  }
  record.checking = false
  readings.delete(record)
}

/** The pipeline service's part of the checks. Null: it can't be read. */
export async function readChecklist({
  project,
}: Pick<Stage10Memory, 'project'>): Promise<PreflightChecklist | null> {
  const read = await call<PreflightChecklist>(
    'GET',
    path`/projects/${project.id}/environments/production/preflight`,
  )
  return read.ok ? read.data : null
}

async function localChecks(record: Stage10Memory): Promise<Checks> {
  const [checks, untested] = await Promise.all([
    routeChecks(record),
    // Where this can't be told now, what was found the last time still holds.
    untestedCheck(record, within(IN_CHECKOUT_MS)).catch(() => record.local.untested_code),
  ])
  return { ...checks, ...(untested && { untested_code: untested }) }
}

async function routeChecks(record: Stage10Memory): Promise<Checks> {
  const route = stageRoute(record)
  if (route === 'vercel') return vercelChecks(record)
  return route === 'github_actions' ? actionsChecks(record) : dockerChecks(record, await getShellEnv())
}

// ── The last results ────────────────────────────────────────────────────────────────────────────────────────────────

const fileOf = (projectId: string) =>
  settingsFile<{ madeFor: string; local: Checks }>(projectFile('stage10', projectId, 'checks.json'))

/** What the results are about. For another route, version or address they don't count. */
const madeFor = (record: Stage10Memory): string =>
  [stageRoute(record), record.image?.version, record.config?.hostname].join(' ')

/** Writes the results down for the next start of the application. */
function keepChecks(record: Stage10Memory): void {
  try {
    fileOf(record.project.id).write({ madeFor: madeFor(record), local: record.local })
  } catch (error) {
    console.error('[plovin] The checks before a release can’t be kept:', error)
  }
}

/** The results that were written down last, if they still count. */
export function lastChecks(record: Stage10Memory): Checks {
  const lastFile = fileOf(record.project.id).read()
  if (lastFile.madeFor !== madeFor(record) || !isObject(lastFile.local)) return {}
  return Object.fromEntries(Object.entries(lastFile.local).filter(([, check]) => isCheck(check)))
}

const isCheck = (value: unknown): value is LocalCheck =>
  isObject(value) && typeof value.passed === 'boolean' && typeof value.detail === 'string'
