// Finds the links of a repository that lead out of it, as into the user's home folder, or into git's own folder. Agents that
// work there are kept from following them.

import { lstat, readlink, realpath } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import type { Env } from '../../core/platform'
import { run, which } from '../../core/process'
import { safeEnv } from './open'

/** The mode of a symbolic link. */
const LINK = '120000'
const MOST_HOPS = 40

/**
 * The paths of these links in the checkout. Only committed ones count: packages that a tool has installed as links to a
 * store elsewhere have to go on working. Git lists them in milliseconds, where searching the folder would take seconds.
 */
export async function linksOut(checkout: string, env: Env): Promise<string[]> {
  const git = await which('git', env)
  if (!git) return []
  const args = ['-C', checkout, '-c', 'core.fsmonitor=false', 'ls-files', '--stage', '-z']
  const options = { env: safeEnv(env, checkout), windowsHide: true }
  let listed = await run(git, [...args, '--recurse-submodules'], options)
  // An older git can't list the files of submodules along with others.
  if (listed.code !== 0) listed = await run(git, args, options)

  const links = listed.stdout
    .split('\0')
    .filter(entry => entry.startsWith(LINK))
    .map(entry => entry.slice(entry.indexOf('\t') + 1))
  if (!links.length) return []

  const root = await realpath(checkout)
  const leadsOut = await Promise.all(
    links.map(async path => !isWithin(root, await targetOf(join(root, path)))),
  )
  return [...new Set(links.filter((_, index) => leadsOut[index]))]
}

/** Whether the place is below the root, and not in a git folder. */
const isWithin = (root: string, place: string): boolean => {
  const names = relative(root, place).split(sep)
  return (
    resolve(root, ...names) === place && !names.some(name => name === '..' || name.toLowerCase() === '.git')
  )
}

/** Where a path leads, also when nothing is there yet: writing through such a link would make the file. */
async function targetOf(path: string, hops = 0): Promise<string> {
  const real = await realpath(path).catch(() => null)
  if (real) return real
  const folder = dirname(path)
  const place = folder === path ? path : join(await targetOf(folder, hops), basename(path))
  const isLink = (await lstat(place).catch(() => null))?.isSymbolicLink() && hops < MOST_HOPS
  return isLink ? targetOf(resolve(dirname(place), await readlink(place)), hops + 1) : place
}
