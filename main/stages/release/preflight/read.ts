// Reads the checklist again. That takes seconds, so the screen shows the last one meanwhile; only a release waits for the new one.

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
  /** What it looks at. After a change of that, another one is needed. */
  about: string
  ends: Promise<void>
}

const readings = new WeakMap<Stage10Memory, Reading>()

const testingOf = ({ project }: Stage10Memory) => stageOfKind(project.stages, 'testing')

/** What this computer finds out depends on it. */
const aboutOf = (record: Stage10Memory): string =>
  JSON.stringify([
    stageRoute(record),
    record.config,
    record.image,
    record.host,
    record.upstream?.status,
    testingOf(record)?.stale,
    lastChange(record),
  ])

/** Shared by all who ask meanwhile. Never throws. */
export function readPreflight(record: Stage10Memory): Promise<void> {
  const about = aboutOf(record)
  const known = readings.get(record)
  if (known?.about === about) return known.ends
  record.checking = true
  const isNewest = () => readings.get(record) === reading
  const reading: Reading = { about, ends: read(record, isNewest) }
  readings.set(record, reading)
  return reading.ends
}

async function read(record: Stage10Memory, isNewest: () => boolean): Promise<void> {
  // Whoever asks in the same moment finds this reading.
  await null
  const [checklist, local] = await Promise.all([
    readChecklist(record),
    localChecks(record).catch((error: Error) => {
      console.error('[plovin] The checks before a release failed:', error)
      return null
    }),
  ])
  // Whoever waits for this reading wants to know what is true now.
  if (!isNewest()) return readings.get(record)?.ends
  record.checklist = checklist
  if (local) {
    record.local = local
    keepChecks(record)
  }
  record.checking = false
  readings.delete(record)
}

/** Null: it can't be read. */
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
    // Where that can't be told now, what was found last still holds.
    untestedCheck(record, within(IN_CHECKOUT_MS)).catch(() => record.local.untested_code),
  ])
  return { ...checks, ...(untested && { untested_code: untested }) }
}

async function routeChecks(record: Stage10Memory): Promise<Checks> {
  const route = stageRoute(record)
  if (route === 'vercel') return vercelChecks(record)
  return route === 'github_actions' ? actionsChecks(record) : dockerChecks(record, await getShellEnv())
}

// ── The last look ────────────────────────────────────────────────────────────────────────────────────────────────

const fileOf = (projectId: string) =>
  settingsFile<{ madeFor: string; local: Checks }>(projectFile('stage10', projectId, 'checks.json'))

/** What they were made for: of another version, way or address they tell nothing. */
const madeFor = (record: Stage10Memory): string =>
  [stageRoute(record), record.image?.version, record.config?.hostname].join(' ')

/** For the next start of the application. */
function keepChecks(record: Stage10Memory): void {
  try {
    fileOf(record.project.id).write({ madeFor: madeFor(record), local: record.local })
  } catch (error) {
    console.error('[plovin] The checks before a release can’t be kept:', error)
  }
}

export function lastChecks(record: Stage10Memory): Checks {
  const written = fileOf(record.project.id).read()
  if (written.madeFor !== madeFor(record) || !isObject(written.local)) return {}
  return Object.fromEntries(Object.entries(written.local).filter(([, check]) => isCheck(check)))
}

const isCheck = (value: unknown): value is LocalCheck =>
  isObject(value) && typeof value.passed === 'boolean' && typeof value.detail === 'string'
