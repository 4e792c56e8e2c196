/** Repositories by their addresses and names. */
import { capitalized } from '../../../common/texts'
import type { GitHubRepository } from '../../../main/git/github'

const GIT_END = /\.git$/i

/** "acme/field-ops_app" → "Field Ops App" */
export const deriveProjectName = (repositoryName: string) =>
  repositoryName
    .slice(repositoryName.lastIndexOf('/') + 1)
    .replace(GIT_END, '')
    .split(/[-_]/)
    .filter(Boolean)
    .map(capitalized)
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
