/** Reads a patch, as `git diff` prints it, into lines with their kinds. */

export interface PatchLine {
  /** "place" is a line that tells where the following ones stand: "@@ -3,7 +3,8 @@" */
  kind: 'added' | 'removed' | 'place' | 'same'
  text: string
}

const KIND: Partial<Record<string, PatchLine['kind']>> = { '+': 'added', '-': 'removed', '@': 'place' }

/** The names of the files, which stand before the first place, are left out. Empty when nothing differs. */
export function patchLines(patch: string): PatchLine[] {
  const lines = patch.split('\n')
  if (lines.at(-1) === '') lines.pop()
  const firstPlace = lines.findIndex(line => line.startsWith('@@'))
  if (firstPlace < 0) return []

  const patchLines = lines
    .slice(firstPlace)
    .map((text): PatchLine => ({ kind: KIND[text[0] ?? ''] ?? 'same', text }))
  const hasChanges = patchLines.some(({ kind }) => kind === 'added' || kind === 'removed')
  return hasChanges ? patchLines : []
}
