// Says why a machine can't be reached over ssh, and what the likely causes are.

import type { SshHost } from '../../../common/connections'
import { OS } from '../../core/platform'
import {
  type ChildRunResult,
  lastLine,
  type SshFailure,
  shortened,
  sshFailure,
  sshOutput,
  stripAnsi,
} from '../../core/process'
import { expectedSsh } from './client'

/** In characters. What ssh prints may begin with the server's banner, and that can be long. */
const LONGEST_REASON = 500

/** What the user gets to see of a failure. */
export interface SshProblem {
  message: string
  /** Likely causes, and what to do about them. */
  causes: string[]
}

/** The error and its causes as one text, where there is no room for a list. */
export const withCauses = (error: string | null, causes: readonly string[]): string =>
  [error, causes.length && `Likely cause${causes.length > 1 ? 's' : ''}:`, ...causes]
    .filter(Boolean)
    .join(' ')

type Words = Record<SshFailure, SshProblem>

/** For a result of ssh that has failed itself, or took too long. `words` are for the failures that can be told apart. */
export function explainSsh(result: ChildRunResult, words: Words): SshProblem {
  const failure = sshFailure(result)
  if (failure) return words[failure]
  const reason = shortened(lastLine(stripAnsi(result.stderr)), LONGEST_REASON)
  if (reason) return { message: reason, causes: [] }
  // When the command has printed something, the connection was there.
  const message = result.stdout ? 'The connection broke off.' : `ssh exited with code ${result.code}.`
  return { message, causes: [] }
}

/** The words that do for every machine. Callers put their own over some of them. */
export function commonWords(
  result: ChildRunResult,
  { host, port, user }: Pick<SshHost, 'host' | 'port' | 'user'>,
  machine: 'host' | 'server',
): Words {
  const method = /publickey/.test(sshOutput(result)) ? 'publickey' : 'authentication'
  const away = (reason: string): SshProblem => ({
    message: `ssh: connect to ${host}:${port}: ${reason}.`,
    causes: [
      `The ${machine} is down or on another network (VPN?).`,
      `A firewall drops SSH from ${OS.thisDevice}.`,
    ],
  })
  const notLetIn = { message: `${user}@${host}: permission denied (${method}).`, causes: [] }
  return {
    no_program: {
      message: `Couldn’t start ssh: ${result.spawnError}`,
      causes: [`${expectedSsh(process.env)} is missing on ${OS.thisDevice}, or blocked.`],
    },
    no_answer: {
      message: `${host}:${port} didn’t answer in time.`,
      causes: [`The ${machine} is down or asleep.`, 'A firewall drops SSH from this network.'],
    },
    open_key: notLetIn,
    wrong_passphrase: notLetIn,
    not_let_in: notLetIn,
    other_host_key: {
      message: `The host key of ${host} changed since Plovin last connected.`,
      causes: ['Someone may be intercepting the connection.'],
    },
    refused: {
      message: `ssh: connect to ${host}:${port}: connection refused.`,
      causes: [`sshd isn’t running on the ${machine}.`, `SSH listens on another port than ${port}.`],
    },
    no_route: away('no route to host'),
    timed_out: away('timed out'),
    unknown_name: {
      message: `ssh: can’t resolve ${host}.`,
      causes: ['The host name is wrong or only resolves on another network.'],
    },
  }
}

/** Why the host that products are deployed to can't be reached. */
export function sshProblem(result: ChildRunResult, host: SshHost): SshProblem {
  const words = commonWords(result, host, 'host')
  const notLetIn = {
    ...words.not_let_in,
    causes: [
      host.auth === 'agent'
        ? 'The SSH agent has no key the host accepts (ssh-add -l).'
        : 'The key isn’t in ~/.ssh/authorized_keys for this user on the host.',
      'The saved passphrase no longer matches the key (Integrations → Docker → remote host).',
    ],
  }
  const { other_host_key } = words
  return explainSsh(result, {
    ...words,
    not_let_in: notLetIn,
    wrong_passphrase: notLetIn,
    open_key: notLetIn,
    other_host_key: {
      ...other_host_key,
      causes: [
        'The server was reinstalled or replaced: check with its admin, then remove the old line from ~/.ssh/known_hosts.',
        ...other_host_key.causes,
      ],
    },
  })
}
