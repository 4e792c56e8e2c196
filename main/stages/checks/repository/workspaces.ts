// Finds out which packages belong to a workspace, and so are installed together with the package above them. npm, Yarn, Bun and pnpm each
// have settings for that.

import { parse } from 'yaml'
import { literally } from '../../../../common/texts'
import { isObject } from '../../common/text'

/**
 * The patterns for the folders of a workspace: "packages/*". `packageJson` is the content of that file, and `pnpmSettings` the text of
 * pnpm-workspace.yaml, which goes before it.
 */
export function workspacesOf(packageJson: Record<string, unknown>, pnpmSettings: string | null): string[] {
  const { workspaces } = packageJson
  const listed = isObject(workspaces) ? workspaces.packages : workspaces
  const patterns = pnpmSettings === null ? listed : patternsIn(pnpmSettings)
  return Array.isArray(patterns) ? patterns.filter(pattern => typeof pattern === 'string') : []
}

function patternsIn(pnpmSettings: string): unknown {
  try {
    return parse(pnpmSettings)?.packages
  } catch {
    return null
  }
}

/** Folders that are named as dependencies are installed together with the package, too: "file:./mail" */
export const linkedIn = (dependencies: Record<string, string>): string[] =>
  Object.values(dependencies).flatMap(version => /^(?:file|link|portal):(.+)$/.exec(version)?.[1] ?? [])

/** Whether a folder fits the patterns. One with "!" excludes folders. The last one that fits counts. */
export const isInWorkspace = (dir: string, patterns: readonly string[]): boolean =>
  patterns.findLast(pattern => matches(dir, pattern.replace(/^!/, '')))?.startsWith('!') === false

/** Patterns look like "packages/*", "./apps/**" or "{apps,libs}/*". */
function matches(dir: string, pattern: string): boolean {
  const trimmed = pattern.replace(/^\.\//, '').replace(/\/$/, '')
  const expression = trimmed.replace(/\*\*\/?|\*|\{[^{}]*\}|[^\w/]/g, part => {
    if (part.startsWith('**')) return '.*'
    if (part === '*') return '[^/]*'
    if (part.startsWith('{')) return `(?:${part.slice(1, -1).split(',').map(literally).join('|')})`
    return literally(part)
  })
  return new RegExp(`^${expression}$`).test(dir)
}
