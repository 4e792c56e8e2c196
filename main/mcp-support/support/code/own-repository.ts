// Makes sure that what git would read is the checkout's own. A repository can keep its history in another one, or be no more
// than a link to it, and then git would tell support about that one.

import { lstat, readdir, readFile, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { SupportToolError } from '../tool'
import { isWithin } from './root'

/** Where git follows links, seen from its folder. */
const FOLDERS_WITH_LINKS = [
  '.',
  'objects',
  'objects/info',
  'objects/pack',
  'refs',
  'refs/heads',
  'refs/tags',
  'refs/remotes',
  'logs',
]

/** Gives git's folder. */
export async function ownRepository(root: string): Promise<string> {
  const gitDir = join(root, '.git')
  const stats = await lstat(gitDir).catch(() => null)
  if (!stats) throw new SupportToolError('not_found', 'The project’s checkout is no git repository any more.')
  if (!stats.isDirectory() || (await leadsOutside(gitDir))) {
    const message = 'This repository keeps its history outside the checkout: git isn’t asked about it.'
    throw new SupportToolError('outside_checkout', message)
  }
  return gitDir
}

async function leadsOutside(gitDir: string): Promise<boolean> {
  const otherRepositories = ['commondir', 'objects/info/alternates'].map(name =>
    readFile(join(gitDir, name), 'utf8').catch(() => ''),
  )
  if ((await Promise.all(otherRepositories)).some(text => text.trim())) return true
  const links = await Promise.all(FOLDERS_WITH_LINKS.map(folder => linksIn(join(gitDir, folder))))
  const places = await Promise.all(links.flat().map(link => realpath(link).catch(() => null)))
  return places.some(place => place !== null && !isWithin(gitDir, place))
}

/** Hooks are often shared. None is run here. */
async function linksIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries
    .filter(entry => entry.isSymbolicLink() && entry.name !== 'hooks')
    .map(entry => join(folder, entry.name))
}
