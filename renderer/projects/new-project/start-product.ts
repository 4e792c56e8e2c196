/** The steps in which a product begins: its repository on GitHub, and the project that is bound to it. */

import type { CreatedRepository } from '../../../main/git/github/repositories'
import type { Project } from '../../../main/session/records'
import { ask } from '../../ui/data'
import { putOnBranch } from '../import/import-project'
import type { MadeOnce, Product } from './made-once'
import type { NewRepository } from './new-repository'

/** Gives the project, or why there is none; null when that is said of the repository. */
export async function startProduct(
  repository: NewRepository,
  product: Product,
  made: MadeOnce,
): Promise<Project | string | null> {
  repository.setRefusal(null)
  const finished = (project: Project, branch: string) => {
    made.forget()
    repository.forget()
    // Git finds the branch by itself: a failure here only leaves the wrong name on the screen.
    return putOnBranch(project, branch).then(placed => (placed.ok ? placed.data : project))
  }
  const there = await made.found(repository.fullName)
  if (there?.ok === false) return there.error.message
  if (there) return finished(there.data, made.homeOf(repository.fullName)?.defaultBranch ?? '')
  // What an earlier try has made is found again there, unless it was deleted since.
  const home = await createHome(repository, product.premise)
  if (!home.ok) {
    repository.setRefusal(home.error.message)
    return null
  }
  const { fullName, defaultBranch } = home.data
  const project = await made.create(fullName, home.data, () => createProjectIn(home.data, product))
  if (project.ok) return finished(project.data, defaultBranch)
  const { code, message } = project.error
  return code === 'network_error' || code === 'internal_error'
    ? `${message} The project may be there already: create it once more to go on.`
    : `${fullName} was created on GitHub, but the project wasn’t: ${message} Import the repository instead.`
}

const createHome = (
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

const createProjectIn = ({ fullName, htmlUrl }: CreatedRepository, { name, premise, template }: Product) =>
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
