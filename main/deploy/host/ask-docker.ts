// Questions to a host's Docker on whose answers production's data hangs: a "no" counts only from a Docker that answers.

import type { ChildRunResult } from '../../core/process'
import { StepError } from '../steps/errors'
import { tail } from '../steps/text'
import { type OnHostOptions, onHost } from './on-host'

/** Prints "present" or "gone", and fails while Docker doesn't answer: it has lost nothing then. Most of the time it's one question. */
export const isPresent = (look: string): string =>
  `look() { ${look}; }
if look || { docker version >/dev/null || exit 1; look; }; then echo present; else echo gone; fi`

/**
 * What fails is asked once more when Docker has shown that it answers: cut off on its way down or up, it says so in other words with each
 * version. Throws while it doesn't answer. `what`: it can't tell.
 */
export async function askDocker(
  context: Parameters<typeof onHost>[0],
  command: string,
  what: string,
  options: Pick<OnHostOptions, 'isPrivate'> = {},
): Promise<ChildRunResult> {
  const ask = () => onHost(context, command, { ...options, echo: false })
  const answer = await ask()
  if (answer.code === 0) return answer
  const { code, stderr } = await onHost(context, 'docker ps -q >/dev/null', { echo: false })
  if (code === 0) return ask()
  throw new StepError(`Docker can’t tell ${what}: ${tail(stderr, 1) || `exit ${code}`}`)
}
