// The version before a release runs on for a while, for whoever is still on it and for a quick way back. Then it is stopped,
// even if the application was started anew meanwhile, unless somebody has gone back to it. One that was left for an earlier version is
// stopped at once: whatever is wrong with it, its jobs would go on with that in production's data.

import { ok } from '../../../../core/result'
import { settingsFile } from '../../../../core/settings-file'
import { activeUser, inWorkspace } from '../../../../session'
import type { Run } from '../../../../session/records'
import type { Stage10Memory } from '../../memory'
import { eventChunk } from '../../record/log'
import { store } from '../../store'
import { watcher } from '../../watch'
import type { ContainerStop } from './retire'
import { retire } from './retire'

type Released = Pick<Stage10Memory, 'project' | 'workspaceId' | 'deployments'>

const KEPT_MS = { hour: 3_600_000, day: 24 * 3_600_000, none: 0 }
/** After a host or a proxy that didn't answer. */
const AGAIN_MS = 300_000

const file = settingsFile<{ stops: ContainerStop[] }>('stage10/stops.json')

function read(): ContainerStop[] {
  const { stops } = file.read()
  return Array.isArray(stops) ? stops : []
}

function change(work: (stops: ContainerStop[]) => ContainerStop[]): void {
  const before = read()
  const stops = work(before)
  if (!before.length && !stops.length) return
  try {
    file.write({ stops })
  } catch (error) {
    console.error('[plovin] The stop of an earlier release can’t be noted down:', error)
  }
}

const isFor = (projectId: string, container: string) => (stop: ContainerStop) =>
  stop.projectId === projectId && stop.container === container

/** `kept`: how long it goes on. */
export function scheduleStop(record: Released, container: string, kept: keyof typeof KEPT_MS): void {
  const { project, workspaceId, deployments } = record
  const isSame = isFor(project.id, container)
  const stop: ContainerStop = {
    projectId: project.id,
    container,
    deploymentId: deployments[0]?.id ?? null,
    at: new Date(Date.now() + KEPT_MS[kept]).toISOString(),
    workspaceId,
    userId: activeUser(),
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

/** Those that are due and belong to who is signed in. */
const { watch, lookNow } = watcher('The stop of an earlier release', async now => {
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
  return read().length > 0
})

export const runStops = lookNow

/** Whoever looks for the container later finds out where it went. */
const tell = ({ projectId, container, deploymentId }: ContainerStop): Promise<unknown> =>
  store.use(projectId, record => {
    const released = record.deployments.find(({ id }) => id === deploymentId)
    const id = released?.runIds.at(-1)
    if (released && id) {
      store.log(record, { id } as Run, [
        eventChunk({ type: 'stopped-previous', deploymentId: released.id, container }),
      ])
    }
    return ok(null)
  })
