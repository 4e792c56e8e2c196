// Which of a repository's workflows deploys to an environment.

import type { github } from '../../git'
import type { DeployEnvironment } from '../records'

export type Workflow = Pick<github.Workflow, 'id' | 'name' | 'path'>

/** "deploy.yml" */
export const fileOf = ({ path }: Pick<Workflow, 'path'>): string => path.slice(path.lastIndexOf('/') + 1)

/** `configured` is a file or a name, chosen for the test environment. Null: there is none that could run. */
export function pickWorkflow(
  workflows: readonly github.Workflow[],
  configured: string | null | undefined,
  environment: DeployEnvironment,
): Workflow | null {
  const active = workflows.filter(({ state }) => state === 'active')
  if (environment === 'production') {
    // What deploys to the test environment leaves production as it is, unless it is the only one that deploys.
    const tested = pickWorkflow(workflows, configured, 'test')
    const others = active.filter(({ id }) => id !== tested?.id)
    return bestOf(others, environment, OWN) ?? tested
  }
  const wanted = configured
    ?.trim()
    .toLowerCase()
    .replace(/^\.github\/workflows\//, '')
  const chosen =
    wanted && active.find(one => [fileOf(one), one.name].some(name => name.toLowerCase() === wanted))
  if (chosen) return chosen
  return bestOf(active, environment)
}

/** At least this much speaks for a workflow that is the environment's by its name. */
const OWN = 3

function bestOf(
  workflows: readonly Workflow[],
  environment: DeployEnvironment,
  least = Number.NEGATIVE_INFINITY,
): Workflow | null {
  const score = (one: Workflow) => scoreOf(`${one.name} ${fileOf(one)}`.toLowerCase(), environment)
  return (
    workflows
      .filter(one => score(one) >= least)
      .sort((a, b) => score(b) - score(a) || a.name.localeCompare(b.name))[0] ?? null
  )
}

function scoreOf(text: string, environment: DeployEnvironment): number {
  const deploys = text.includes('deploy') ? 4 : 0
  const fits =
    environment === 'production'
      ? { own: /prod|release/, other: /test|preview|staging/, unless: /prod/ }
      : { own: /test|preview|stag(?:e|ing)/, other: /prod/, unless: /test|preview/ }
  const isOther = fits.other.test(text) && !fits.unless.test(text)
  return deploys + (fits.own.test(text) ? OWN : 0) - (isOther ? 2 : 0)
}
