/**
 * Makes a project, and never a second one: its answer can be lost on the way although the project is there, or the
 * application ends before it comes. So what has begun is kept, and the workspace's projects are looked at after a failure
 * and before the next try: one that has got this repository since is it.
 */

import type { Result } from '../../../main/core/result'
import type { CreatedRepository } from '../../../main/git/github/repositories'
import type { PipelineTemplate, Project } from '../../../main/session/records'
import { ask, useApi, useDraft } from '../../ui/data'
import { sameRepository } from '../import/repository-names'

interface Begun {
  repository: string
  /** The repository, if it was made for the project: its name counts as taken since. */
  home: CreatedRepository | null
  /** What it was to be. With anything else it would be another project. */
  asked: string
  /** The projects that were there before it, by their ids. */
  before: readonly string[]
}

const listProjects = () => window.plovin!.pipeline.listProjects()

export function useMadeOnce({ name, premise, template }: Product) {
  const asked = JSON.stringify([name, premise, template?.id])
  const projects = useApi('projects.list', listProjects)
  const [begun, setBegun] = useDraft<Begun | null>('new-project:begun', null)
  const earlier = (repository: string) =>
    begun && sameRepository(begun.repository, repository) ? begun : null

  async function before(): Promise<Result<readonly { id: string }[]>> {
    return projects.data
      ? { ok: true, data: projects.data }
      : ask(listProjects, 'Couldn’t load the projects.')
  }

  return {
    /** Those that the workspace's projects use. */
    repositories: (projects.data ?? []).flatMap(({ repository }) => repository ?? []),
    /** Whether a project with this repository is somebody else's. */
    isTaken: (repository: string) => earlier(repository)?.asked !== asked,
    /** What an earlier try has made for the same project. */
    homeOf(repository: string): CreatedRepository | null {
      const last = earlier(repository)
      return last?.asked === asked ? last.home : null
    },
    /** What an earlier try has made there; null when that is surely nothing. */
    async found(repository: string): Promise<Result<Project> | null> {
      const last = earlier(repository)
      const there = last && (await projectOf(last))
      return there?.ok && last?.asked !== asked ? ANOTHER : there
    },
    async create(
      repository: string,
      home: CreatedRepository | null,
      create: () => Promise<Result<Project>>,
    ): Promise<Result<Project>> {
      const last = earlier(repository)
      const known = last ? null : await before()
      if (known?.ok === false) return known
      const next = { repository, home, asked, before: last?.before ?? known!.data.map(({ id }) => id) }
      setBegun(next)
      const created = await create()
      if (created.ok) return created
      const late = await projectOf(next)
      return late?.ok ? late : created
    },
    forget: () => setBegun(null),
  }
}

export type MadeOnce = ReturnType<typeof useMadeOnce>

const ANOTHER = {
  ok: false,
  error: { code: 'taken', message: 'An earlier try has made another one there. It is among your projects.' },
} as const

/** Null when there is surely none. */
async function projectOf({ repository, before }: Begun): Promise<Result<Project> | null> {
  const listed = await ask(listProjects, 'Couldn’t load the projects.')
  if (!listed.ok) return listed
  const card = listed.data.find(
    card => sameRepository(card.repository ?? '', repository) && !before.includes(card.id),
  )
  return card ? ask(() => window.plovin!.pipeline.getProject(card.id), 'Couldn’t open the project.') : null
}

export interface Product {
  name: string
  premise: string
  /** Null: the standard one of a service that keeps no templates. */
  template: Pick<PipelineTemplate, 'id'> | null
}
