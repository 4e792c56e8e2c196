/** Repositories by their addresses and names. */
import type { GitHubRepository } from '../../../main/git/github'

const SCP_FORM = /^((?:[\w.-]+@)?)([\w.-]+):(?!\/)(.+)$/
const SCHEMES: ReadonlySet<string> = new Set(['http:', 'https:', 'ssh:', 'git:'])
const NO_ADDRESS = { protocol: '', hostname: '', pathname: '' }
const GIT_END = /\.git$/i

export interface ParsedGitUrl {
  /** What is stored. */
  url: string
  /** Its last two pieces, "owner/repository". */
  name: string
}

export function parseGitUrl(text: string): ParsedGitUrl | null {
  const url = text
    .trim()
    .replace(/\/+$/, '')
    .replace(SCP_FORM, (_, user, host, path) => `ssh://${user}${host}/${path}`)
  const { protocol, hostname, pathname } = URL.canParse(url) ? new URL(url) : NO_ADDRESS
  if (!hostname || !SCHEMES.has(protocol)) return null
  const pieces = pathname.replace(GIT_END, '').split('/').filter(Boolean)
  return pieces.length < 2 ? null : { url, name: pieces.slice(-2).join('/') }
}

/** "acme/field-ops_app" → "Field Ops App" */
export const deriveProjectName = (repositoryName: string) =>
  repositoryName
    .slice(repositoryName.lastIndexOf('/') + 1)
    .replace(GIT_END, '')
    .split(/[-_]/)
    .filter(Boolean)
    .map(word => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ')

/** GitHub tells no "Shop" from a "shop". */
export const sameRepository = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

/** Also of an address that isn't whole yet. */
export const deriveNameFromUrl = (url: string) =>
  deriveProjectName(url.trim().replace(GIT_END, '').replace(/\/+$/, '').split(/[/:]/).at(-1) ?? '')

export function matchesQuery(
  { name, description }: Pick<GitHubRepository, 'name' | 'description'>,
  query: string,
): boolean {
  const text = `${name} ${description ?? ''}`.toLowerCase()
  return query
    .toLowerCase()
    .split(/\s+/)
    .every(word => text.includes(word))
}
