// Which packages are installed together with the one above them, as npm, Yarn, Bun and pnpm are told.

import { parse } from 'yaml'
import { literally } from '../../../../common/texts'
import { isObject } from '../../common/text'

/** `pnpm`: the text of its own file for that, which counts in place of the package's. */
export function workspacesOf(pack: Record<string, unknown>, pnpm: string | null): string[] {
  const own = isObject(pack.workspaces) ? pack.workspaces.packages : pack.workspaces
  const named = pnpm === null ? own : packagesIn(pnpm)
  return Array.isArray(named) ? named.filter(pattern => typeof pattern === 'string') : []
}

function packagesIn(pnpm: string): unknown {
  try {
    return parse(pnpm)?.packages
  } catch {
    return null
  }
}

/** Folders that a package names among its dependencies are installed with it, too: "file:./mail" */
export const linkedIn = (dependencies: Record<string, string>): string[] =>
  Object.values(dependencies).flatMap(where => /^(?:file|link|portal):(.+)$/.exec(where)?.[1] ?? [])

/** The last pattern that speaks of it counts. */
export const isInWorkspace = (dir: string, patterns: readonly string[]): boolean =>
  patterns.findLast(pattern => matches(dir, pattern.replace(/^!/, '')))?.startsWith('!') === false

/** "packages/*", "./apps/**", "{apps,libs}/*" */
function matches(dir: string, pattern: string): boolean {
  const parts = pattern.replace(/^\.\//, '').replace(/\/$/, '')
  const text = parts.replace(/\*\*\/?|\*|\{[^{}]*\}|[^\w/]/g, part => {
    if (part.startsWith('**')) return '.*'
    if (part === '*') return '[^/]*'
    if (part.startsWith('{')) return `(?:${part.slice(1, -1).split(',').map(literally).join('|')})`
    return literally(part)
  })
  return new RegExp(`^${text}$`).test(dir)
}
