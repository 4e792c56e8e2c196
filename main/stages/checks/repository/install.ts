// Installing the product's own packages: the command for it, when it has to run, and why it failed.

import { appendFile, mkdir, stat, utimes } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { type Env, OS } from '../../../core/platform'
import { type ChildRunResult, firstNonEmpty, redact, run, shortened } from '../../../core/process'
import { packageFolders } from './commands'
import type { RepoFacts } from './records'

type Repo = Pick<RepoFacts, 'root' | 'node'>

/** Each brings the packages of its own workspace, too. */
const installsIn = (repo: RepoFacts): RepoFacts[] =>
  [repo, ...repo.packages].filter(({ node }) => node && !node.isMember)

export async function staleInstalls(repo: RepoFacts): Promise<RepoFacts[]> {
  const stale = await Promise.all(
    installsIn(repo).map(async each => {
      const members = repo.packages.filter(({ dir, node }) => node?.isMember && isInFolder(dir, each))
      return (await installStale(each)) || (await lacksNew(each, members))
    }),
  )
  return installsIn(repo).filter((_, at) => stale[at])
}

export const isInFolder = (dir: string, { dir: above }: Pick<RepoFacts, 'dir'>): boolean =>
  above === '' || dir === above || dir.startsWith(`${above}/`)

/** Null: it has no packages. */
export function installCommand({ node }: Pick<RepoFacts, 'node'>): [string, string[]] | null {
  if (!node) return null
  if (node.pm !== 'npm') return [node.pm, ['install', ...(node.lockfile ? ['--frozen-lockfile'] : [])]]
  return ['npm', [node.lockfile ? 'ci' : 'install', '--no-audit', '--no-fund']]
}

/** In production, package managers leave out the linter, the compiler and the test runner. */
export const installEnv = ({ NODE_ENV, ...env }: Env): Env =>
  NODE_ENV === 'production' ? env : { ...env, NODE_ENV }

/** What the package managers write last: without it an install has been stopped halfway. Bun writes none. */
const MARKERS = ['.package-lock.json', '.modules.yaml', '.yarn-integrity', '.yarn-state.yml']
const SAME_MOMENT_MS = 1000
const GIT_MS = 30_000

export async function installStale({ root, node }: Repo): Promise<boolean> {
  if (!node) return false
  if (!node.isInstalled) return node.hasInstallWork
  if (node.pm === 'bun') return false
  const installed = await installedAt(root)
  if (installed === null) return true
  const locked = node.lockfile && (await changedAt(join(root, node.lockfile)))
  return !!locked && locked - installed > SAME_MOMENT_MS
}

const changedAt = (path: string): Promise<number | null> =>
  stat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => null,
  )

async function installedAt(root: string): Promise<number | null> {
  const markers = await Promise.all(MARKERS.map(name => changedAt(join(root, PACKAGES, name))))
  return markers.find(time => time !== null) ?? null
}

/** Somebody has added a package since, and no lockfile tells of it. */
async function lacksNew(top: RepoFacts, members: readonly RepoFacts[]): Promise<boolean> {
  const installed = await installedAt(top.root)
  for (const place of installed === null ? [] : [top, ...members]) {
    const edited = await changedAt(join(place.root, 'package.json'))
    if (!edited || edited - installed! <= SAME_MOMENT_MS) continue
    for (const name of place.node?.deps ?? []) {
      const found = await Promise.all(packageFolders(place).map(folder => changedAt(join(folder, name))))
      if (found.every(time => time === null)) return true
    }
  }
  return false
}

const PACKAGES = 'node_modules'

/** Where the repository doesn't say so itself, git would take thousands of files for the product's. */
export async function ignorePackagesInGit({ root }: Pick<RepoFacts, 'root'>, env: Env): Promise<void> {
  const git = (...args: string[]) => run('git', args, { cwd: root, env, timeoutMs: GIT_MS })
  if ((await git('check-ignore', '--quiet', `${PACKAGES}/a`)).code === 0) return
  const { code, stdout } = await git('rev-parse', '--git-path', 'info/exclude')
  if (code !== 0) return
  const file = resolve(root, stdout.trim())
  await mkdir(dirname(file), { recursive: true })
  await appendFile(file, `\n${PACKAGES}\n`)
}

/** Where everything was there already, most package managers leave their marker as it was, older than the lockfile. */
export async function markInstalled({ root }: Pick<RepoFacts, 'root'>): Promise<void> {
  const now = new Date()
  for (const name of MARKERS) await utimes(join(root, 'node_modules', name), now, now).catch(() => {})
}

const LONGEST_REASON = 300

/** Each package manager has its own way to put the line that matters among the others. */
const REASONS = [
  /^npm (?:error|ERR!) (?:enoent |notarget )?(?!(?:code|errno|syscall|path|dest) |command failed$|A complete log of this run)(\S.*)/m,
  // pnpm, today and before
  /╰─▶ (.+)/,
  /^[ \t]*ERR_PNPM_\w+ +(\S.*)/m,
  // Yarn 1 and Bun
  /^error:? (.+)/m,
  // Later Yarns warn in the same form, and stop at the error. Only looked for from the start: a log may be long.
  /(?<![\s\S])[\s\S]*^➤ YN(?!0000)\d+: (?:│ )?(.+)/m,
]

/** The registry can't be reached, or doesn't let this computer in: no fault of the product. */
export const isUnreachable = (output: string): boolean =>
  /^npm (?:error|ERR!) code (?:ENOTFOUND|EAI_AGAIN|ECONN\w+|E?TIMEDOUT|ERR_SOCKET_TIMEOUT|ENETUNREACH|EHOSTUNREACH|E40[13]|E5\d\d)\b|ERR_PNPM_(?:META_)?FETCH_(?!404)|trouble with your network|^➤ YN0001: .*RequestError/m.test(
    output,
  )

/** One line for people. */
export function installFailure({
  stdout,
  stderr,
  spawnError,
}: Pick<ChildRunResult, 'stdout' | 'stderr' | 'spawnError'>): string {
  const missing = /^spawn (.+) ENOENT$/.exec(spawnError ?? '')?.[1]
  if (missing) return `${basename(missing)} isn’t installed on ${OS.thisDevice}`
  const output = redact(`${stderr}\n${stdout}`)
  const reason = REASONS.map(pattern => pattern.exec(output)?.[1]).find(Boolean)
  return shortened(firstNonEmpty(reason, output, spawnError) ?? 'it failed', LONGEST_REASON)
}
