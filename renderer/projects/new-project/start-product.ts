/** The two steps in which a product begins: its repository on GitHub, and the project that is bound to it. */
import type { CreatedRepository } from '../../../main/git/github/repositories'
import type { PipelineTemplate } from '../../../main/session/records'
import { ask } from '../../ui/data'
import type { NewRepository } from './new-repository'

export interface Product {
  name: string
  premise: string
  /** Null: the standard one of a service that keeps no templates. */
  template: Pick<PipelineTemplate, 'id'> | null
}

export const createHome = (
  { owner, name, isPrivate }: Pick<NewRepository, 'owner' | 'name' | 'isPrivate'>,
  premise: string,
) =>
  ask(
    () =>
      window.plovin!.repos.createRepository({
        owner,
        name,
        private: isPrivate,
        description: premise.split('\n')[0] ?? '',
      }),
    'Couldn’t create the repository.',
  )

export const createProjectIn = (
  { fullName, htmlUrl }: CreatedRepository,
  { name, premise, template }: Product,
) =>
  ask(
    () =>
      window.plovin!.pipeline.createProject({
        name,
        premise,
        description: null,
        ...(template ? { templateId: template.id } : { template: 'standard' }),
        source: { mode: 'create', repositoryName: fullName, repositoryUrl: htmlUrl },
      }),
    'Plovin got no answer.',
  )

export const withoutProject = (fullName: string, why: string) =>
  `${fullName} was created on GitHub, but the project wasn’t: ${why} Import the repository instead.`
