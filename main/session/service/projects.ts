// Projects with their stages, and how they keep step with a template or with the pipeline file of their repository.

import { splitLogin } from '../../core/address-login'
import { exact } from '../../core/process'
import { ok, type Result } from '../../core/result'
import type {
  Approval,
  FileCheck,
  IntegrationsSummary,
  NewProjectInput,
  PipelineFileSync,
  Project,
  ProjectCard,
  Stage,
  TemplatePlan,
} from '../records'
import { call, callOnce, path } from './client'
import { showObserver } from './observations'
import { isMissingRoute, orGone, orNoTemplateSwitch, orNoVersions } from './older-service'
import { projectResult } from './project-results'

// ── Projects ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** `showObserver` shows the answer to whoever watches the stages, so that notices need few requests of their own. */
export const listProjects = () =>
  showObserver(call<ProjectCard[]>('GET', '/projects'), cards => ({ kind: 'cards', cards }))

/**
 * Whatever equals a secret is replaced in requests, unless it is marked as `exact`. That would break the repository's name and
 * address, by which colleagues clone, and the pipeline file, which is compared. A password in the address is taken out before.
 */
export function createProject({ source, pipelineFile, ...input }: NewProjectInput) {
  const body = {
    ...input,
    ...(pipelineFile && { pipelineFile: { content: exact(pipelineFile.content) } }),
    source: { ...source, ...exactRepository(source) },
  }
  return projectResult(callOnce('POST', '/projects', body))
}

const exactRepository = ({
  repositoryName,
  repositoryUrl,
}: Pick<NewProjectInput['source'], 'repositoryName' | 'repositoryUrl'>) => ({
  repositoryName: exact(repositoryName),
  repositoryUrl: exact(splitLogin(repositoryUrl).address),
})

export const getProject = (id: string) => projectResult(call('GET', path`/projects/${id}`))

export const updateProject = (
  id: string,
  change: {
    name?: string
    description?: string | null
    /** The branch that the stages' work is merged into. */
    branch?: string
    repository?: Pick<NewProjectInput['source'], 'repositoryName' | 'repositoryUrl'>
  },
) =>
  projectResult(
    call('PATCH', path`/projects/${id}`, {
      ...change,
      ...(change.branch && { branch: exact(change.branch) }),
      ...(change.repository && { repository: exactRepository(change.repository) }),
    }),
  )

export const deleteProject = (id: string) => orGone(call<null>('DELETE', path`/projects/${id}`))

export const pauseProject = (id: string) => projectResult(call('POST', path`/projects/${id}/pause`))

export const resumeProject = (id: string) => projectResult(call('POST', path`/projects/${id}/resume`))

export const listRepositories = (query?: string) =>
  call<{ id: string; name: string; url: string }[]>(
    'GET',
    query ? `/repositories?${new URLSearchParams({ q: query })}` : '/repositories',
  )

export const integrationsSummary = () => call<IntegrationsSummary>('GET', '/integrations/summary')

// ── Stages ───────────────────────────────────────────────────────────────────────────────────────────────────────

export const getStages = (projectId: string) =>
  showObserver(call<Stage[]>('GET', path`/projects/${projectId}/stages`), stages => ({
    kind: 'stages',
    projectId,
    stages,
  }))

export function approveStage(projectId: string, stageNumber: number, approval: Approval) {
  const answer = call<Stage>('POST', path`/projects/${projectId}/stages/${stageNumber}/approve`, approval)
  return showObserver(answer, stage => ({ kind: 'approved', projectId, stage }))
}

// ── Template and pipeline file ───────────────────────────────────────────────────────────────────────────────────

/**
 * What the template's newest version would change in the project. Null: the project follows no template, or the service is too old to
 * compare them.
 */
export async function getTemplateSync(projectId: string): Promise<Result<TemplatePlan | null>> {
  const plan = await call<TemplatePlan | null>('GET', path`/projects/${projectId}/template-sync`)
  return isMissingRoute(plan) ? ok(null) : plan
}

export function applyTemplateSync(projectId: string, templateVersion: number) {
  const body = { templateVersion: Math.round(templateVersion) }
  return projectResult(call('POST', path`/projects/${projectId}/template-sync`, body))
}

/** What would change in the project if it followed another template. */
export function getTemplateSwitch(projectId: string, templateId: string | null) {
  const query = new URLSearchParams({ templateId: templateId ?? '' })
  const route = path`/projects/${projectId}/template-switch`
  return orNoTemplateSwitch(call<TemplatePlan>('GET', `${route}?${query}`))
}

export function applyTemplateSwitch(projectId: string, templateId: string | null, templateVersion: number) {
  const body = { templateId: templateId ?? '', templateVersion: Math.round(templateVersion) }
  const answer = call<Project>('POST', path`/projects/${projectId}/template-switch`, body)
  return projectResult(orNoTemplateSwitch(answer))
}

/**
 * `content`: the file as it is in the repository. It is compared, and so sent exactly as it is. Null: there is no such file.
 */
export const checkPipelineFile = (projectId: string, content: string | null, commit: string | null) =>
  orNoVersions(
    call<FileCheck>('POST', path`/projects/${projectId}/pipeline-file/check`, {
      content: content && exact(content),
      commit,
    }),
  )

export function applyPipelineFile(
  projectId: string,
  file: { content: string; digest: string; commit: string | null },
) {
  const body = { ...file, content: exact(file.content) }
  const answer = call<Project>('POST', path`/projects/${projectId}/pipeline-file`, body)
  return projectResult(orNoVersions(answer))
}

/** Tells the service that the project's pipeline was written to the repository. */
export const pipelineFileWritten = (projectId: string, digest: string, commit: string | null) =>
  orNoVersions(
    call<{ pipelineFile: PipelineFileSync }>('POST', path`/projects/${projectId}/pipeline-file/written`, {
      digest,
      commit,
    }),
  )
