// The patches of settings files. What is a secret there is told by lines that a patch leaves out, so git gives all of the file, and the
// rest is taken away once the secrets are hidden.

import { hideSettings } from './settings-files'

/** For git: more lines than any file has. */
export const ALL_LINES = 10_000_000
/** As many lines as a patch shows above and below a change. */
export const CONTEXT_LINES = 3

/** `section`: the patch of one file, with all its lines. */
export function hideSettingsPatch(path: string, section: string): string {
  const lines = section.replace(/\n$/, '').split('\n')
  const at = lines.findIndex(line => line.startsWith('@@ '))
  if (at < 0) return section
  const body = lines.slice(at + 1).map(line => line || ' ')
  return [...lines.slice(0, at), ...hunksOf(hideSides(path, body)), ''].join('\n')
}

/** The file before and after, each for itself: side by side they would tell of each other's values. */
function hideSides(path: string, body: readonly string[]): string[] {
  const hidden = [...body]
  for (const otherSide of ['+', '-']) {
    const places = body.flatMap((line, at) =>
      line.startsWith(otherSide) || line.startsWith('\\') ? [] : [at],
    )
    const clean = hideSettings(path, places.map(at => body[at]?.slice(1)).join('\n')).split('\n')
    for (const [index, at] of places.entries()) {
      const line = body[at] ?? ''
      if (clean[index] !== line.slice(1)) hidden[at] = line.charAt(0) + clean[index]
    }
  }
  return hidden
}

/** The changes, and a few lines around them. */
function hunksOf(body: readonly string[]): string[] {
  const nearChanges = new Set<number>()
  for (const [at, line] of body.entries()) {
    if (/^[-+]/.test(line)) {
      for (let each = at - CONTEXT_LINES; each <= at + CONTEXT_LINES; each++) nearChanges.add(each)
    }
  }
  const hunks: string[] = []
  let hunk: string[] = []
  const nextLine = { '-': 1, '+': 1 }
  const firstLine = { ...nextLine }
  const closeHunk = () => {
    const side = (mark: '-' | '+') => {
      const count = nextLine[mark] - firstLine[mark]
      return `${mark}${count ? firstLine[mark] : firstLine[mark] - 1},${count}`
    }
    if (hunk.length) hunks.push([`@@ ${side('-')} ${side('+')} @@`, ...hunk].join('\n'))
    hunk = []
  }
  for (const [at, line] of body.entries()) {
    if (!nearChanges.has(at)) closeHunk()
    else if (!hunk.length) Object.assign(firstLine, nextLine)
    if (nearChanges.has(at)) hunk.push(line)
    if (/^[- ]/.test(line)) nextLine['-']++
    if (/^[+ ]/.test(line)) nextLine['+']++
  }
  closeHunk()
  return hunks
}
