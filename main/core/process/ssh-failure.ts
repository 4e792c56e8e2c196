// Why ssh itself has failed, by the texts that it prints. Callers word it for people themselves.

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

type SshResult = Pick<ChildRunResult, 'stdout' | 'stderr' | 'spawnError' | 'timedOut'>

export const sshOutput = ({ stderr, stdout }: Pick<SshResult, 'stderr' | 'stdout'>): string =>
  stripAnsi(`${stderr}\n${stdout}`)

/** For a run that ssh itself has failed, and not the command on the host. Null: none of the rules knows its output. */
export function sshFailure(result: SshResult): SshFailure | null {
  if (result.spawnError) return 'no_program'
  if (result.timedOut) return 'no_answer'
  const output = sshOutput(result)
  return RULES.find(([pattern]) => pattern.test(output))?.[1] ?? null
}
