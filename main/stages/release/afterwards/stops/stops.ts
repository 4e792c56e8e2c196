// The version before a release runs on for a while, for whoever is still on it and for a quick way back. Then it is stopped,
// even if the application was started anew meanwhile, unless somebody has gone back to it.

import { mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../../core/replace-file'
import { ok } from '../../../../core/result'
import { shell } from '../../../../core/shell'
import { activeUser, inWorkspace } from '../../../../session'
import type { Run } from '../../../../session/records'
import { parseJson } from '../../../common/text'
import type { Stage10Memory } from '../../memory'
import { eventChunk } from '../../record/log'
import { store } from '../../store'
import { retire } from './retire'

export interface ContainerStop {
  projectId: string
  container: string
  /** Whose it was, and for which release it went. */
  deploymentId: string | null
  at: string
  workspaceId: string | null
  userId: string | null
}

type Released = Pick<Stage10Memory, 'project' | 'workspaceId' | 'deployments'>

const KEPT_MS = 3_600_000
const KEPT_LONG_MS = 24 * 3_600_000
/** A timer for the hour itself would stand still while the computer sleeps. */
const LOOK_MS = 30_000
/** After a host or a proxy that didn't answer. */
const AGAIN_MS = 300_000

const file = () => join(shell().app.path('userData'), 'stage10', 'stops.json')

function read(): ContainerStop[] {
  try {
    const all = parseJson(readFileSync(file(), 'utf8'))
    return Array.isArray(all) ? all : []
  } catch {
    return []
  }
}

function change(work: (stops: ContainerStop[]) => ContainerStop[]): void {
  const before = read()
  const after = work(before)
  if (!before.length && !after.length) return
  try {
    mkdirSync(dirname(file()), { recursive: true })
    replaceFile(file(), JSON.stringify(after, null, 2), 0o600)
  } catch (error) {
    console.error('[plovin] The stop of an earlier release can’t be noted down:', error)
  }
}

const isFor = (projectId: string, container: string) => (stop: ContainerStop) =>
  stop.projectId === projectId && stop.container === container

/** `keepLong`: for a day, and not for an hour. */
export function scheduleStop(r: Released, container: string, keepLong: boolean): void {
  const { project, workspaceId, deployments } = r
  const isSame = isFor(project.id, container)
  const stop: ContainerStop = {
    ...{ projectId: project.id, container, deploymentId: deployments[0]?.id ?? null },
    at: new Date(Date.now() + (keepLong ? KEPT_LONG_MS : KEPT_MS)).toISOString(),
    ...{ workspaceId, userId: activeUser() },
  }
  change(stops => [...stops.filter(each => !isSame(each)), stop])
  watch()
}

/** For one that serves again. */
export function unscheduleStop({ project }: Pick<Released, 'project'>, container: string): void {
  const isSame = isFor(project.id, container)
  change(stops => stops.filter(stop => !isSame(stop)))
}

/** Once, at start-up. */
export function lookAtStops(): void {
  if (read().length) watch()
}

let timer: NodeJS.Timeout | null = null

function watch(): void {
  timer ??= setInterval(() => void runStops(), LOOK_MS).unref()
}

let isRunning = false

/** Those that are due and belong to who is signed in. */
export async function runStops(now = Date.now()): Promise<void> {
  if (isRunning) return
  isRunning = true
  try {
    for (const stop of read()) {
      if (Date.parse(stop.at) > now || stop.userId !== activeUser()) continue
      const done = await inWorkspace(stop.workspaceId, () => retire(stop, now)).catch(() => 'later')
      if (done === 'stopped') void inWorkspace(stop.workspaceId, () => tell(stop))
      const isSame = isFor(stop.projectId, stop.container)
      const later = { ...stop, at: new Date(now + AGAIN_MS).toISOString() }
      // Another release may have given it more time meanwhile.
      const replaced = (each: ContainerStop) => (isSame(each) && each.at === stop.at ? null : each)
      change(stops => stops.flatMap(each => replaced(each) ?? (done === 'later' ? [later] : [])))
    }
  } finally {
    isRunning = false
  }
  if (!read().length && timer) {
    clearInterval(timer)
    timer = null
  }
}

/** Whoever looks for the container later finds out where it went. */
const tell = ({ projectId, container, deploymentId }: ContainerStop): Promise<unknown> =>
  store.use(projectId, r => {
    const released = r.deployments.find(({ id }) => id === deploymentId)
    const id = released?.runIds.at(-1)
    if (released && id)
      store.log(r, { id } as Run, [
        eventChunk({ type: 'stopped-previous', deploymentId: released.id, container }),
      ])
    return ok(null)
  })
