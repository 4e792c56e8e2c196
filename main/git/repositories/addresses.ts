// Reading the addresses of repositories.

import { nameSlug } from '../../../common/texts'
import { splitLogin } from '../../core/address-login'
import { GITHUB_HOST } from '../checkout-types'

const NAME = '([\\w.-]+/[\\w.-]+)'
const HOST = GITHUB_HOST.replaceAll('.', '\\.')
const ON_GITHUB = new RegExp(
  `^(?:git@${HOST}:|ssh://git@${HOST}/|https?://(?:[^/@]*@)?${HOST}/)${NAME}$`,
  'i',
)
const SHORT = new RegExp(`^${NAME}$`)

/** "owner/name", when it is one or the address of one on GitHub. */
export function githubRepo(repository: string): string | null {
  const address = repository
    .trim()
    .replace(/\.git$/, '')
    .replace(/\/+$/, '')
  return (SHORT.exec(address) ?? ON_GITHUB.exec(address))?.[1] ?? null
}

export function sameRemote(a: string, b: string): boolean {
  const one = githubRepo(a)
  const other = githubRepo(b)
  if (one || other) return one?.toLowerCase() === other?.toLowerCase()
  return plain(a) === plain(b)
}

const plain = (address: string) =>
  splitLogin(address)
    .address.trim()
    .replace(/\/+$/, '')
    .replace(/\.git$/, '')
    .toLowerCase()

/** What the folder of a clone is called. */
export function repoFolderName(repository: string): string {
  const last = /([^/:]*)$/.exec(repository.trim().replace(/\/+$/, ''))?.[1] ?? ''
  const name = decoded(last)
    .replace(/\.git$/, '')
    .replace(/[^\p{L}\p{M}\p{N}_.-]+/gu, '-')
  // Dots alone lead to another folder.
  return /^\.*$/.test(name) ? 'project' : name
}

const LONGEST_SLUG = 30

/** What is proposed where only small letters, digits and dashes go: the name of a repository or a host. */
export const repoSlug = (repository: string): string =>
  nameSlug(repoFolderName(repository), 'app', LONGEST_SLUG)

function decoded(part: string): string {
  try {
    return decodeURIComponent(part)
  } catch {
    return part
  }
}

/** In lower case; null for a path on this computer. */
export function hostOf(address: string): string | null {
  const [, host] =
    /^(?:[a-z][a-z\d+.-]*:\/\/)?(?:[^/@]*@)?(\[[^\]]+\]|[^/:]+)[:/]/i.exec(address.trim()) ?? []
  return host?.toLowerCase() ?? null
}
