// What connectors answer, in the form that the panels and the tests of a connection expect.

import type { ConnectorStatus } from '../../../common/connections'
import { firstLine, shortened } from '../../core/process'
import { fail, ok } from '../../core/result'
import type { Connector, ConnectorTest } from '../../integrations'

/** In characters: something else than the service may answer, with one endless line. */
const LONGEST_MESSAGE = 2000

/** A sentence for the user. */
export function messageOf(error: unknown): string {
  // The service's answer lacked a field, or had something else in it than this service has ever had there.
  if (error instanceof TypeError) return 'It answered with something that Plovin doesn’t understand.'
  return shortened((error instanceof Error && error.message) || 'Unexpected error.', LONGEST_MESSAGE)
}

/** The first line of a program's output, which says why it has failed. */
export const firstWords = (output: string): string => shortened(firstLine(output), LONGEST_MESSAGE)

/**
 * The result of a test that does no more than read the status. `passed` is the message when all is well, and `notSetUp` the one
 * for a tool that the user hasn't set up.
 */
export function testOf(
  { latencyMs = 0, ...status }: ConnectorStatus,
  passed: string,
  notSetUp: string,
): ConnectorTest {
  const ok = status.authorized && !status.error
  return { ok, latencyMs, message: ok ? passed : (status.error ?? notSetUp), status }
}

/**
 * Makes a connector's `configure` of work that saves what a panel has sent, and throws an error with a sentence when it can't.
 */
export const configuring =
  (work: (input: unknown, signal: AbortSignal) => Promise<ConnectorStatus>): Connector['configure'] =>
  async (input, signal) => {
    try {
      return ok(await work(input, signal))
    } catch (error) {
      return fail('configure_failed', signal.aborted ? 'Canceled.' : messageOf(error))
    }
  }
