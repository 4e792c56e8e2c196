/** The steps in which a product begins: its repository on GitHub, and the project that is bound to it. */

import type { CreatedRepository } from '../../../main/git/github/repositories'
import type { Project } from '../../../main/session/records'
import { ask } from '../../ui/data'
import { putOnBranch } from '../import/import-project'
import type { MadeOnce, Product } from './made-once'
import type { NewRepository } from './new-repository'

/** Answers the project, or why there is none. Null when the repository's field says why. */
export async function startProduct(
  repository: NewRepository,
  product: Product,
  madeOnce: MadeOnce,
): Promise<Project | string | null> {
  repository.setRefusal(null)
  const finish = async (project: Project, branch: string) => {
    madeOnce.forget()
    repository.forget()
    // Git finds the branch by itself: a failure here only leaves the wrong name on the screen.
    const updated = await putOnBranch(project, branch)
    return updated.ok ? updated.data : project
  }

  const earlierProject = await madeOnce.findProject(repository.fullName)
  if (earlierProject?.ok === false) return earlierProject.error.message
  if (earlierProject) {
    return finish(earlierProject.data, madeOnce.homeOf(repository.fullName)?.defaultBranch ?? '')
  }

  // When an earlier attempt has created the repository, this answers that one, unless it was deleted since.
  const home = await createHome(repository, product.premise)
  if (!home.ok) {
    repository.setRefusal(home.error.message)
    return null
  }

  const { fullName, defaultBranch } = home.data
  const project = await madeOnce.create(fullName, home.data, () => createProjectIn(home.data, product))
  if (project.ok) return finish(project.data, defaultBranch)

  const { code, message } = project.error
  if (code === 'network_error' || code === 'internal_error') {
    return `${message} The project may be there already: create it once more to go on.`
  }
  return `${fullName} was created on GitHub, but the project wasn’t: ${message} Import the repository instead.`
}

/** Creates the repository in which the product will live. */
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
