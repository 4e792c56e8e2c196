// Reads addresses of repositories: whose host they name, whether two lead to the same place, and what a clone is called.

import { nameSlug } from '../../../common/texts'
import { splitLogin } from '../../core/address-login'
import { GITHUB_HOST } from '../checkout-types'

/** "owner/name" */
const NAME = '([\\w.-]+/[\\w.-]+)'
const HOST = GITHUB_HOST.replaceAll('.', '\\.')
const ON_GITHUB = new RegExp(
  `^(?:git@${HOST}:|ssh://git@${HOST}/|https?://(?:[^/@]*@)?${HOST}/)${NAME}$`,
  'i',
)
const SHORT = new RegExp(`^${NAME}$`)

/** The "owner/name" of a repository on GitHub, from its address or that name itself. Null: it is elsewhere. */
export function githubRepo(repository: string): string | null {
  const address = repository
    .trim()
    .replace(/\.git$/, '')
    .replace(/\/+$/, '')
  return (SHORT.exec(address) ?? ON_GITHUB.exec(address))?.[1] ?? null
}

/** Whether two addresses lead to the same repository, be it over https or ssh. */
export function sameRemote(one: string, other: string): boolean {
  const oneOnGithub = githubRepo(one)
  const otherOnGithub = githubRepo(other)
  if (oneOnGithub || otherOnGithub) return oneOnGithub?.toLowerCase() === otherOnGithub?.toLowerCase()
  return normalized(one) === normalized(other)
}

const normalized = (address: string) =>
  splitLogin(address)
    .address.trim()
    .replace(/\/+$/, '')
    .replace(/\.git$/, '')
    .toLowerCase()

/** The name for the folder of a clone. */
export function repoFolderName(repository: string): string {
  const last = /([^/:]*)$/.exec(repository.trim().replace(/\/+$/, ''))?.[1] ?? ''
  const name = decodePart(last)
    .replace(/\.git$/, '')
    .replace(/[^\p{L}\p{M}\p{N}_.-]+/gu, '-')
  // "." and ".." would be other folders.
  return /^\.*$/.test(name) ? 'project' : name
}

const LONGEST_SLUG = 30

/** The repository's name in small letters, digits and dashes, as a proposal for the name of a new repository or host. */
export const repoSlug = (repository: string): string =>
  nameSlug(repoFolderName(repository), 'app', LONGEST_SLUG)

/** Takes "%20" and the like for what they stand for. A part that isn't encoded properly stays as it is. */
function decodePart(part: string): string {
  try {
    return decodeURIComponent(part)
  } catch {
    return part
  }
}

/** The host that an address names, in lower case. Null: it is a path on this computer. */
export function hostOf(address: string): string | null {
  const [, host] =
    /^(?:[a-z][a-z\d+.-]*:\/\/)?(?:[^/@]*@)?(\[[^\]]+\]|[^/:]+)[:/]/i.exec(address.trim()) ?? []
  return host?.toLowerCase() ?? null
}
