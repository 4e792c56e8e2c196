// How ssh is called, for all commands alike: it never waits for a person's answer. The passphrase of a key is answered for by a
// small program of ours, and no other question is.

import { createCipheriv, randomBytes } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { SshHost } from '../../../common/connections'
import { type Env, type Family, OS } from '../../core/platform'
import { shellQuoted } from '../../core/process'
import { shell } from '../../core/shell'

/** The variable in which that program finds the encrypted passphrase. */
const PASSPHRASE = 'PLOVIN_SSH_PASSPHRASE'

export const expandHome = (path: string): string => {
  if (path === '~') return homedir()
  if (/^~[\\/]/.test(path)) return join(homedir(), path.slice(2))
  return path
}

export function sshCommand(
  { host, port, user, auth, keyPath, passphrase }: SshHost,
  userEnv: Env,
): { args: string[]; env: Env } {
  // NODE_OPTIONS is meant for the user's own programs: the one that answers ssh may not even start with it.
  const { SSH_ASKPASS, SSH_ASKPASS_REQUIRE, NODE_OPTIONS, ...env } = userEnv
  const option = (...settings: string[]) => settings.flatMap(setting => ['-o', setting])
  const usesKey = auth === 'key' && keyPath
  const needsPassphrase = usesKey && passphrase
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
      // These three undo what the user may have configured for their own sessions: a shared connection that stays open, which
      // would also let in a login that no longer works; forwarded ports, which can be taken only once; and a command that would
      // run in place of ours.
      'ControlPath=none',
      'ClearAllForwardings=yes',
      'RemoteCommand=none',
    ),
    '-T',
    ...(usesKey ? ['-i', expandHome(keyPath), ...option('IdentitiesOnly=yes')] : []),
    // A server that doesn't take the key asks for a password next: it must not be sent the passphrase.
    ...(needsPassphrase
      ? option('BatchMode=no', 'NumberOfPasswordPrompts=1', 'PreferredAuthentications=publickey')
      : option('BatchMode=yes')),
    '--',
    host,
  ]
  if (!needsPassphrase) return { args, env }
  return {
    args,
    env: {
      ...env,
      SSH_ASKPASS: askpass(),
      SSH_ASKPASS_REQUIRE: 'force',
      [PASSPHRASE]: encrypted(passphrase),
      // Before version 8.4, ssh asks a program only where there is a display.
      DISPLAY: env.DISPLAY || ':0',
    },
  }
}

/** New at each start of the application. The program that answers ssh has it in its text. */
const sessionKey = randomBytes(32)

/**
 * The passphrase is handed over in the environment, so that it is never on the disk. It is encrypted there, since the user's
 * configuration may have ssh send the environment to the server ("SendEnv *").
 */
function encrypted(passphrase: string): string {
  const counter = randomBytes(16)
  const cipher = createCipheriv('aes-256-ctr', sessionKey, counter)
  return Buffer.concat([counter, cipher.update(passphrase, 'utf8'), cipher.final()]).toString('base64')
}

/**
 * A script for Node.js that prints what `encrypted` has encrypted. It has no quotes in it, so that it can stand in those of any
 * shell.
 */
const UNLOCK = [
  `const kept = Buffer.from(process.env.${PASSPHRASE}, \`base64\`)`,
  `const key = Buffer.from(\`${sessionKey.toString('base64')}\`, \`base64\`)`,
  'const lock = require(`crypto`).createDecipheriv(`aes-256-ctr`, key, kept.subarray(0, 16))',
  'console.log(lock.update(kept.subarray(16), null, `utf8`))',
].join('; ')

/**
 * The program that answers ssh. It only answers for a passphrase: the user's configuration may lead over other machines, whose
 * ssh asks the same program for a password, or whether to trust a key.
 */
const askpassScript = (family: Family): { name: string; content: string } =>
  family === 'windows'
    ? { name: 'ssh-askpass.cmd', content: `@"${process.execPath}" -e "${UNLOCK}"\r\n` }
    : {
        name: 'ssh-askpass.sh',
        content: `#!/bin/sh\ncase "$1" in "Enter passphrase for "*) exec ${shellQuoted(process.execPath)} -e '${UNLOCK}' ;; *) exit 1 ;; esac\n`,
      }

let writtenPath: string | null = null

/** Writes the program to the disk, once in the life of this process. Answers its path. */
function askpass(): string {
  if (writtenPath && existsSync(writtenPath)) return writtenPath
  const folder = join(shell().app.path('userData'), 'stage08')
  const { name, content } = askpassScript(OS.family)
  const path = join(folder, name)
  mkdirSync(folder, { recursive: true })
  writeFileSync(path, content, { mode: 0o700 })
  chmodSync(path, 0o700)
  writtenPath = path
  return path
}
