// Starts services on the host with Docker Compose.

import { shellQuoted } from '../../core/process'
import { StepError } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { lineLevel, tail } from '../steps/text'
import { overtaken } from './containers'
import { onHost } from './on-host'
import { portTaken } from './run-single'
import { dockerProblem } from './transfer-image'

/**
 * Ending ssh doesn't end what it has started there. So the command ends with its own input: `cat` waits for the end of that, and then the
 * command is killed.
 */
const endingWithInput = (command: string): string => `exec 3<&0
${command} </dev/null 2>&1 & work=$!
{ cat <&3; kill $work; } >/dev/null 2>&1 & watch=$!
wait $work; result=$?
kill $watch
exit $result`

/** A script prints this line when it has found a newer deployment at work. */
export const OVERTAKEN = '#overtaken'

/** `prepare` is a script that runs first. When it exits, the command isn't run. */
export async function composeUp(
  context: StepContext,
  command: string,
  timeoutMs: number,
  prepare = '',
): Promise<void> {
  const { add } = context
  add(command, 'cmd')
  const script = prepare ? `sh -c ${shellQuoted(`${prepare}\nexec ${command}`)}` : command
  const { code, stdout, stderr } = await onHost(context, endingWithInput(script), {
    echo: false,
    timeoutMs,
    // The input stays open for as long as somebody waits for the command.
    onStdin: () => {},
    onShown: (_, line) => line.trim() && line !== OVERTAKEN && add(line, lineLevel(line)),
    late: new StepError('docker compose up didn’t finish in time.', [
      'Pulling an image is slow from the test host.',
      'A service doesn’t start (the log above has its output).',
    ]),
  })
  if (code !== 0) throw upFailure(context, `${stdout}\n${stderr}`)
}

const PULL_REFUSED =
  /pull access denied|manifest unknown|manifest for .* not found|unauthorized|denied: requested access/i

/** What the output of Compose means for the user. */
export function upFailure(context: StepContext, output: string): StepError {
  if (output.includes(OVERTAKEN)) return overtaken(context)

  const last = tail(output, 1)
  if (PULL_REFUSED.test(output)) {
    return new StepError(`${context.plan.host} couldn’t pull an image: ${last}`, [
      'The image is private: log the host in to its registry (docker login, on the host).',
      'The image or its tag doesn’t exist.',
    ])
  }
  if (/dial tcp|TLS handshake timeout/i.test(last)) {
    return new StepError(`${context.plan.host} couldn’t pull an image: ${last}`, [
      'The host doesn’t reach the registry: check its network and its name servers.',
    ])
  }
  return (
    portTaken(output, context) ??
    dockerProblem(output, context) ??
    new StepError(`docker compose up failed: ${last}`, [
      'A service’s definition doesn’t work on the test host (the log above has Compose’s error).',
    ])
  )
}
