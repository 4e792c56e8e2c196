/** Names of repositories: comparing and searching them, and making a project's name of one. */
import { capitalized } from '../../../common/texts'
import type { GitHubRepository } from '../../../main/git/github'

const GIT_ENDING = /\.git$/i

/** "acme/field-ops_app" → "Field Ops App" */
export const deriveProjectName = (repositoryName: string) =>
  repositoryName
    .slice(repositoryName.lastIndexOf('/') + 1)
    .replace(GIT_ENDING, '')
    .split(/[-_]/)
    .filter(Boolean)
    .map(capitalized)
    .join(' ')

/** To GitHub, "acme/Shop" and "acme/shop" are the same repository. */
export const isSameRepository = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

/** "https://github.com/acme/field-ops.git" → "Field Ops". The user may still be typing the address. */
export const deriveNameFromUrl = (url: string) =>
  deriveProjectName(url.trim().replace(GIT_ENDING, '').replace(/\/+$/, '').split(/[/:]/).at(-1) ?? '')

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
