// Questions to a host's Docker on whose answers production's data hangs: a "no" counts only from a Docker that answers.

import type { ChildRunResult } from '../../core/process'
import { StepError } from '../steps/errors'
import { tail } from '../steps/text'
import { type OnHostOptions, onHost } from './on-host'

/**
 * A script that prints "present" when the command `look` succeeds, and "gone" when it fails. While Docker doesn't answer, it
 * fails itself: a command that fails then proves nothing.
 */
export const presenceScript = (look: string): string =>
  `look() { ${look}; }
if look || { docker version >/dev/null || exit 1; look; }; then echo present; else echo gone; fi`

/**
 * Runs a command. When it fails, it is run once more as soon as Docker has shown that it answers: while Docker starts or stops,
 * commands fail with other words in each version. Throws while Docker doesn't answer. `subject` ends the sentence "Docker can't
 * tell …".
 */
export async function askDocker(
  context: Parameters<typeof onHost>[0],
  command: string,
  subject: string,
  options: Pick<OnHostOptions, 'isPrivate'> = {},
): Promise<ChildRunResult> {
  const ask = () => onHost(context, command, { ...options, echo: false })
  const answer = await ask()
  if (answer.code === 0) return answer

  const { code, stderr } = await onHost(context, 'docker ps -q >/dev/null', { echo: false })
  if (code === 0) return ask()
  throw new StepError(`Docker can’t tell ${subject}: ${tail(stderr, 1) || `exit ${code}`}`)
}
