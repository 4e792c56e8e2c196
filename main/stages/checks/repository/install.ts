// Knows how a product's packages are installed: by which command, when that has to run again, and why it has failed.

import { appendFile, mkdir, stat, utimes } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { type Env, OS } from '../../../core/platform'
import { type ChildRunResult, firstNonEmpty, redact, run, shortened } from '../../../core/process'
import { packageFolders } from './commands'
import type { RepoFacts } from './records'

type Repo = Pick<RepoFacts, 'root' | 'node'>

/** The folders where an install has to run. Each brings the dependencies of its whole workspace. */
const installFolders = (repo: RepoFacts): RepoFacts[] =>
  [repo, ...repo.packages].filter(({ node }) => node && !node.isMember)

/** The folders where packages are missing or outdated. */
export async function staleInstalls(repo: RepoFacts): Promise<RepoFacts[]> {
  const folders = installFolders(repo)
  const staleness = await Promise.all(
    folders.map(async folder => {
      const members = repo.packages.filter(({ dir, node }) => node?.isMember && isInFolder(dir, folder))
      return (await installStale(folder)) || (await lacksNewDependency(folder, members))
    }),
  )
  return folders.filter((_, index) => staleness[index])
}

/** Whether a path in the checkout is the other one's folder, or below it. */
export const isInFolder = (dir: string, { dir: above }: Pick<RepoFacts, 'dir'>): boolean =>
  above === '' || dir === above || dir.startsWith(`${above}/`)

/** Null: the repository has no package.json. */
export function installCommand({ node }: Pick<RepoFacts, 'node'>): [program: string, args: string[]] | null {
  if (!node) return null
  if (node.pm !== 'npm') return [node.pm, ['install', ...(node.lockfile ? ['--frozen-lockfile'] : [])]]
  return ['npm', [node.lockfile ? 'ci' : 'install', '--no-audit', '--no-fund']]
}

/** With "production", package managers would leave out the linter, the compiler and the test runner. */
export const installEnv = ({ NODE_ENV, ...env }: Env): Env =>
  NODE_ENV === 'production' ? env : { ...env, NODE_ENV }

/**
 * Files in node_modules that the package managers write at the end of an install. Without one, an install was stopped halfway. Bun writes
 * none.
 */
const MARKERS = ['.package-lock.json', '.modules.yaml', '.yarn-integrity', '.yarn-state.yml']
/** Files that an install has written together may differ by this much. */
const SAME_MOMENT_MS = 1000
const GIT_MS = 30_000

/** Whether the packages are missing, or the lockfile has changed since they were installed. */
export async function installStale({ root, node }: Repo): Promise<boolean> {
  if (!node) return false
  if (!node.isInstalled) return node.hasInstallWork
  if (node.pm === 'bun') return false
  const installTime = await installedAt(root)
  if (installTime === null) return true
  const lockfileTime = node.lockfile && (await changedAt(join(root, node.lockfile)))
  return !!lockfileTime && lockfileTime - installTime > SAME_MOMENT_MS
}

/** When a file was changed, in milliseconds. Null: there is none. */
const changedAt = (path: string): Promise<number | null> =>
  stat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => null,
  )

/** When the packages were last installed, in milliseconds. Null: no install has come to its end. */
async function installedAt(root: string): Promise<number | null> {
  const markers = await Promise.all(MARKERS.map(name => changedAt(join(root, PACKAGES, name))))
  return markers.find(time => time !== null) ?? null
}

/** Whether a package.json names a dependency that isn't installed. Somebody may have added it, and not changed the lockfile. */
async function lacksNewDependency(top: RepoFacts, members: readonly RepoFacts[]): Promise<boolean> {
  const installTime = await installedAt(top.root)
  if (installTime === null) return false
  for (const part of [top, ...members]) {
    const editTime = await changedAt(join(part.root, 'package.json'))
    if (!editTime || editTime - installTime <= SAME_MOMENT_MS) continue
    for (const name of part.node?.deps ?? []) {
      const times = await Promise.all(packageFolders(part).map(folder => changedAt(join(folder, name))))
      if (times.every(time => time === null)) return true
    }
  }
  return false
}

const PACKAGES = 'node_modules'

/**
 * Has git ignore the installed packages, where the repository's .gitignore doesn't. Otherwise an approval would commit thousands of files. The
 * entry is in git's own folder, so nothing in the repository changes.
 */
export async function ignorePackagesInGit({ root }: Pick<RepoFacts, 'root'>, env: Env): Promise<void> {
  const git = (...args: string[]) => run('git', args, { cwd: root, env, timeoutMs: GIT_MS })
  if ((await git('check-ignore', '--quiet', `${PACKAGES}/a`)).code === 0) return
  const { code, stdout } = await git('rev-parse', '--git-path', 'info/exclude')
  if (code !== 0) return
  const excludeFile = resolve(root, stdout.trim())
  await mkdir(dirname(excludeFile), { recursive: true })
  await appendFile(excludeFile, `\n${PACKAGES}\n`)
}

/** Dates the markers. When nothing was missing, most package managers leave them as they were, which may be older than the lockfile. */
export async function markInstalled({ root }: Pick<RepoFacts, 'root'>): Promise<void> {
  const now = new Date()
  for (const name of MARKERS) await utimes(join(root, 'node_modules', name), now, now).catch(() => {})
}

const LONGEST_REASON = 300

/** Finds the line that says why an install has failed. Each package manager has its own form. */
const REASONS = [
  /^npm (?:error|ERR!) (?:enoent |notarget )?(?!(?:code|errno|syscall|path|dest) |command failed$|A complete log of this run)(\S.*)/m,
  // pnpm, in newer and in older versions
  /╰─▶ (.+)/,
  /^[ \t]*ERR_PNPM_\w+ +(\S.*)/m,
  // Yarn 1 and Bun
  /^error:? (.+)/m,
  // Yarn since version 2. Warnings have the same form, so the last such line counts. The pattern only begins at the start of the log,
  // since it would be slow otherwise.
  /(?<![\s\S])[\s\S]*^➤ YN(?!0000)\d+: (?:│ )?(.+)/m,
]

/** Whether the registry can't be reached, or has refused this computer. That isn't the product's fault. */
export const isUnreachable = (output: string): boolean =>
  /^npm (?:error|ERR!) code (?:ENOTFOUND|EAI_AGAIN|ECONN\w+|E?TIMEDOUT|ERR_SOCKET_TIMEOUT|ENETUNREACH|EHOSTUNREACH|E40[13]|E5\d\d)\b|ERR_PNPM_(?:META_)?FETCH_(?!404)|trouble with your network|^➤ YN0001: .*RequestError/m.test(
    output,
  )

/** Why an install has failed, in one line for people. */
export function installFailure({
  stdout,
  stderr,
  spawnError,
}: Pick<ChildRunResult, 'stdout' | 'stderr' | 'spawnError'>): string {
  const missingProgram = /^spawn (.+) ENOENT$/.exec(spawnError ?? '')?.[1]
  if (missingProgram) return `${basename(missingProgram)} isn’t installed on ${OS.thisDevice}`
  const output = redact(`${stderr}\n${stdout}`)
  const reason = REASONS.map(pattern => pattern.exec(output)?.[1]).find(Boolean)
  return shortened(firstNonEmpty(reason, output, spawnError) ?? 'it failed', LONGEST_REASON)
}
