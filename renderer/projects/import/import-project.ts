/** Makes the project, and sets its branch where the service takes it for another. */
import type { Result } from '../../../main/core/result'
import type { GitHubRepository } from '../../../main/git/github/repositories'
import type { NewProjectInput, PipelineTemplate, Project } from '../../../main/session/records'
import { ask } from '../../ui/data'

export type StartFrom = 'analyze' | 'stage01'

interface ImportChoices {
  name: string
  /** As a provider lists it; by its address alone it has neither an id nor a description. */
  repository: Pick<GitHubRepository, 'name' | 'url'> & Partial<Pick<GitHubRepository, 'id' | 'description'>>
  branch: string
  startFrom: StartFrom
  template: PipelineTemplate | null
  /** The repository's own pipeline, when the project takes it over. */
  pipelineFile: string | null
}

/** The project may be there although something went wrong. */
interface ImportOutcome {
  project: Project | null
  error: string | null
}

export async function importProject(choices: ImportChoices): Promise<ImportOutcome> {
  const created = await createImported(choices)
  return created.ok
    ? takeToBranch(created.data, choices.branch)
    : { project: null, error: created.error.message }
}

/** The first half of an import. */
export const createImported = (choices: ImportChoices) =>
  ask(() => window.plovin!.pipeline.createProject(inputOf(choices)), 'Couldn’t import the repository.')

/** The second half, which can be tried again by itself. */
export async function takeToBranch(project: Project, branch: string): Promise<ImportOutcome> {
  const updated = await putOnBranch(project, branch)
  return updated.ok
    ? { project: updated.data, error: null }
    : {
        project,
        error: `${project.name} was imported, but its branch couldn’t be set to ${branch}: ${updated.error.message}`,
      }
}

/** The service takes every new project for one on "main". */
export const putOnBranch = async (project: Project, branch: string): Promise<Result<Project>> =>
  !branch || branch === project.facts.branch
    ? { ok: true, data: project }
    : ask(() => window.plovin!.pipeline.updateProject(project.id, { branch }), 'Plovin got no answer.')

function inputOf({ name, repository, startFrom, template, pipelineFile }: ImportChoices): NewProjectInput {
  const description = repository.description?.trim()
  return {
    name,
    premise: description || name,
    ...(description && { description }),
    ...(template ? { templateId: template.id } : { template: 'standard' }),
    ...(pipelineFile !== null && { pipelineFile: { content: pipelineFile } }),
    source: {
      mode: startFrom === 'analyze' ? 'import' : 'existing',
      ...(repository.id && { repositoryId: repository.id }),
      repositoryName: repository.name,
      repositoryUrl: repository.url,
    },
  }
}
