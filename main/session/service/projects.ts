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
  ProjectCard,
  Stage,
  TemplatePlan,
} from '../records'
import { call, callOnce, path } from './client'
import { withObservation } from './observations'
import { isMissingRoute, orGone, orNoTemplateSwitch, orNoVersions } from './older-service'
import { projectResult } from './project-results'

// ── Projects ─────────────────────────────────────────────────────────────────────────────────────────────────────

export const listProjects = () =>
  withObservation(call<ProjectCard[]>('GET', '/projects'), cards => ({ kind: 'cards', cards }))

/** Others clone by the repository's name and address, so these arrive as they are, but for a password. */
export function createProject({ source, pipelineFile, ...input }: NewProjectInput) {
  const body = {
    ...input,
    ...(pipelineFile && { pipelineFile: { content: exact(pipelineFile.content) } }),
    source: { ...source, ...exactly(source) },
  }
  return projectResult(callOnce('POST', '/projects', body))
}

const exactly = ({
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
    /** What the stages' work is merged into. */
    branch?: string
    repository?: Pick<NewProjectInput['source'], 'repositoryName' | 'repositoryUrl'>
  },
) =>
  projectResult(
    call('PATCH', path`/projects/${id}`, {
      ...change,
      ...(change.branch && { branch: exact(change.branch) }),
      ...(change.repository && { repository: exactly(change.repository) }),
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
  withObservation(call<Stage[]>('GET', path`/projects/${projectId}/stages`), stages => ({
    kind: 'stages',
    projectId,
    stages,
  }))

export const approveStage = (projectId: string, stage: number, approval: Approval) =>
  withObservation(
    call<Stage>('POST', path`/projects/${projectId}/stages/${stage}/approve`, approval),
    approved => ({
      kind: 'approved',
      projectId,
      stage: approved,
    }),
  )

// ── Template and pipeline file ───────────────────────────────────────────────────────────────────────────────────

/** What the template's newest version would change. Null: nothing to keep step with. */
export async function getTemplateSync(projectId: string): Promise<Result<TemplatePlan | null>> {
  const plan = await call<TemplatePlan | null>('GET', path`/projects/${projectId}/template-sync`)
  return isMissingRoute(plan) ? ok(null) : plan
}

export const applyTemplateSync = (projectId: string, templateVersion: number) =>
  projectResult(
    call('POST', path`/projects/${projectId}/template-sync`, {
      templateVersion: Math.round(templateVersion),
    }),
  )

export const getTemplateSwitch = (projectId: string, templateId: string | null) =>
  orNoTemplateSwitch(
    call<TemplatePlan>(
      'GET',
      `${path`/projects/${projectId}/template-switch`}?${new URLSearchParams({ templateId: templateId ?? '' })}`,
    ),
  )

export const applyTemplateSwitch = (projectId: string, templateId: string | null, templateVersion: number) =>
  projectResult(
    orNoTemplateSwitch(
      call('POST', path`/projects/${projectId}/template-switch`, {
        templateId: templateId ?? '',
        templateVersion: Math.round(templateVersion),
      }),
    ),
  )

/** `content` is compared with the file in the repository, so it arrives as it is there; null: there is no such file. */
export const checkPipelineFile = (projectId: string, content: string | null, commit: string | null) =>
  orNoVersions(
    call<FileCheck>('POST', path`/projects/${projectId}/pipeline-file/check`, {
      content: content && exact(content),
      commit,
    }),
  )

export const applyPipelineFile = (
  projectId: string,
  file: { content: string; digest: string; commit: string | null },
) =>
  projectResult(
    orNoVersions(
      call('POST', path`/projects/${projectId}/pipeline-file`, { ...file, content: exact(file.content) }),
    ),
  )

export const pipelineFileWritten = (projectId: string, digest: string, commit: string | null) =>
  orNoVersions(
    call<{ pipelineFile: PipelineFileSync }>('POST', path`/projects/${projectId}/pipeline-file/written`, {
      digest,
      commit,
    }),
  )
