// Opens a checkout for one job: the git program, and an environment in which it reaches the remote, never asks anybody
// anything and can't end up in another repository.

import { readFileSync, statSync } from 'node:fs'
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

/**
 * Git sets these for the programs that it starts. When it has started this application, they would lead to another
 * repository.
 */
const OTHER_REPOSITORY =
  /^GIT_(?:DIR|WORK_TREE|INDEX_FILE|COMMON_DIR|PREFIX|NAMESPACE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES)$/

/** Addresses that git reaches over ssh, as "ssh://…" or "git@host:…". */
const OVER_SSH = /^(?:ssh:\/\/|[^/:]+:(?!\/\/))/i

/** Nobody is there to answer, so git and its helpers mustn't ask. */
const NO_QUESTIONS: Env = {
  GIT_TERMINAL_PROMPT: '0',
  GIT_ASKPASS: '',
  SSH_ASKPASS_REQUIRE: 'never',
  GCM_INTERACTIVE: 'never',
  // The application reads git's messages, so they have to be in English.
  LANGUAGE: 'en',
}

/** An ssh command that asks nothing. Which hosts it trusts stays as the user has set it. */
export const withoutQuestions = (ssh: string): string => `${ssh} -o BatchMode=yes`

/** Git's settings for all commands of the application. */
const SETTINGS = {
  // To sign, git would ask for a passphrase.
  'commit.gpgSign': 'false',
  'push.gpgSign': 'false',
  'log.showSignature': 'false',
  // Messages keep their lines that begin with "#".
  'commit.cleanup': 'whitespace',
  // Else switching branches would throw away changes in submodules.
  'submodule.recurse': 'false',
  // `withLocalChanges` looks after local changes: git's own way leaves conflicts in them.
  'merge.autoStash': 'false',
  // Else git refuses documents whose line ends it would change in the folder.
  'core.safecrlf': 'false',
  // A power cut would leave empty files where commits are, and the checkout broken for good.
  'core.fsync': 'all',
  'core.fsyncMethod': 'batch',
  // Windows refuses paths of more than 260 characters otherwise.
  'core.longpaths': 'true',
}

/** `callerEnv` is used in place of the environment of the user's shell. */
export async function open({ path, display }: Checkout, callerEnv?: Env): Promise<CheckoutHandle> {
  const userEnv = callerEnv ?? (await getShellEnv())
  const program = await gitProgram(userEnv)
  if (!program.ok) throw new GitError(program.error.message)
  const bin = program.data
  const env = safeEnv(userEnv, path)

  const gitDir = await findGitDir(bin, path, env)
  if (!gitDir) throw new GitError(`There is no repository in ${display} anymore: it was moved or deleted.`)
  const shared = await readFile(join(gitDir, 'commondir'), 'utf8').catch(() => '')
  const commonDir = resolve(gitDir, shared.trim())

  const settings = () => settingsIn({ bin, dir: path, gitDir, commonDir, env })
  const { origin, values } = await settings().catch(error => {
    throw new GitError(`git can’t work in ${display}: ${messageOf(error)}`)
  })

  // The repository's settings may name an ssh command, with a key of its own for instance.
  const needsSsh = origin && OVER_SSH.test(origin) && !env.GIT_SSH_COMMAND
  const sshCommand = needsSsh && values.get('core.sshcommand')?.at(-1)
  const sshEnv = sshCommand ? { ...env, GIT_SSH_COMMAND: withoutQuestions(sshCommand) } : env
  const remoteReadyEnv = origin ? await fetchingAllBranches(sshEnv) : sshEnv
  return {
    bin,
    dir: path,
    display,
    gitDir,
    commonDir,
    settings,
    notices: [],
    sparse: await exists(join(gitDir, 'info', 'sparse-checkout')),
    env: await repositories().remoteEnv(origin ?? '', remoteReadyEnv),
    remote: await repositories().remoteSettings(origin ?? ''),
    github: origin && repositories().githubRepo(origin),
  }
}

/** "owner/name" of a repository on GitHub. */
export const githubOf = async (checkout: Checkout): Promise<string | null> => (await open(checkout)).github

/**
 * An environment in which git works in the repository at this path and no other, asks nothing, and has the
 * application's settings.
 */
export function safeEnv(env: Env, path: string): Env {
  const variables = Object.entries(env).filter(([name]) => !OTHER_REPOSITORY.test(name))
  // Git would else look for a repository in the folders above, and the user's home may be one.
  const fenced = { ...Object.fromEntries(variables), ...NO_QUESTIONS, GIT_CEILING_DIRECTORIES: dirname(path) }
  return withSettings(fenced, SETTINGS)
}

/** Has git fetch the branches of stages and pull requests also in a clone that was made of a single branch. */
async function fetchingAllBranches(env: Env): Promise<Env> {
  const [stagePrefix = ''] = (await patternOf()).split('{', 1)
  const fetching = (base: Env, prefix: string) =>
    withSettings(base, { 'remote.origin.fetch': `+${localRef(prefix)}*:${remoteRef(prefix)}*` })
  return fetching(fetching(env, stagePrefix), PROPOSALS)
}

/** Git's own folder of a checkout, found without starting git. Null: there is no repository. */
export function gitDirOf(checkout: string): string | null {
  const usualPlace = join(checkout, '.git')
  const stats = statSync(usualPlace, { throwIfNoEntry: false })
  if (!stats || stats.isDirectory()) return stats ? usualPlace : null
  // A further work tree of a repository elsewhere has a file that names the place: "gitdir: /home/ines/shop/.git/worktrees/b"
  const [, place] = /^gitdir: (.+)$/m.exec(readFileSync(usualPlace, 'utf8')) ?? []
  return place ? resolve(checkout, place.trim()) : null
}

/** Git's own folder of a checkout. Null: there is no repository. */
async function findGitDir(bin: string, path: string, env: Env): Promise<string | null> {
  const usualPlace = join(path, '.git')
  const stats = await stat(usualPlace).catch(() => null)
  if (!stats) return null
  if (stats.isDirectory()) return usualPlace
  // A file: this is a further work tree of a repository elsewhere.
  const { code, stdout } = await run(bin, ['-C', path, 'rev-parse', '--git-dir'], { env, windowsHide: true })
  return code === 0 ? resolve(path, stdout.trim()) : null
}
