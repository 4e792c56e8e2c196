// Reads all of git's settings in a checkout at once, since each job needs several of them.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Env } from '../../core/platform'
import { run } from '../../core/process'
import { GitError } from './git-error'
import { originOf } from './origin-of'
import { why } from './why'

export interface Settings {
  /** All values of a setting, by its name as git lists it. The last one counts. */
  values: ReadonlyMap<string, readonly string[]>
  /** Names of the settings that come from the repository's own files. */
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

/** A change in the repository's files is noticed at once, one in the user's own settings after this time. */
const CACHED_MS = 10_000
/** By `commonDir`. `source` is what `sourcesOf` gave, `at` is when the settings were read. */
const settingsCache = new Map<string, { source: string; at: number; settings: Settings }>()

/** Settings that name another file with settings. */
const INCLUDED = /^include(?:if)?\./

/** Throws when git can't work in the folder at all. */
export async function settingsIn(place: Place): Promise<Settings> {
  const source = await sourcesOf(place)
  const cached = settingsCache.get(place.commonDir)
  if (cached?.source === source && performance.now() - cached.at < CACHED_MS) return cached.settings
  const readAt = performance.now()
  const settings = await readSettings(place)
  // A change in an included file wouldn't be noticed.
  if (settings.ownNames.some(name => INCLUDED.test(name))) settingsCache.delete(place.commonDir)
  else settingsCache.set(place.commonDir, { source, at: readAt, settings })
  return settings
}

/** The repository's settings files and the environment that git's settings depend on, to notice a change. */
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
  const listSettings = (...more: string[]) =>
    run(bin, ['-C', dir, 'config', '--list', '-z', ...more], options)
  let listed = await listSettings('--show-scope')
  // An older git has no `--show-scope`. Its output gets the same form, with an empty scope.
  if (listed.code === 129) {
    listed = await listSettings()
    listed.stdout = listed.stdout.replace(/[^\0]+\0/g, '\0$&')
  }
  if (listed.code !== 0) throw new GitError(why(listed))
  const values = new Map<string, string[]>()
  const ownNames: string[] = []
  for (const [, scope = '', name = '', value = ''] of listed.stdout.matchAll(
    /([^\0]*)\0([^\0\n]*)\n?([^\0]*)\0/g,
  )) {
    values.set(name, [...(values.get(name) ?? []), value])
    if (scope === 'local' || scope === 'worktree') ownNames.push(name)
  }

  // The user may have git use another address than the one that is set.
  const isRewritten = [...values.keys()].some(name => /^url\..*\.insteadof$/s.test(name))
  const [url] = values.get('remote.origin.url') ?? []
  return { values, ownNames, origin: isRewritten || !url ? await originOf(dir, env) : url }
}
