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

/** The script says what each command takes. What follows it runs only where there was something to do. */
const stackScript = (stack: string, ...command: string[]): string =>
  `set -- ${[stack, ...command].map(shellQuoted).join(' ')}\n${SCRIPT}`

/** Compose, for the shared services as they are now. */
export const stackCommand = (stack: string, compose = 'stack.json'): string => {
  const file = (name: string) => `"$HOME"/.plovin/${shellQuoted(`${stack}/stack/${name}`)}`
  return [
    `docker compose --ansi never -p ${shellQuoted(stack)}`,
    `--env-file ${file('defaults.env')} --env-file ${file('variables.env')} -f ${file(compose)}`,
  ].join(' ')
}

/** In digits, for a shell to compare. */
const sinceOf = ({ deployment }: StepContext): string => deployment.createdAt.replace(/\D/g, '')

/**
 * Starts them as the version of the plan needs them. Those that it doesn't have go on: the live version may need them. But
 * two of different names never write the same data.
 */
export async function changeStack(
  context: StepContext,
  { project: stack, stack: names }: ComposePlan,
  file: 'stack.json' | 'again.json' = 'stack.json',
): Promise<void> {
  const { plan, deployment, liveVersion, activity } = context
  if (!plan.changes.some(({ kind }) => kind === 'stack')) await context.before({ kind: 'stack', name: stack })
  const own = [deployment.id, sinceOf(context), plan.version, liveVersion ?? '']
  if (names.length) activity(`Starting ${names.join(', ')} on ${plan.host}…`)
  try {
    await composeUp(
      watchingRestarts(context, stack),
      `${stackCommand(stack, file)} up -d`,
      UP_MS,
      `${stackScript(stack, 'start', ...own)}\nexport COMPOSE_IGNORE_ORPHANS=1`,
    )
  } finally {
    await context.savePlan()
  }
}

/** Once a version has passed, it is what the next one goes back to. Answers the containers that nobody needs anymore. */
export async function keepStack(context: StepContext, { project: stack }: ComposePlan): Promise<string[]> {
  const input = stackScript(stack, 'keep', context.deployment.id)
  const { stdout } = await onHost(context, 'sh -s', { echo: false, input })
  return stdout.split('\n').filter(Boolean)
}

/** Answers the services that run as before. Null: there were none, or another deployment has them by now. */
export async function restoreStack(context: StepContext, stack: string): Promise<string | null> {
  const { id } = context.deployment
  const command = `${stackCommand(stack, 'again.json')} up -d --remove-orphans`
  await composeUp(context, command, UP_MS, stackScript(stack, 'restore', id, PASSED))
  const input = stackScript(stack, 'restored', id)
  const { stdout } = await onHost(context, 'sh -s', { echo: false, input })
  return stdout.trim().split('\n').join(', ') || null
}
