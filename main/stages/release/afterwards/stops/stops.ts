// Stops the version that a release has replaced. It runs on for a while first, for visitors who still use it and for a quick rollback. The
// stop survives a restart of the application. A version that was left in a rollback is stopped at once: whatever is wrong with it, its
// background jobs would go on changing production's data.

import { ok } from '../../../../core/result'
import { settingsFile } from '../../../../core/settings-file'
import { activeUser, inWorkspace } from '../../../../session'
import type { Run } from '../../../../session/records'
import type { Stage10Memory } from '../../memory'
import { eventChunk } from '../../record/log'
import { store } from '../../store'
import { watcher } from '../../watch'
import type { ContainerStop } from './retire'
import { retireContainer } from './retire'

type ReleaseRecord = Pick<Stage10Memory, 'project' | 'workspaceId' | 'deployments'>

/** How long a replaced version runs on. */
const KEEP_MS = { hour: 3_600_000, day: 24 * 3_600_000, none: 0 }
/** When a host or a proxy didn't answer, until the next attempt. */
const RETRY_MS = 300_000

const file = settingsFile<{ stops: ContainerStop[] }>('stage10/stops.json')

function readStops(): ContainerStop[] {
  const { stops } = file.read()
  return Array.isArray(stops) ? stops : []
}

function changeStops(work: (stops: ContainerStop[]) => ContainerStop[]): void {
  const earlierStops = readStops()
  const stops = work(earlierStops)
  if (!earlierStops.length && !stops.length) return
  try {
    file.write({ stops })
  } catch (error) {
    console.error('[plovin] The stop of an earlier release can’t be noted down:', error)
  }
}

const isFor = (projectId: string, container: string) => (stop: ContainerStop) =>
  stop.projectId === projectId && stop.container === container

/** `keepFor`: how long it goes on. */
export function scheduleStop(record: ReleaseRecord, container: string, keepFor: keyof typeof KEEP_MS): void {
  const { project, workspaceId, deployments } = record
  const isSame = isFor(project.id, container)
  const stop: ContainerStop = {
    projectId: project.id,
    container,
    deploymentId: deployments[0]?.id ?? null,
    at: new Date(Date.now() + KEEP_MS[keepFor]).toISOString(),
    workspaceId,
    userId: activeUser(),
  }
  changeStops(stops => [...stops.filter(each => !isSame(each)), stop])
  watch()
}

/** Keeps a container from being stopped, since a release uses it again. */
export function unscheduleStop({ project }: Pick<ReleaseRecord, 'project'>, container: string): void {
  const isSame = isFor(project.id, container)
  changeStops(stops => stops.filter(stop => !isSame(stop)))
}

/** Called once, at start-up: stops may be left from the last time. */
export function watchStops(): void {
  if (readStops().length) watch()
}

/** Makes the stops that are due and belong to whoever is signed in. */
const { watch, lookNow } = watcher('The stop of an earlier release', async nowMs => {
  for (const stop of readStops()) {
    if (Date.parse(stop.at) > nowMs || stop.userId !== activeUser()) continue
    const outcome = await inWorkspace(stop.workspaceId, () => retireContainer(stop, nowMs)).catch(
      () => 'later',
    )
    if (outcome === 'stopped') void inWorkspace(stop.workspaceId, () => logStop(stop))

    const isSame = isFor(stop.projectId, stop.container)
    const later = { ...stop, at: new Date(nowMs + RETRY_MS).toISOString() }
    changeStops(stops =>
      stops.flatMap(each => {
        // If the time differs, another release has planned the stop anew meanwhile.
        const isThisStop = isSame(each) && each.at === stop.at
        if (!isThisStop) return [each]
        return outcome === 'later' ? [later] : []
      }),
    )
  }

  // While there are stops, the watcher goes on looking.
  return readStops().length > 0
})

/** Makes the stops that are due at once, without waiting for the next look at the clock. */
export const runStops = lookNow

/** Writes the stop into the release's log: people who look for the container later find it there. */
const logStop = ({ projectId, container, deploymentId }: ContainerStop): Promise<unknown> =>
  store.use(projectId, record => {
    const release = record.deployments.find(({ id }) => id === deploymentId)
    const id = release?.runIds.at(-1)
    if (release && id) {
      store.log(record, { id } as Run, [
        eventChunk({ type: 'stopped-previous', deploymentId: release.id, container }),
      ])
    }
    return ok(null)
  })
