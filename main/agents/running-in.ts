// What the stages are working on, for the question before the application quits.

import type { WorkItem } from '../core/work-guard'
import type { Project, Run, Stage } from '../session/records'

export interface WorkingRecord {
  project: Pick<Project, 'id' | 'name'>
  stage: Pick<Stage, 'number'>
  /**
   * Null means that nothing goes on in this stage, and its record then adds no item.
   */
  working: { activity: string } | null
  runs: readonly Pick<Run, 'id' | 'number' | 'status'>[]
  workspaceId?: string | null
}

export const runningIn = (records: Iterable<WorkingRecord>): WorkItem[] =>
  [...records].flatMap(({ project, stage, working, runs, workspaceId }) => {
    if (!working) return []
    // The filter makes a new array, so sorting leaves the record's own runs alone. The highest
    // number comes first: with run 3 running and run 5 queued, `runId` is that of run 5.
    const open = runs
      .filter(({ status }) => status === 'running' || status === 'queued')
      .sort((one, other) => other.number - one.number)
    return {
      projectId: project.id,
      project: project.name,
      stage: stage.number,
      activity: working.activity,
      runId: open[0]?.id ?? null,
      ...(workspaceId && { workspaceId }),
    }
  })
