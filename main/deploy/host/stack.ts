// The services that the versions of a product share, databases above all. What they run with lies in one folder on the
// host. What they ran with before a deployment lies beside it until that has passed, for a failure to go back to.

import { shellQuoted } from '../../core/process'
import type { ComposePlan, StepContext } from '../steps/records'
import { composeUp } from './compose-up'
import { onHost } from './on-host'
import { PASSED } from './passed'
import { watchingRestarts } from './restarts'
import SCRIPT from './stack.sh?raw'

const UP_MS = 15 * 60_000

/**
 * A script that runs a command of stack.sh, which says what each of them takes. Shell commands may be put behind it: they run
 * only when the command had something to do.
 */
const stackScript = (stack: string, ...command: string[]): string =>
  `set -- ${[stack, ...command].map(shellQuoted).join(' ')}\n${SCRIPT}`

/** The beginning of a Compose command for the shared services, as they lie on the host now. */
export const stackCommand = (stack: string, compose = 'stack.json'): string => {
  const file = (name: string) => `"$HOME"/.plovin/${shellQuoted(`${stack}/stack/${name}`)}`
  return [
    `docker compose --ansi never -p ${shellQuoted(stack)}`,
    `--env-file ${file('defaults.env')} --env-file ${file('variables.env')} -f ${file(compose)}`,
  ].join(' ')
}

/** When the deployment was created, in digits alone, so that a shell can compare it. */
const sinceOf = ({ deployment }: StepContext): string => deployment.createdAt.replace(/\D/g, '')

/**
 * Starts the shared services as the version of the plan needs them. Services that this version no longer has go on, since the
 * live one may need them. But two services of different names never write the same data. "again.json" leaves out those that run
 * only once, such as migrations.
 */
export async function changeStack(
  context: StepContext,
  { project: stack, stack: names }: ComposePlan,
  file: 'stack.json' | 'again.json' = 'stack.json',
): Promise<void> {
  const { plan, deployment, liveVersion, activity } = context
  if (!plan.changes.some(({ kind }) => kind === 'stack')) await context.before({ kind: 'stack', name: stack })
  const start = stackScript(stack, 'start', deployment.id, sinceOf(context), plan.version, liveVersion ?? '')
  if (names.length) activity(`Starting ${names.join(', ')} on ${plan.host}…`)
  try {
    await composeUp(
      watchingRestarts(context, stack),
      `${stackCommand(stack, file)} up -d`,
      UP_MS,
      `${start}\nexport COMPOSE_IGNORE_ORPHANS=1`,
    )
  } finally {
    await context.savePlan()
  }
}

/**
 * Once a version has passed, its shared services are what a failure of the next one goes back to. Answers the names of the
 * containers that were removed, since nobody needs them anymore.
 */
export async function keepStack(context: StepContext, { project: stack }: ComposePlan): Promise<string[]> {
  const input = stackScript(stack, 'keep', context.deployment.id)
  const { stdout } = await onHost(context, 'sh -s', { echo: false, input })
  return stdout.split('\n').filter(Boolean)
}

/**
 * Starts the shared services as they were before the deployment. Answers their names, as "cache, database". Null: there were
 * none, or another deployment has changed them by now.
 */
export async function restoreStack(context: StepContext, stack: string): Promise<string | null> {
  const { id } = context.deployment
  const command = `${stackCommand(stack, 'again.json')} up -d --remove-orphans`
  await composeUp(context, command, UP_MS, stackScript(stack, 'restore', id, PASSED))
  const input = stackScript(stack, 'restored', id)
  const { stdout } = await onHost(context, 'sh -s', { echo: false, input })
  return stdout.trim().split('\n').join(', ') || null
}
