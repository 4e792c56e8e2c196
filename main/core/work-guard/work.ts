import { pad2 } from '../../../common/texts'
// What the pipeline is working on right now. Each stage driver says so itself; this file knows no stages.

export interface WorkItem {
  projectId: string
  project: string | null
  stage: number
  /** What the work is doing, in words for the user. */
  activity?: string
  /** Null: the work is about to begin one. Undefined: it needs none. */
  runId?: string | null
  workspaceId?: string
  /** How long its stop may take, for work that has something to put in order first. */
  windDownMs?: number
}

const probes: (() => WorkItem[])[] = []
const stops: (() => void)[] = []

/** `stop` aborts all work of the driver; it need not wait for its end. */
export function guardWork(probe: () => WorkItem[], stop?: () => void): void {
  probes.push(probe)
  if (stop) stops.push(stop)
}

/** One item for each stage of a project: several reports of the same stage complete each other. */
export function workInFlight(): WorkItem[] {
  const reported = probes.flatMap(probe => probe())
  const names = new Map(
    reported.map(item => [item.projectId, item.project] as const).filter(([, name]) => name),
  )
  const work = new Map<string, WorkItem>()
  for (const item of reported) {
    const key = `${item.stage} ${item.projectId}`
    const first = work.get(key) ?? item
    work.set(key, {
      ...first,
      project: first.project ?? names.get(item.projectId) ?? null,
      runId: first.runId || item.runId === undefined ? first.runId : item.runId,
      workspaceId: first.workspaceId ?? item.workspaceId,
      windDownMs: Math.max(first.windDownMs ?? 0, item.windDownMs ?? 0),
    })
  }
  return [...work.values()]
}

export function stopWork(): void {
  for (const stop of stops) {
    try {
      stop()
    } catch (error) {
      console.error('[plovin] A stage could not be stopped:', error)
    }
  }
}

/** "Stage 07 · Shop — Running the unit tests" */
export function describeWork({ stage, project, activity }: WorkItem): string {
  const title = `Stage ${pad2(stage)}`
  return title + (project ? ` · ${project}` : '') + (activity ? ` — ${activity}` : '')
}
