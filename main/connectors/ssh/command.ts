// One fixed way to call ssh: it never asks anybody anything, and only ever answers for the passphrase of a key.

import { createCipheriv, randomBytes } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { SshHost } from '../../../common/connections'
import { type Env, type Family, OS } from '../../core/platform'
import { shellQuoted } from '../../core/process'
import { shell } from '../../core/shell'

const PASSPHRASE = 'PLOVIN_SSH_PASSPHRASE'

export const expandHome = (path: string): string => {
  if (path === '~') return homedir()
  if (/^~[\\/]/.test(path)) return join(homedir(), path.slice(2))
  return path
}

export function sshCommand(
  { host, port, user, auth, keyPath, passphrase }: SshHost,
  given: Env,
): { args: string[]; env: Env } {
  // The last is for the user's own programs: the one that answers ssh may not even start with it.
  const { SSH_ASKPASS, SSH_ASKPASS_REQUIRE, NODE_OPTIONS, ...env } = given
  const option = (...settings: string[]) => settings.flatMap(setting => ['-o', setting])
  const byKey = auth === 'key' && keyPath
  const asked = byKey && passphrase
  const args = [
    '-p',
    String(port),
    '-l',
    user,
    ...option(
      'ConnectTimeout=20',
      'ServerAliveInterval=15',
      'ServerAliveCountMax=4',
      'StrictHostKeyChecking=accept-new',
      'LogLevel=ERROR',
      // What the user has configured for their own sessions: a connection that others share and that stays open would
      // also let in a login that no longer works, ports can be taken only once, and no command runs in place of ours.
      'ControlPath=none',
      'ClearAllForwardings=yes',
      'RemoteCommand=none',
    ),
    '-T',
    ...(byKey ? ['-i', expandHome(keyPath), ...option('IdentitiesOnly=yes')] : []),
    // A server that doesn't take the key asks for a password next: it must not be sent the passphrase.
    ...(asked
      ? option('BatchMode=no', 'NumberOfPasswordPrompts=1', 'PreferredAuthentications=publickey')
      : option('BatchMode=yes')),
    '--',
    host,
  ]
  if (!asked) return { args, env }
  return {
    args,
    env: {
      ...env,
      SSH_ASKPASS: askpass(),
      SSH_ASKPASS_REQUIRE: 'force',
      [PASSPHRASE]: locked(passphrase),
      DISPLAY: env.DISPLAY || ':0',
    },
  }
}

/** New at each start, and only in the program that ssh asks. */
const key = randomBytes(32)

/**
 * The program's answer is in its environment, so that the passphrase is never on disk, and locked there: the user's own
 * configuration may send the environment to the server (SendEnv *).
 */
function locked(passphrase: string): string {
  const start = randomBytes(16)
  const cipher = createCipheriv('aes-256-ctr', key, start)
  return Buffer.concat([start, cipher.update(passphrase, 'utf8'), cipher.final()]).toString('base64')
}

/** Prints what `locked` has locked. It has no quotes, so that it can stand in those of any shell. */
const UNLOCK = [
  `const kept = Buffer.from(process.env.${PASSPHRASE}, \`base64\`)`,
  `const key = Buffer.from(\`${key.toString('base64')}\`, \`base64\`)`,
  'const lock = require(`crypto`).createDecipheriv(`aes-256-ctr`, key, kept.subarray(0, 16))',
  'console.log(lock.update(kept.subarray(16), null, `utf8`))',
].join('; ')

/**
 * The user's configuration may lead over other machines, each with an ssh of its own that asks the same program: for a
 * password, or whether to trust a key.
 */
const askpassScript = (family: Family): { name: string; content: string } =>
  family === 'windows'
    ? { name: 'ssh-askpass.cmd', content: `@"${process.execPath}" -e "${UNLOCK}"\r\n` }
    : {
        name: 'ssh-askpass.sh',
        content: `#!/bin/sh\ncase "$1" in "Enter passphrase for "*) exec ${shellQuoted(process.execPath)} -e '${UNLOCK}' ;; *) exit 1 ;; esac\n`,
      }

let written: string | null = null

function askpass(): string {
  if (written && existsSync(written)) return written
  const folder = join(shell().app.path('userData'), 'stage08')
  const { name, content } = askpassScript(OS.family)
  const path = join(folder, name)
  mkdirSync(folder, { recursive: true })
  writeFileSync(path, content, { mode: 0o700 })
  chmodSync(path, 0o700)
  written = path
  return path
}
