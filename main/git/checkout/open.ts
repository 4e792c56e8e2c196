// Opens a checkout for one job: the git program, and an environment in which it reaches the remote, never asks anybody
// anything and can't end up in another repository.

import { readFile, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import type { Env } from '../../core/platform'
import { getShellEnv, run } from '../../core/process'
import { type Checkout, repositories } from '../checkout-types'
import type { CheckoutHandle } from '../commands/git'
import { GitError, messageOf } from '../commands/git-error'
import { gitProgram } from '../commands/git-program'
import { localRef, PROPOSALS, remoteRef } from '../commands/refs'
import { settingsIn } from '../commands/settings'
import { exists } from '../exists'
import { patternOf } from '../stage-branches/names'
import { withSettings } from '../token-env'

/** What git sets for the programs that it starts, and this application may be one of them. */
const OTHER_REPOSITORY =
  /^GIT_(?:DIR|WORK_TREE|INDEX_FILE|COMMON_DIR|PREFIX|NAMESPACE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES)$/

const OVER_SSH = /^(?:ssh:\/\/|[^/:]+:(?!\/\/))/i

const NO_QUESTIONS: Env = {
  GIT_TERMINAL_PROMPT: '0',
  GIT_ASKPASS: '',
  SSH_ASKPASS_REQUIRE: 'never',
  GCM_INTERACTIVE: 'never',
  // Git's messages are read here.
  LANGUAGE: 'en',
}

/** The user's own ssh, which nobody is there to answer. Which hosts it trusts stays theirs to say. */
export const withoutQuestions = (ssh: string): string => `${ssh} -o BatchMode=yes`

const SETTINGS = {
  // To sign, git would ask for a passphrase.
  'commit.gpgSign': 'false',
  'push.gpgSign': 'false',
  'log.showSignature': 'false',
  // Messages keep their lines that begin with "#".
  'commit.cleanup': 'whitespace',
  // Git would take the changes in submodules for those of the branch, and throw them away.
  'submodule.recurse': 'false',
  // Local changes are carried here: git's own way leaves conflicts in them.
  'merge.autoStash': 'false',
  // Documents are written with the line ends that they have, also where git changes them in the folder.
  'core.safecrlf': 'false',
  // A power cut would leave empty files where commits are, and the checkout broken for good.
  'core.fsync': 'all',
  'core.fsyncMethod': 'batch',
  // Windows refuses paths of more than 260 characters otherwise.
  'core.longpaths': 'true',
}

export async function openCheckout({ path, display }: Checkout, given?: Env): Promise<CheckoutHandle> {
  const own = given ?? (await getShellEnv())
  const program = await gitProgram(own)
  if (!program.ok) throw new GitError(program.error.message)
  const bin = program.data
  const env = safeEnv(own, path)
  const gitDir = await findGitDir(bin, path, env)
  if (!gitDir) throw new GitError(`There is no repository in ${display} anymore: it was moved or deleted.`)
  const shared = await readFile(join(gitDir, 'commondir'), 'utf8').catch(() => '')
  const commonDir = resolve(gitDir, shared.trim())
  const settings = () => settingsIn({ bin, dir: path, gitDir, commonDir, env })
  const { origin, values } = await settings().catch(error => {
    throw new GitError(`git can’t work in ${display}: ${messageOf(error)}`)
  })
  const ssh = origin && OVER_SSH.test(origin) && !env.GIT_SSH_COMMAND && values.get('core.sshcommand')?.at(-1)
  // The user may have a key of their own for this repository.
  const reaching = ssh ? { ...env, GIT_SSH_COMMAND: withoutQuestions(ssh) } : env
  const wide = origin ? await fetchingAllBranches(reaching) : reaching
  return {
    bin,
    dir: path,
    display,
    gitDir,
    commonDir,
    settings,
    notices: [],
    sparse: await exists(join(gitDir, 'info', 'sparse-checkout')),
    env: await repositories().remoteEnv(origin ?? '', wide),
    remote: await repositories().remoteSettings(origin ?? ''),
    github: origin && repositories().githubRepo(origin),
  }
}

/** "owner/name" of a repository on GitHub. */
export const githubOf = async (checkout: Checkout): Promise<string | null> =>
  (await openCheckout(checkout)).github

export function safeEnv(env: Env, path: string): Env {
  const kept = Object.entries(env).filter(([name]) => !OTHER_REPOSITORY.test(name))
  // A folder above may be a repository too: the user's home, for one.
  const fenced = { ...Object.fromEntries(kept), ...NO_QUESTIONS, GIT_CEILING_DIRECTORIES: dirname(path) }
  return withSettings(fenced, SETTINGS)
}

/** A clone of a single branch would never hear of what others have pushed to those of the stages, or of what waits. */
async function fetchingAllBranches(env: Env): Promise<Env> {
  const [start = ''] = (await patternOf()).split('{', 1)
  const hearing = (all: Env, begin: string) =>
    withSettings(all, { 'remote.origin.fetch': `+${localRef(begin)}*:${remoteRef(begin)}*` })
  return [start, PROPOSALS].reduce(hearing, env)
}

async function findGitDir(bin: string, path: string, env: Env): Promise<string | null> {
  const usual = join(path, '.git')
  const found = await stat(usual).catch(() => null)
  if (!found || found.isDirectory()) return found && usual
  // A work tree of a repository that stands elsewhere.
  const { code, stdout } = await run(bin, ['-C', path, 'rev-parse', '--git-dir'], { env, windowsHide: true })
  return code === 0 ? resolve(path, stdout.trim()) : null
}
