// Installing the product's own packages: the command for it, when it has to run, and why it failed.

import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Env } from '../../../core/platform'
import { type ChildRunResult, firstNonEmpty, redact } from '../../../core/process'
import { clip } from '../findings/words'
import type { RepoFacts } from './records'

type Repo = Pick<RepoFacts, 'root' | 'node'>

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

export async function installStale({ root, node }: Repo): Promise<boolean> {
  if (!node) return false
  if (!node.installed) return node.installs
  if (node.pm === 'bun') return false
  const changed = (path: string) =>
    stat(join(root, path)).then(
      ({ mtimeMs }) => mtimeMs,
      () => null,
    )
  const markers = await Promise.all(MARKERS.map(name => changed(`node_modules/${name}`)))
  const installed = markers.find(time => time !== null)
  if (installed === undefined) return true
  const locked = node.lockfile && (await changed(node.lockfile))
  return !!locked && locked - installed! > SAME_MOMENT_MS
}

const LONGEST_REASON = 300
/** npm's own marks, and those of its lines that only matter to whoever debugs it. */
const MARK = /^npm (?:error|ERR!) ?/
const SAYS_NOTHING =
  /^(?:(?:code|errno|syscall|path|dest|command)\s|A complete log of this run|command failed$)/

/** One line for people. */
export function installFailure({
  stdout,
  stderr,
  spawnError,
}: Pick<ChildRunResult, 'stdout' | 'stderr' | 'spawnError'>): string {
  const lines = `${stderr}\n${stdout}`.split('\n').map(line => line.trim())
  const errors = lines.filter(line => MARK.test(line)).map(line => line.replace(MARK, ''))
  const why = firstNonEmpty(
    errors.find(line => line && !SAYS_NOTHING.test(line)),
    ...lines,
    spawnError,
  )
  return clip(redact(why ?? 'it failed'), LONGEST_REASON)
}
