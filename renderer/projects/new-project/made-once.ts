/**
 * Makes a project, and never a second one. The project can be there although its answer was lost, or although the
 * application ended before the answer came. So each attempt is noted, and after a failure and before the next attempt the
 * workspace's projects are searched: one that has got the same repository since the attempt began is the one it made.
 */

import type { Result } from '../../../main/core/result'
import type { CreatedRepository } from '../../../main/git/github/repositories'
import type { PipelineTemplate, Project } from '../../../main/session/records'
import { ask, useApi, useDraft } from '../../ui/data'
import { isSameRepository } from '../import/repository-names'

/** What is noted of an attempt until its project is there. It outlives the application. */
interface Attempt {
  /** "owner/name" */
  repository: string
  /** The repository, if it was created for the project. Since then, GitHub says that its name is taken. */
  home: CreatedRepository | null
  /** The project's name, premise and template, as JSON. With others it would be another project. */
  asked: string
  /** The ids of the projects that there were before. */
  before: readonly string[]
}

const listProjects = () => window.plovin!.pipeline.listProjects()

export function useMadeOnce({ name, premise, template }: Product) {
  const productKey = JSON.stringify([name, premise, template?.id])
  const projects = useApi('projects.list', listProjects)
  const [lastAttempt, setLastAttempt] = useDraft<Attempt | null>('new-project:begun', null)
  const attemptWith = (repository: string) =>
    lastAttempt && isSameRepository(lastAttempt.repository, repository) ? lastAttempt : null

  async function currentProjects(): Promise<Result<readonly { id: string }[]>> {
    if (projects.data) return { ok: true, data: projects.data }
    return ask(listProjects, 'Couldn’t load the projects.')
  }

  return {
    /** The repositories that the workspace's projects use. */
    repositories: (projects.data ?? []).flatMap(({ repository }) => repository ?? []),
    /**
     * For a repository that a project has already: whether that is another project than the one that the user is making. An earlier
     * attempt may have made the same one.
     */
    isTaken: (repository: string) => attemptWith(repository)?.asked !== productKey,
    /** The repository that an earlier attempt has created for the same project. */
    homeOf(repository: string): CreatedRepository | null {
      const attempt = attemptWith(repository)
      return attempt?.asked === productKey ? attempt.home : null
    },
    /** The project that an earlier attempt has made with this repository. Null when there is surely none. */
    async findProject(repository: string): Promise<Result<Project> | null> {
      const attempt = attemptWith(repository)
      if (!attempt) return null
      const project = await projectOf(attempt)
      return project?.ok && attempt.asked !== productKey ? ANOTHER : project
    },
    async create(
      repository: string,
      home: CreatedRepository | null,
      create: () => Promise<Result<Project>>,
    ): Promise<Result<Project>> {
      let before = attemptWith(repository)?.before
      if (!before) {
        const listed = await currentProjects()
        if (!listed.ok) return listed
        before = listed.data.map(({ id }) => id)
      }
      const attempt = { repository, home, asked: productKey, before }
      setLastAttempt(attempt)

      const created = await create()
      if (created.ok) return created
      const foundProject = await projectOf(attempt)
      return foundProject?.ok ? foundProject : created
    },
    forget: () => setLastAttempt(null),
  }
}

export type MadeOnce = ReturnType<typeof useMadeOnce>

const ANOTHER = {
  ok: false,
  error: { code: 'taken', message: 'An earlier try has made another one there. It is among your projects.' },
} as const

/** The project that the attempt has made. Null when there is surely none. */
async function projectOf({ repository, before }: Attempt): Promise<Result<Project> | null> {
  const listed = await ask(listProjects, 'Couldn’t load the projects.')
  if (!listed.ok) return listed
  const newCard = listed.data.find(
    card => isSameRepository(card.repository ?? '', repository) && !before.includes(card.id),
  )
  if (!newCard) return null
  return ask(() => window.plovin!.pipeline.getProject(newCard.id), 'Couldn’t open the project.')
}

export interface Product {
  name: string
  premise: string
  /** Null for an earlier service, which keeps no templates: the project gets the standard pipeline. */
  template: Pick<PipelineTemplate, 'id'> | null
}
