// How far a project has come, in the words of the project list and the project's own page.

import { pad2 } from '../../../common/texts'
import { askedAt, haltOf, shownStatus } from '../../../common/whose-turn'
import type {
  Project,
  ProjectActivity,
  ProjectCard,
  ProjectState as ProjectWord,
} from '../../../main/session/records'
import type { ProjectState, ProjectWithRuns, RunState, StageWithRun } from './project-state'

/** The first stage that isn't done, or the last one when all are. */
export const currentStage = (project: ProjectWithRuns): StageWithRun => {
  const stage = project.stages.find(({ status }) => status !== 'done') ?? project.stages.at(-1)
  if (!stage) throw new Error(`Project ${project.id} has no stages.`)
  return stage
}

/** With these, a run hasn't ended yet: it waits for its computer or for a person, or is worked on. */
export const WAITING: RunState['status'][] = ['queued', 'running']

export function stateOf(project: ProjectWithRuns): ProjectWord {
  const statuses = project.stages.map(shownStatus)
  if (statuses.includes('failed')) return 'failed'
  if (statuses.includes('needs_review')) return 'waiting_approval'
  return project.stages.at(-1)?.status === 'done' ? 'in_production' : 'running'
}

/** The next stage to be started, and which others have to be done before. Null: all have been started. */
export function nextUp(project: ProjectState): Project['nextUp'] {
  const next = project.stages.find(({ status }) => status === 'not_started')
  if (!next) return null
  return {
    stageNumber: next.number,
    title: next.name,
    description: null,
    blockedBy: project.stages
      .filter(({ number, status }) => number < next.number && status !== 'done')
      .map(({ number, name }) => `${pad2(number)} · ${name}`),
  }
}

/** The stage that the project's entry in the list of projects tells about. */
export function stageInFocus(project: ProjectWithRuns): StageWithRun {
  const state = stateOf(project)
  const firstWith = (status: StageWithRun['status']) =>
    project.stages.find(stage => shownStatus(stage) === status) ?? currentStage(project)
  if (state === 'in_production') return project.stages.at(-1) ?? currentStage(project)
  if (state === 'failed') return firstWith('failed')
  if (state === 'waiting_approval') return firstWith('needs_review')
  return currentStage(project)
}

/** The project's entry in the list of projects. `run` is the newest run of the stage in focus. */
export function cardOf(project: ProjectWithRuns, run: RunState | null): ProjectCard {
  const current = currentStage(project)
  const focus = stageInFocus(project)
  const waitsFor = askedAt(focus)
  const state = stateOf(project)
  const isWithoutResult = run?.status === 'failed' || run?.status === 'canceled'
  const halt = haltOf(run)
  const activity: ProjectActivity = {
    stageNumber: focus.number,
    stageName: focus.name,
    stageKind: focus.kind,
    artifactName: focus.artifact_name || null,
    at: run ? (run.finished_at ?? run.started_at ?? run.created_at) : null,
    runNumber: run?.number ?? null,
    runStatus: run?.status ?? null,
    reason: isWithoutResult ? (run.error?.message ?? null) : null,
    // These three are filled in whenever the list is read: see project-answers.ts.
    openComments: null,
    version: null,
    url: null,
    ...(waitsFor && { waitsFor }),
    ...(run?.drive_device && { device: run.drive_device }),
    ...(halt && { halt }),
  }
  return {
    id: project.id,
    name: project.name,
    repository: project.repository ?? '',
    description: project.description,
    state,
    stageStatuses: project.stages.map(({ status }) => status),
    stageCount: project.stages.length,
    currentStage: current.number,
    currentStageName: current.name,
    iteration: project.iteration,
    pipelineKind: project.kind,
    lastActivity: project.last_activity,
    action: state === 'failed' || state === 'waiting_approval' ? { stageNumber: focus.number } : null,
    activity,
  }
}
