// Tools for listing projects, creating them and changing their settings.

import { z } from 'zod'
import { PROJECT_SOURCES } from '../../../common/projects'
import { parseGitUrl } from '../../../common/repositories'
import { programName } from '../../../common/texts'
import { ok, type Result } from '../../core/result'
import { makeRepositoryNamed, repoSlug } from '../../git'
import { createProject, deleteProject } from '../../pipeline'
import { getProject, listProjects, pauseProject, resumeProject, updateProject } from '../../session'
import type { NewProjectInput, Project } from '../../session/records'
import { clip } from '../../team'
import { confirmDestructive } from './confirm'
import { projectId, text } from './fields'
import { refuseReviewer } from './reviewers'
import { registerAll, tool } from './tool'

/**
 * Shared by the tools that need nothing but the project's id.
 */
const ofProject = z.object({ projectId })

/** Creates the repository first, and then the project that works on it, just as the application's own dialog does. */
async function createWithRepository(input: NewProjectInput): Promise<Result<Project>> {
  // This check has to come before the repository is made. Otherwise a reviewer could be refused
  // only at the project, with a new repository already there.
  const refused = await refuseReviewer()
  if (refused) return refused
  const { name, premise, source } = input
  // Only the first line of the premise describes the repository: “Track tools\nFor small teams”
  // gives “Track tools”.
  const [description = ''] = premise.split('\n')
  // The name is made from the project's name when none was given. The run function of
  // create_project turns a missing name into an empty string, which is why this tests with || and
  // not ??.
  const repository = await makeRepositoryNamed(source.repositoryName || repoSlug(name), description)
  if (!repository.ok) return repository
  const { fullName, htmlUrl, defaultBranch } = repository.data
  // The source is replaced by what the new repository reports, so the project gets its full name
  // and its address instead of what the caller typed.
  const project = await createProject({
    ...input,
    source: { mode: 'create', repositoryName: fullName, repositoryUrl: htmlUrl },
  })
  // A project that failed is returned as it is, and so is one whose branch is already right. If
  // the project says main and the repository's default is master, the branch is updated below.
  if (!project.ok || project.data.facts.branch === defaultBranch) return project
  // When this fails, only the screens have the wrong name. Git itself finds the right branch.
  const corrected = await updateProject(project.data.id, { branch: defaultBranch })
  // The project exists by now, so a failed correction still returns it as a success, with the
  // branch it was created with.
  return corrected.ok ? corrected : project
}

export const registerProjectTools = registerAll(
  tool({
    name: 'list_projects',
    title: 'List projects',
    description: 'Projects in the active workspace.',
    readOnly: true,
    run: () => listProjects(),
  }),
  tool({
    name: 'get_project',
    title: 'Get project',
    description: 'One project and the state of its stages.',
    input: ofProject,
    readOnly: true,
    run: ({ projectId }) => getProject(projectId),
  }),
  tool({
    name: 'create_project',
    title: 'Create project',
    description: 'Create a project from a name, a one-line premise and a git source.',
    input: z.object({
      name: text,
      premise: text,
      description: z.string().optional(),
      templateId: z.string().optional(),
      sourceMode: z
        .enum(PROJECT_SOURCES)
        .describe('create a new repo, pick an existing one, or import a URL'),
      repositoryName: z.string().optional(),
      repositoryId: z.string().optional(),
      repositoryUrl: z.string().optional().describe('https://host/owner/name or git@host:owner/name'),
    }),
    // Takes out the fields that describe the source, so that what remains in project can be passed
    // on as it is. Text fields default to an empty string, but repositoryId and description
    // default to null.
    run: ({
      sourceMode,
      repositoryUrl = '',
      repositoryName = '',
      repositoryId = null,
      description = null,
      ...project
    }) => {
      const input = { ...project, description }
      if (sourceMode === 'create') {
        // The repositoryId isn't passed on here, since the repository has yet to be made.
        return createWithRepository({ ...input, source: { mode: sourceMode, repositoryName, repositoryUrl } })
      }
      // An address that can't be parsed is sent as it is, because the services say what is wrong with it.
      const { name = repositoryName, url = repositoryUrl } = parseGitUrl(repositoryUrl) ?? {}
      // What was parsed from the address wins over the repositoryName argument. That argument is
      // used when parsing yields no name.
      return createProject({
        ...input,
        source: { mode: sourceMode, repositoryId, repositoryName: name, repositoryUrl: url },
      })
    },
  }),
  tool({
    name: 'update_project',
    title: 'Update project',
    description: 'Rename a project, change its description or the branch Plovin works on.',
    input: z.object({
      projectId,
      name: z.string().optional(),
      description: z.string().optional(),
      branch: z.string().optional(),
    }),
    // The id is split off so that it isn't sent as a change. Fields that the caller left out are
    // absent from change, not null.
    run: ({ projectId, ...change }) => updateProject(projectId, change),
  }),
  tool({
    name: 'pause_project',
    title: 'Pause project',
    description: 'Pause the pipeline of a project.',
    input: ofProject,
    run: ({ projectId }) => pauseProject(projectId),
  }),
  tool({
    name: 'resume_project',
    title: 'Resume project',
    description: 'Resume a paused pipeline.',
    input: ofProject,
    run: ({ projectId }) => resumeProject(projectId),
  }),
  tool({
    name: 'delete_project',
    title: 'Delete project',
    description: 'Archive a project. Asks the person in Plovin to confirm first.',
    input: ofProject,
    async run({ projectId }, call) {
      // The first function finds the name to ask about, the second words the question with it. A
      // failure of the first ends the call without deleting anything.
      const confirmed = await confirmDestructive(
        'delete_project',
        call,
        async () => {
          const project = await getProject(projectId)
          // Only with a wrong id there is nothing to ask. When the services don't answer, the question names the id.
          if (!project.ok && project.error.code === 'not_found') return project
          // A long name is clipped for the dialog. The detail text adds the id as well, which
          // tells apart two projects of the same name.
          return ok(project.ok ? clip(project.data.name, 80) : programName(projectId))
        },
        name => ({
          title: `Delete “${name}”?`,
          detail: `This archives the project and its pipeline. ${name} (${programName(projectId)}).`,
        }),
      )
      if (!confirmed.ok) return confirmed
      const deleted = await deleteProject(projectId)
      // The answer is built here and repeats the id, so the caller sees which project is gone. A
      // failure is passed on unchanged.
      return deleted.ok ? ok({ ok: true, projectId }) : deleted
    },
  }),
)
