// Makes sure that git only reads the checkout's own repository. A repository can be a link to another one, or take its history from
// there, and then support would see that other one.

import { lstat, readdir, readFile, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { SupportToolError } from '../tool'
import { isWithin } from './root'

/** Folders in which git follows links, as paths within its own folder. */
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

/** Answers the path of git's folder. Throws when git would read anything outside of it. */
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

/** The links in a folder. A link to shared hooks is fine, because no hook is run here. */
async function linksIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries
    .filter(entry => entry.isSymbolicLink() && entry.name !== 'hooks')
    .map(entry => join(folder, entry.name))
}
