// Which of a repository's workflows deploys to an environment.

import type { github } from '../../git'
import type { DeployEnvironment } from '../records'

export type Workflow = Pick<github.Workflow, 'id' | 'name' | 'path'>

/** "deploy.yml" */
export const fileOf = ({ path }: Pick<Workflow, 'path'>): string => path.slice(path.lastIndexOf('/') + 1)

/** `configured` is a file or a name. Null: there is none that could run. */
export function pickWorkflow(
  workflows: readonly github.Workflow[],
  configured: string | null | undefined,
  environment: DeployEnvironment,
): Workflow | null {
  const active = workflows.filter(({ state }) => state === 'active')
  const wanted = configured
    ?.trim()
    .toLowerCase()
    .replace(/^\.github\/workflows\//, '')
  const chosen =
    wanted && active.find(one => [fileOf(one), one.name].some(name => name.toLowerCase() === wanted))
  if (chosen) return chosen
  const score = (one: Workflow) => scoreOf(`${one.name} ${fileOf(one)}`.toLowerCase(), environment)
  return active.sort((a, b) => score(b) - score(a) || a.name.localeCompare(b.name))[0] ?? null
}

function scoreOf(text: string, environment: DeployEnvironment): number {
  const deploys = text.includes('deploy') ? 4 : 0
  const fits =
    environment === 'production'
      ? { own: /prod|release/, other: /test|preview|staging/, unless: /prod/ }
      : { own: /test|preview|stag(?:e|ing)/, other: /prod/, unless: /test|preview/ }
  const isOther = fits.other.test(text) && !fits.unless.test(text)
  return deploys + (fits.own.test(text) ? 3 : 0) - (isOther ? 2 : 0)
}
