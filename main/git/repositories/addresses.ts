// Reading the addresses of repositories.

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
  const [one, other] = [githubRepo(a), githubRepo(b)]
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

/** By which a repository is known where only small letters, digits and dashes go: container names, addresses. */
export function repoSlug(repository: string): string {
  const plain = repoFolderName(repository)
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-+|-+$/g, '')
  return plain.slice(0, LONGEST_SLUG) || 'app'
}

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
