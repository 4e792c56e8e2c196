// Which of a repository's workflows deploys to an environment.

import type { github } from '../../git'
import type { DeployEnvironment } from '../records'

export type Workflow = Pick<github.Workflow, 'id' | 'name' | 'path'>

/** The name of the workflow's file: "deploy.yml" */
export const fileOf = ({ path }: Pick<Workflow, 'path'>): string => path.slice(path.lastIndexOf('/') + 1)

/**
 * `configured` is the file or the name of the workflow that the setup has for the test environment. Null: there is none that
 * could run.
 */
export function pickWorkflow(
  workflows: readonly github.Workflow[],
  configured: string | null | undefined,
  environment: DeployEnvironment,
): Workflow | null {
  const active = workflows.filter(({ state }) => state === 'active')
  if (environment === 'production') {
    // The test environment's own workflow is taken only when no other one looks like production's.
    const testWorkflow = pickWorkflow(workflows, configured, 'test')
    const otherWorkflows = active.filter(({ id }) => id !== testWorkflow?.id)
    return bestOf(otherWorkflows, environment, NAME_SCORE) ?? testWorkflow
  }

  const configuredName = configured
    ?.trim()
    .toLowerCase()
    .replace(/^\.github\/workflows\//, '')
  const chosen = active.find(one =>
    [fileOf(one), one.name].some(name => name.toLowerCase() === configuredName),
  )
  if (configuredName && chosen) return chosen
  return bestOf(active, environment)
}

/** What a name counts that speaks of the environment. */
const NAME_SCORE = 3
/** What the word "deploy" counts. */
const DEPLOY_SCORE = 4
/** What is taken off for a name that speaks of the other environment. */
const OTHER_SCORE = 2

/** The workflow that looks most like the environment's. Null: none reaches the least score. */
function bestOf(
  workflows: readonly Workflow[],
  environment: DeployEnvironment,
  least = Number.NEGATIVE_INFINITY,
): Workflow | null {
  const score = (one: Workflow) => scoreOf(`${one.name} ${fileOf(one)}`.toLowerCase(), environment)
  const [best] = workflows
    .filter(one => score(one) >= least)
    .sort((one, other) => score(other) - score(one) || one.name.localeCompare(other.name))
  return best ?? null
}

/** `other` speaks of the other environment, `unless` the name has one of these words as well. */
const WORDS = {
  production: { own: /prod|release/, other: /test|preview|staging/, unless: /prod/ },
  test: { own: /test|preview|stag(?:e|ing)/, other: /prod/, unless: /test|preview/ },
}

function scoreOf(text: string, environment: DeployEnvironment): number {
  const words = WORDS[environment]
  let score = 0
  if (text.includes('deploy')) score += DEPLOY_SCORE
  if (words.own.test(text)) score += NAME_SCORE
  if (words.other.test(text) && !words.unless.test(text)) score -= OTHER_SCORE
  return score
}
