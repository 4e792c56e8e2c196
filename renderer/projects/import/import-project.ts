/** The steps of an import: making the project, and then setting its branch, since the service assumes "main". */
import type { Result } from '../../../main/core/result'
import type { GitHubRepository } from '../../../main/git/github/repositories'
import type { NewProjectInput, PipelineTemplate, Project } from '../../../main/session/records'
import { ask } from '../../ui/data'

export type StartFrom = 'analyze' | 'stage01'

interface ImportChoices {
  name: string
  /** A repository that is given by its address has neither an id nor a description. */
  repository: Pick<GitHubRepository, 'name' | 'url'> & Partial<Pick<GitHubRepository, 'id' | 'description'>>
  branch: string
  startFrom: StartFrom
  template: PipelineTemplate | null
  /** The content of the repository's own pipeline file. Null when the project gets the template's pipeline. */
  pipelineFile: string | null
}

/** With both, the project was made, but its branch couldn't be set. */
interface ImportOutcome {
  project: Project | null
  error: string | null
}

export async function importProject(choices: ImportChoices): Promise<ImportOutcome> {
  const created = await createImported(choices)
  if (!created.ok) return { project: null, error: created.error.message }
  return takeToBranch(created.data, choices.branch)
}

/** The first step of an import: makes the project. */
export const createImported = (choices: ImportChoices) =>
  ask(() => window.plovin!.pipeline.createProject(inputOf(choices)), 'Couldn’t import the repository.')

/** The second step of an import: sets the project's branch. It can be tried again by itself. */
export async function takeToBranch(project: Project, branch: string): Promise<ImportOutcome> {
  const updated = await putOnBranch(project, branch)
  if (updated.ok) return { project: updated.data, error: null }
  return {
    project,
    error: `${project.name} was imported, but its branch couldn’t be set to ${branch}: ${updated.error.message}`,
  }
}

/** Every new project is on "main" for the service, so any other branch has to be set afterwards. */
export async function putOnBranch(project: Project, branch: string): Promise<Result<Project>> {
  if (!branch || branch === project.facts.branch) return { ok: true, data: project }
  return ask(() => window.plovin!.pipeline.updateProject(project.id, { branch }), 'Plovin got no answer.')
}

function inputOf({ name, repository, startFrom, template, pipelineFile }: ImportChoices): NewProjectInput {
  const description = repository.description?.trim()
  return {
    name,
    premise: description || name,
    ...(description && { description }),
    ...(template ? { templateId: template.id } : { template: 'standard' }),
    ...(pipelineFile !== null && { pipelineFile: { content: pipelineFile } }),
    source: {
      // With "import", the agent of the first stage reads the code before it asks anything.
      mode: startFrom === 'analyze' ? 'import' : 'existing',
      ...(repository.id && { repositoryId: repository.id }),
      repositoryName: repository.name,
      repositoryUrl: repository.url,
    },
  }
}
