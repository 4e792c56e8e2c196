// Gets the patches of many files from git, and takes them apart file by file.

import { literal } from './confine'
import { EXCLUDE_PATHSPECS } from './never-shared'
import type { GitResult } from './read-git'

/** How many characters the paths in one command may have together. Windows allows 32,767 for a whole command. */
const PATHS_LENGTH = 16_000

/** So much stands around each path in the command, as ":(top,literal)" and a space. */
const AROUND_PATH = 20

/** Divides the paths into groups that each fit into one command. */
export function batches(paths: readonly string[]): string[][] {
  const groups: string[][] = []
  // Full from the beginning, so that the first path begins the first group.
  let groupLength = PATHS_LENGTH
  for (const path of paths) {
    const length = path.length + AROUND_PATH
    groupLength += length
    if (groupLength > PATHS_LENGTH) {
      groups.push([])
      groupLength = length
    }
    groups.at(-1)?.push(path)
  }
  return groups
}

export const onlyPaths = (paths: readonly string[]): string[] => [
  '--',
  ...paths.map(literal),
  ...EXCLUDE_PATHSPECS,
]

interface Patches {
  /** The patch of each file, by its path. A file of which only the time has changed has none. */
  sections: Map<string, string>
  isCut: boolean
}

/** `diff` runs `git diff` for the compared versions. Each change comes with as many lines above and below it as `contextLines` says. */
export async function patchesOf(
  paths: readonly string[],
  diff: (...options: string[]) => Promise<GitResult>,
  contextLines: number,
): Promise<Patches> {
  const patch = (some: readonly string[]) => diff('--patch', `-U${contextLines}`, ...onlyPaths(some))
  const sections = new Map<string, string>()
  let isCut = false
  for (const batch of batches(paths)) {
    const { stdout, truncated } = await patch(batch)
    isCut ||= truncated
    const split = splitPatch(stdout, batch)
    for (const [path, section] of split.sections) sections.set(path, section)

    // Git writes names with special characters in quotes, so these patches can't be assigned. Asked for alone, a patch is clear.
    const unclear = split.hasOthers ? batch.filter(path => !sections.has(path)) : []
    for (const path of unclear) {
      const ownPatch = await patch([path])
      isCut ||= ownPatch.truncated
      const text = sectionsIn(ownPatch.stdout).join('')
      if (text) sections.set(path, text)
    }
  }
  return { sections, isCut }
}

function splitPatch(patch: string, paths: readonly string[]) {
  const byHead = new Map(paths.map(path => [`diff --git a/${path} b/${path}`, path]))
  const sections = new Map<string, string>()
  let hasOthers = false
  for (const section of sectionsIn(patch)) {
    const path = byHead.get(section.slice(0, section.indexOf('\n')))
    // A file that was replaced by a link has two patches.
    if (path !== undefined) sections.set(path, (sections.get(path) ?? '') + section)
    else hasOthers = true
  }
  return { sections, hasOthers }
}

/** Divides git's output at the head of each patch. Lines in which git only names the files in conflict are left out. */
const sectionsIn = (patch: string): string[] =>
  `\n${patch}`
    .split('\ndiff --git ')
    .slice(1)
    .map(part => `diff --git ${part.replace(/(?:\n\* Unmerged path [^\n]*)+\n?$/, '').replace(/\n$/, '')}\n`)
