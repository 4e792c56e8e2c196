// What every project that comes from the service goes through before anybody sees it: its stages get the modes that an
// older service doesn't send, and those who keep something for an iteration learn that it is over.

import { traitsOf } from '../../../common/stage-kinds'
import { modeOf } from '../../../common/stage-modes'
import { ok, type Result } from '../../core/result'
import { listeners } from '../listeners'
import type { PipelineTemplate, Project, Stage } from '../records'
import { call, path } from './client'
import { tellObserver } from './observations'

/** For so long a template isn't read again. */
const TEMPLATE_MS = 60_000

/** Templates by their ids, and when each was read. */
const templates = new Map<string, { at: number; template: Promise<PipelineTemplate | null> }>()
const iterationsByProject = new Map<string, number>()
const newIterations = listeners<[projectId: string, iteration: number]>('New iteration')

/** Hears of projects whose iteration has gone up since they were last read. */
export const onIterationChange = newIterations.add

/** For every answer with a project: completes the stages' modes, and tells all who want to know of it. */
export async function projectResult(pending: Promise<Result<Project>>): Promise<Result<Project>> {
  const result = await pending
  if (!result.ok || !result.data) return result
  const project = await withStageModes(result.data)
  noteIteration(project)
  tellObserver({ kind: 'project', project })
  return ok(project)
}

/** Gives the stages of a template the modes that an older service doesn't send. */
export const withModes = (template: PipelineTemplate): PipelineTemplate => ({
  ...template,
  stages: (template.stages ?? []).map(stage => ({ ...stage, mode: modeOf(stage) })),
})

export function rememberTemplate(template: PipelineTemplate): void {
  templates.set(template.id, { at: Date.now(), template: Promise.resolve(withModes(template)) })
}

/**
 * Modes that an older service doesn't send come from the template: the second stage of a kind has that of the second one
 * there.
 */
async function withStageModes(project: Project): Promise<Project> {
  if (!project.templateId || !Array.isArray(project.stages) || project.stages.every(needsNoMode)) {
    return project
  }
  const template = await templateOf(project.templateId)
  const countByKind = new Map<string, number>()
  const stages = project.stages.map(stage => {
    const index = countByKind.get(stage.kind) ?? 0
    countByKind.set(stage.kind, index + 1)
    if (stage.mode !== undefined) return stage
    const templateStage = template?.stages.filter(other => other.kind === stage.kind)[index]
    return { ...stage, mode: templateStage?.mode ?? null }
  })
  return { ...project, stages }
}

/** The stage has its mode, or is of a kind without modes. */
const needsNoMode = (stage: Stage) =>
  stage.mode !== undefined || !stage.kind || !traitsOf(stage.kind)?.modes.length

/** Null: the template can't be read. That isn't tried again at once, either. All who ask at the same time share one request. */
function templateOf(id: string): Promise<PipelineTemplate | null> {
  const cached = templates.get(id)
  if (cached && Date.now() - cached.at <= TEMPLATE_MS) return cached.template
  const template = call<PipelineTemplate>('GET', path`/templates/${id}`).then(answer =>
    answer.ok ? withModes(answer.data) : null,
  )
  templates.set(id, { at: Date.now(), template })
  return template
}

function noteIteration(project: Project): void {
  const { id } = project
  const iteration = project.iteration ?? 1
  const lastIteration = iterationsByProject.get(id)
  iterationsByProject.set(id, iteration)
  if (lastIteration !== undefined && iteration > lastIteration) newIterations.tell(id, iteration)
}
