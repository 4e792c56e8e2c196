// What it means when ssh itself fails, told by its texts. Whoever shows it says it in words of their own.

import type { ChildRunResult } from './run'
import { stripAnsi } from './text'

export type SshFailure =
  /** There is no ssh, or it may not start. */
  | 'no_program'
  | 'no_answer'
  /** Others can read the key, so ssh refuses it. */
  | 'open_key'
  | 'wrong_passphrase'
  | 'not_let_in'
  /** The host has another key than before. */
  | 'other_host_key'
  | 'refused'
  | 'no_route'
  | 'timed_out'
  | 'unknown_name'

const RULES: [RegExp, SshFailure][] = [
  [/unprotected private key file|bad permissions|are too open/i, 'open_key'],
  [/incorrect passphrase|bad passphrase/i, 'wrong_passphrase'],
  [/permission denied|too many authentication failures/i, 'not_let_in'],
  [/host key verification failed|remote host identification has changed/i, 'other_host_key'],
  [/connection refused/i, 'refused'],
  [/no route to host/i, 'no_route'],
  [/timed out|network is unreachable/i, 'timed_out'],
  [/could not resolve hostname|name or service not known/i, 'unknown_name'],
]

type Ended = Pick<ChildRunResult, 'stdout' | 'stderr' | 'spawnError' | 'timedOut'>

export const sshOutput = ({ stderr, stdout }: Pick<Ended, 'stderr' | 'stdout'>): string =>
  stripAnsi(`${stderr}\n${stdout}`)

/** Null when the output says nothing that is known. Only for a run that ssh itself has failed. */
export function sshFailure(ended: Ended): SshFailure | null {
  if (ended.spawnError) return 'no_program'
  if (ended.timedOut) return 'no_answer'
  const said = sshOutput(ended)
  return RULES.find(([pattern]) => pattern.test(said))?.[1] ?? null
}
