// What every project that comes from the service goes through before anybody sees it: its stages get the modes that an
// older service doesn't send, and those who keep something for an iteration learn that it is over.

import { traitsOf } from '../../../common/stage-kinds'
import { modeOf } from '../../../common/stage-modes'
import { ok, type Result } from '../../core/result'
import { listeners } from '../listeners'
import type { PipelineTemplate, Project, Stage } from '../records'
import { call, path } from './client'
import { tell } from './observations'

/** How long a template counts as read. */
const TEMPLATE_MS = 60_000

const templates = new Map<string, { at: number; template: Promise<PipelineTemplate | null> }>()
const iterations = new Map<string, number>()
const newIterations = listeners<[projectId: string, iteration: number]>('New iteration')

/** Hears of projects whose iteration has gone up since they were last read. */
export const onIterationChange = newIterations.add

export async function projectResult(pending: Promise<Result<Project>>): Promise<Result<Project>> {
  const result = await pending
  if (!result.ok || !result.data) return result
  const project = await withStageModes(result.data)
  noteIteration(project)
  tell({ kind: 'project', project })
  return ok(project)
}

export const withModes = (template: PipelineTemplate): PipelineTemplate => ({
  ...template,
  stages: (template.stages ?? []).map(stage => ({ ...stage, mode: modeOf(stage) })),
})

export function rememberTemplate(template: PipelineTemplate): void {
  templates.set(template.id, { at: Date.now(), template: Promise.resolve(withModes(template)) })
}

/** The n-th stage of a kind works like the n-th of that kind in the template. */
async function withStageModes(project: Project): Promise<Project> {
  if (!project.templateId || !Array.isArray(project.stages) || project.stages.every(isSettled)) return project
  const template = await templateOf(project.templateId)
  const met = new Map<string, number>()
  const stages = project.stages.map(stage => {
    const nth = met.get(stage.kind) ?? 0
    met.set(stage.kind, nth + 1)
    if (stage.mode !== undefined) return stage
    const model = template?.stages.filter(other => other.kind === stage.kind)[nth]
    return { ...stage, mode: model?.mode ?? null }
  })
  return { ...project, stages }
}

const isSettled = (stage: Stage) =>
  stage.mode !== undefined || !stage.kind || !traitsOf(stage.kind)?.modes.length

/** Those who ask at the same time share one read. A template that can't be read counts as none for as long. */
function templateOf(id: string): Promise<PipelineTemplate | null> {
  const known = templates.get(id)
  if (known && Date.now() - known.at <= TEMPLATE_MS) return known.template
  const template = call<PipelineTemplate>('GET', path`/templates/${id}`).then(read =>
    read.ok ? withModes(read.data) : null,
  )
  templates.set(id, { at: Date.now(), template })
  return template
}

function noteIteration(project: Project): void {
  const { id } = project
  const iteration = project.iteration ?? 1
  const before = iterations.get(id)
  iterations.set(id, iteration)
  if (before !== undefined && iteration > before) newIterations.tell(id, iteration)
}
