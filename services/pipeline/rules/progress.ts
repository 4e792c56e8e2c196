// How far a project has come, in the words of the project list and the project's own page.

import { pad2 } from '../../../common/texts'
import { askedAt, shownStatus } from '../../../common/whose-turn'
import type {
  Project,
  ProjectActivity,
  ProjectCard,
  ProjectState as ProjectWord,
} from '../../../main/session/records'
import type { ProjectSeen, ProjectState, RunState, StageSeen } from './project-state'

export const currentStage = (project: ProjectSeen): StageSeen => {
  const stage = project.stages.find(({ status }) => status !== 'done') ?? project.stages.at(-1)
  if (!stage) throw new Error(`Project ${project.id} has no stages.`)
  return stage
}

export const WAITING: RunState['status'][] = ['queued', 'running']

export function stateOf(project: ProjectSeen): ProjectWord {
  const shown = project.stages.map(shownStatus)
  if (shown.includes('failed')) return 'failed'
  if (shown.includes('needs_review')) return 'waiting_approval'
  return project.stages.at(-1)?.status === 'done' ? 'in_production' : 'running'
}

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

/** The stage that the project's line in the list tells about. */
export function stageInFocus(project: ProjectSeen): StageSeen {
  const state = stateOf(project)
  if (state === 'in_production') return project.stages.at(-1) ?? currentStage(project)
  const status = { failed: 'failed', waiting_approval: 'needs_review', running: null }[state]
  return project.stages.find(stage => shownStatus(stage) === status) ?? currentStage(project)
}

/** `run` is the newest one of the stage in focus. */
export function cardOf(project: ProjectSeen, run: RunState | null): ProjectCard {
  const current = currentStage(project)
  const focus = stageInFocus(project)
  const waits = askedAt(focus)
  const state = stateOf(project)
  const ended = run?.status === 'failed' || run?.status === 'canceled'
  const activity: ProjectActivity = {
    stageNumber: focus.number,
    stageName: focus.name,
    stageKind: focus.kind,
    artifactName: focus.artifact_name || null,
    at: run ? (run.finished_at ?? run.started_at ?? run.created_at) : null,
    runNumber: run?.number ?? null,
    runStatus: run?.status ?? null,
    reason: ended ? (run.error?.message ?? null) : null,
    openComments: null,
    version: null,
    url: null,
    ...(waits && { waitsFor: waits }),
    ...(run?.drive_device && { device: run.drive_device }),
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
