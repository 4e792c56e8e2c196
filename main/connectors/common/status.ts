import type { ConnectorStatus } from '../../../common/connections'
import { firstLine, shortened } from '../../core/process'
import { fail, ok } from '../../core/result'
import type { Connector, ConnectorTest } from '../../integrations'

/** Whatever answers in place of a service may have one endless line to say. */
const LONGEST_MESSAGE = 2000

export function messageOf(error: unknown): string {
  // A field was missing, or of another kind than this service has ever had there.
  if (error instanceof TypeError) return 'It answered with something that Plovin doesn’t understand.'
  return shortened((error instanceof Error && error.message) || 'Unexpected error.', LONGEST_MESSAGE)
}

/** The first thing that a program says of its failure. */
export const sayingOf = (output: string): string => shortened(firstLine(output), LONGEST_MESSAGE)

/** What a test of a connector answers that has nothing to add to its status. */
export function testOf(
  { latencyMs = 0, ...status }: ConnectorStatus,
  passed: string,
  notSetUp: string,
): ConnectorTest {
  const ok = status.authorized && !status.error
  return { ok, latencyMs, message: ok ? passed : (status.error ?? notSetUp), status }
}

/** A connector's `configure`, by work that throws a sentence where it can't use what a page has sent. */
export const configuring =
  (work: (input: unknown, signal: AbortSignal) => Promise<ConnectorStatus>): Connector['configure'] =>
  async (input, signal) => {
    try {
      return ok(await work(input, signal))
    } catch (error) {
      return fail('configure_failed', signal.aborted ? 'Canceled.' : messageOf(error))
    }
  }
