// Why a host can't be reached, and what it may come from.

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
const LONGEST_SAYING = 500

/** What is to be shown of a failure. */
export interface SshProblem {
  message: string
  /** Likely ones, for the user. */
  causes: string[]
}

/** Where there is no room for a list. */
export const inOneText = (error: string | null, causes: readonly string[]): string =>
  [error, causes.length && `Likely cause${causes.length > 1 ? 's' : ''}:`, ...causes]
    .filter(Boolean)
    .join(' ')

type Words = Record<SshFailure, SshProblem>

/** Why ssh itself has failed, or took too long. */
export function explainSsh(result: ChildRunResult, words: Words): SshProblem {
  const failure = sshFailure(result)
  if (failure) return words[failure]
  const said = shortened(lastLine(stripAnsi(result.stderr)), LONGEST_SAYING)
  // What the command itself has printed by then is no reason.
  const otherwise = result.stdout ? 'The connection broke off.' : `ssh exited with code ${result.code}.`
  return { message: said || otherwise, causes: [] }
}

/** What every machine's failures have in common; each kind of machine puts its own words over some. */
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

/** Why the test or production host can't be reached. */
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
