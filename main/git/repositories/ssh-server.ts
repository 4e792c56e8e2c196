// Sets up, tests and removes the user's own git server. It is reached over ssh, with a key that the application makes
// for itself.

import { mkdirSync, rmSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { flushSoon } from '../../../common/node/replace-file'
import { config } from '../../core/config'
import { OS } from '../../core/platform'
import {
  type ChildRunResult,
  firstLine,
  firstNonEmpty,
  redact,
  run,
  type SshFailure,
  shellQuoted,
  sshFailure,
} from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import type { GitSshServer, GitSshStatus, SshSetup } from './records'
import { repositoriesFile } from './settings'

/** In characters. */
const LONGEST_GREETING = 160

const keyFolder = () => join(shell().app.path('userData'), 'ssh')
const keyFile = () => join(keyFolder(), 'plovin_ed25519')

/** The system's own OpenSSH programs. */
const program = (name: string) =>
  OS.family === 'windows'
    ? join(process.env.SystemRoot || 'C:\\Windows', 'System32\\OpenSSH', `${name}.exe`)
    : `/usr/bin/${name}`

export const getSsh = (): GitSshServer | null => repositoriesFile.read().ssh ?? null

export async function sshStatus(): Promise<GitSshStatus> {
  const server = getSsh()
  const key = server && (await readFile(`${keyFile()}.pub`, 'utf8').catch(() => null))
  return {
    configured: server !== null,
    host: server?.host ?? null,
    user: server?.user ?? 'git',
    port: server?.port ?? null,
    publicKey: key?.trim() ?? null,
    fingerprint: key && (await fingerprint()),
    lastTest: server?.lastTest ?? null,
  }
}

async function fingerprint(): Promise<string | null> {
  const { code, stdout } = await run(program('ssh-keygen'), ['-lf', `${keyFile()}.pub`], { timeoutMs: 5000 })
  return (code === 0 && firstLine(stdout).split(' ')[1]) || null
}

export async function setUpSsh(input: Partial<Record<keyof SshSetup, unknown>>): Promise<Result<null>> {
  const refuse = (message: string) => fail('validation_failed', message)
  const host = String(input.host ?? '')
    .trim()
    .toLowerCase()
  const user = String(input.user ?? '').trim() || 'git'
  const hasPort = input.port !== undefined && input.port !== null && input.port !== ''
  const port = hasPort ? Number(input.port) : null

  // With a "-" at the beginning, ssh would take a name for an option.
  if (!/^(?!-)[a-z\d.-]{1,253}$/.test(host)) {
    return refuse('Enter the server’s host name, e.g. git.example.com.')
  }
  if (!/^(?!-)[\w.-]{1,64}$/.test(user)) return refuse('Enter a valid SSH user, e.g. git.')
  if (port !== null && !(Number.isInteger(port) && port >= 1 && port <= 65_535)) {
    return refuse('The port must be between 1 and 65535.')
  }
  const problem = await ensureKey()
  if (problem) return refuse(problem)
  repositoriesFile.change({ ssh: { host, user, port, lastTest: null } })
  return ok(null)
}

/** Makes the key if there is none yet. Gives why that failed, or null. */
async function ensureKey(): Promise<string | null> {
  // An empty file is what a power cut has left.
  if (statSync(keyFile(), { throwIfNoEntry: false })?.size) return null
  rmSync(keyFile(), { force: true })
  mkdirSync(keyFolder(), { recursive: true, mode: 0o700 })
  const comment = `plovin-arbenza@${hostname().replace(/\.local$/, '')}`
  const args = ['-t', 'ed25519', '-N', '', '-q', '-C', comment, '-f', keyFile()]
  const keygen = program('ssh-keygen')
  const generated = await run(keygen, args, { timeoutMs: 15_000 })
  if (generated.code === 0) {
    for (const file of [keyFile(), `${keyFile()}.pub`]) flushSoon(file)
    return null
  }
  if (generated.spawnError?.endsWith('ENOENT')) {
    return `Couldn’t generate the deploy key: ssh-keygen isn’t on ${OS.thisDevice} (${keygen}). Install OpenSSH, then try again.`
  }
  const reason =
    firstNonEmpty(generated.stderr, generated.stdout, generated.spawnError) ?? 'ssh-keygen failed.'
  return `Couldn’t generate the deploy key: ${redact(reason)}`
}

export function removeSsh(): void {
  repositoriesFile.change({ ssh: null })
  rmSync(keyFolder(), { recursive: true, force: true })
}

/**
 * Tries to sign in to the server, and saves how that went. A server that can't be reached is no failure of this
 * function.
 */
export async function testSsh(): Promise<Result<null>> {
  const server = getSsh()
  if (!server) return fail('not_configured', 'Set up the SSH server first.')
  const args = [...sshArgs(server), '-T', `${server.user}@${server.host}`]
  const greeting = await run(config().sshCommand ?? program('ssh'), args, { timeoutMs: 20_000 })
  const problem = problemOf(greeting, server)
  const lastTest = {
    ok: !problem,
    at: new Date().toISOString(),
    message: problem ?? firstWords(greeting) ?? 'Authenticated.',
  }
  repositoriesFile.change({ ssh: { ...server, lastTest } })
  return ok(null)
}

/** The exit code of ssh when it has failed itself. */
const SSH_FAILED = 255
/** What git servers say when the key was accepted, before they end the connection as a failure. */
const LET_IN = /authenticated|\bshells? (?:access|request|is|are)\b|PTY allocation/i
/** After a lost connection such words don't count: they may be from the notice that a server shows before the sign-in. */
const CONNECTION_LOST = /^connection (?:closed|reset) by /im

/**
 * What is wrong with the connection, or null. The exit code doesn't tell: git servers may end a good connection as a
 * failure.
 */
function problemOf(greeting: ChildRunResult, { host, port }: GitSshServer): string | null {
  const address = port ? `${host}:${port}` : host
  const notReached = `Couldn’t connect to ${address}.`
  const keyRejected =
    'The server rejected the deploy key. Add the public key to the server (or to the repository’s deploy keys).'
  const words: Record<SshFailure, string> = {
    no_program: greeting.spawnError ?? '',
    no_answer: 'The server didn’t answer within 20 seconds.',
    open_key: keyRejected,
    wrong_passphrase: keyRejected,
    not_let_in: keyRejected,
    other_host_key: `${host}’s host key changed since the last connection. Remove it and set the server up again if that’s expected.`,
    refused: notReached,
    no_route: notReached,
    timed_out: notReached,
    unknown_name: `Couldn’t resolve ${host}.`,
  }

  const failure = sshFailure(greeting)
  if (failure) return words[failure]
  if (greeting.code !== SSH_FAILED) return null

  const output = `${greeting.stderr}\n${greeting.stdout}`
  const closed = `${host} closed the connection.`
  if (CONNECTION_LOST.test(output)) return closed
  return LET_IN.test(output) ? null : (firstWords(greeting) ?? closed)
}

/** The first line that the server says. */
function firstWords({ stderr, stdout }: ChildRunResult): string | null {
  const lines = redact(`${stderr}\n${stdout}`)
    .split('\n')
    .map(line => line.trim())
  const words = lines.find(line => line && !/^warning: permanently added/i.test(line))
  return words?.slice(0, LONGEST_GREETING) ?? null
}

function sshArgs({ port }: GitSshServer): string[] {
  const options = [
    'IdentitiesOnly=yes',
    'BatchMode=yes',
    'StrictHostKeyChecking=accept-new',
    // In quotes, since ssh takes a path with a blank for two files.
    `UserKnownHostsFile="${join(keyFolder(), 'known_hosts')}"`,
    'ConnectTimeout=10',
  ]
  return [
    '-i',
    keyFile(),
    ...options.flatMap(option => ['-o', option]),
    ...(port ? ['-p', String(port)] : []),
  ]
}

/** The ssh command for git, which runs it through a shell. */
export const gitSshCommand = (server: GitSshServer): string =>
  ['ssh', ...sshArgs(server)].map(arg => (/^[\w@%+=:,./-]+$/.test(arg) ? arg : shellQuoted(arg))).join(' ')
