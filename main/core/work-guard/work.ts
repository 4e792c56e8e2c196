// What the pipeline is working on right now. Each stage driver says so itself; this file knows no stages.

import { pad2 } from '../../../common/texts'

export interface WorkItem {
  projectId: string
  project: string | null
  stage: number
  /** What the work is doing, in words for the user. */
  activity?: string
  /** Null: the work is about to begin a run. Undefined: it needs none. */
  runId?: string | null
  workspaceId?: string
  /** How long its stop may take, for work that has something to put in order first. */
  windDownMs?: number
}

const probes: (() => WorkItem[])[] = []
const stops: (() => void)[] = []

/** `probe` tells what a driver works on, and `stop` aborts all of that. It need not wait until the work has ended. */
export function guardWork(probe: () => WorkItem[], stop?: () => void): void {
  probes.push(probe)
  if (stop) stops.push(stop)
}

/** One item for each stage of a project: several reports of the same stage complete each other. */
export function workInFlight(): WorkItem[] {
  const reported = probes.flatMap(probe => probe())
  const projectNames = new Map<string, string>()
  for (const { projectId, project } of reported) {
    if (project) projectNames.set(projectId, project)
  }

  const workByStage = new Map<string, WorkItem>()
  for (const item of reported) {
    const key = `${item.stage} ${item.projectId}`
    const first = workByStage.get(key) ?? item
    const isRunKnown = Boolean(first.runId) || item.runId === undefined
    workByStage.set(key, {
      ...first,
      project: first.project ?? projectNames.get(item.projectId) ?? null,
      runId: isRunKnown ? first.runId : item.runId,
      workspaceId: first.workspaceId ?? item.workspaceId,
      windDownMs: Math.max(first.windDownMs ?? 0, item.windDownMs ?? 0),
    })
  }
  return [...workByStage.values()]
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
  const ofProject = project ? ` · ${project}` : ''
  const doing = activity ? ` — ${activity}` : ''
  return `Stage ${pad2(stage)}${ofProject}${doing}`
}
