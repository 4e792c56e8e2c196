// Hides the secrets in the patches of settings files. Lines that a patch leaves out can tell that a value is a secret, so git has to
// give patches with the whole file. The unchanged lines are taken out again once the secrets are hidden.

import { hideSettings } from './settings-files'

/** More lines than any file has, so that git's patch has the whole file. */
export const ALL_LINES = 10_000_000
/** As many lines as a patch shows above and below a change. */
export const CONTEXT_LINES = 3

/** `section` is the patch of one file, with all lines of the file. */
export function hideSettingsPatch(path: string, section: string): string {
  const lines = section.replace(/\n$/, '').split('\n')
  const headEnd = lines.findIndex(line => line.startsWith('@@ '))
  if (headEnd < 0) return section
  const body = lines.slice(headEnd + 1).map(line => line || ' ')
  return [...lines.slice(0, headEnd), ...hunksOf(hideSides(path, body)), ''].join('\n')
}

/** Hides the secrets in the old and in the new file, each by itself. Mixed lines of both would be no valid settings file. */
function hideSides(path: string, body: readonly string[]): string[] {
  const hidden = [...body]
  for (const otherSide of ['+', '-']) {
    const places = body.flatMap((line, index) =>
      line.startsWith(otherSide) || line.startsWith('\\') ? [] : [index],
    )
    const clean = hideSettings(path, places.map(index => body[index]?.slice(1)).join('\n')).split('\n')
    for (const [cleanIndex, index] of places.entries()) {
      const line = body[index] ?? ''
      if (clean[cleanIndex] !== line.slice(1)) hidden[index] = line.charAt(0) + clean[cleanIndex]
    }
  }
  return hidden
}

/** Leaves only the changes, with a few lines around them, in the form of git's hunks. */
function hunksOf(body: readonly string[]): string[] {
  const nearChanges = new Set<number>()
  for (const [index, line] of body.entries()) {
    if (/^[-+]/.test(line)) {
      for (let near = index - CONTEXT_LINES; near <= index + CONTEXT_LINES; near++) nearChanges.add(near)
    }
  }

  const hunks: string[] = []
  let hunk: string[] = []
  // Line numbers in the old file ("-") and in the new one ("+").
  const nextLine = { '-': 1, '+': 1 }
  const firstLine = { ...nextLine }
  const closeHunk = () => {
    const side = (mark: '-' | '+') => {
      const count = nextLine[mark] - firstLine[mark]
      // Where a side has no lines, git names the line before the change.
      return `${mark}${count ? firstLine[mark] : firstLine[mark] - 1},${count}`
    }
    if (hunk.length) hunks.push([`@@ ${side('-')} ${side('+')} @@`, ...hunk].join('\n'))
    hunk = []
  }

  for (const [index, line] of body.entries()) {
    if (!nearChanges.has(index)) closeHunk()
    else if (!hunk.length) Object.assign(firstLine, nextLine)
    if (nearChanges.has(index)) hunk.push(line)
    if (/^[- ]/.test(line)) nextLine['-']++
    if (/^[+ ]/.test(line)) nextLine['+']++
  }
  closeHunk()
  return hunks
}
