// What git's settings say in a checkout. Each job needs several of them, and one look brings them all.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Env } from '../../core/platform'
import { run } from '../../core/process'
import { GitError } from './git-error'
import { originOf } from './origin-of'
import { whyFailed } from './why'

export interface Settings {
  /** By their names as git lists them, a list for those that were set several times: the last one counts. */
  values: ReadonlyMap<string, readonly string[]>
  /** The names of those that the repository itself has. */
  ownNames: readonly string[]
  /** The remote's address; null when there is none. */
  origin: string | null
}

const TIMEOUT_MS = 10_000

interface Place {
  bin: string
  dir: string
  gitDir: string
  commonDir: string
  env: Env
}

/** What the repository's own files say counts at once, the user's own settings soon. */
const CACHED_MS = 10_000
const settingsCache = new Map<string, { from: string; at: number; settings: Settings }>()

const INCLUDED = /^include(?:if)?\./

/** Throws when git can't work there at all. */
export async function settingsIn(place: Place): Promise<Settings> {
  const source = await sourcesOf(place)
  const cached = settingsCache.get(place.commonDir)
  if (cached?.from === source && performance.now() - cached.at < CACHED_MS) return cached.settings
  const at = performance.now()
  const settings = await readSettings(place)
  // Other files may change unseen.
  if (settings.ownNames.some(name => INCLUDED.test(name))) settingsCache.delete(place.commonDir)
  else settingsCache.set(place.commonDir, { from: source, at, settings })
  return settings
}

async function sourcesOf({ gitDir, commonDir, env }: Place): Promise<string> {
  const files = [join(commonDir, 'config'), join(gitDir, 'config.worktree')]
  const texts = await Promise.all(files.map(file => readFile(file, 'utf8').catch(() => '')))
  const gitVariables = Object.entries(env).filter(
    ([name]) => name.startsWith('GIT_CONFIG_') || name === 'HOME',
  )
  return JSON.stringify([texts, gitVariables])
}

async function readSettings({ bin, dir, env }: Place): Promise<Settings> {
  const options = { env, timeoutMs: TIMEOUT_MS, windowsHide: true, isPrivate: true }
  const list = (...more: string[]) => run(bin, ['-C', dir, 'config', '--list', '-z', ...more], options)
  let listed = await list('--show-scope')
  // An older git, which doesn't say whose they are.
  if (listed.code === 129) {
    listed = await list()
    listed.stdout = listed.stdout.replace(/[^\0]+\0/g, '\0$&')
  }
  if (listed.code !== 0) throw new GitError(whyFailed(listed))
  const values = new Map<string, string[]>()
  const own: string[] = []
  for (const [, scope = '', name = '', value = ''] of listed.stdout.matchAll(
    /([^\0]*)\0([^\0\n]*)\n?([^\0]*)\0/g,
  )) {
    values.set(name, [...(values.get(name) ?? []), value])
    if (scope === 'local' || scope === 'worktree') own.push(name)
  }
  const isRewritten = [...values.keys()].some(name => /^url\..*\.insteadof$/s.test(name))
  const [url] = values.get('remote.origin.url') ?? []
  return { values, ownNames: own, origin: isRewritten || !url ? await originOf(dir, env) : url }
}
