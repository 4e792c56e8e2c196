/** What changed between two versions of a text, line by line. */

export interface PatchLine {
  kind: 'added' | 'removed' | 'place' | 'same'
  text: string
}

const KIND: Partial<Record<string, PatchLine['kind']>> = { '+': 'added', '-': 'removed', '@': 'place' }

/** Without the names of the files, which stand before the first place; empty when nothing differs. */
export function patchLines(patch: string): PatchLine[] {
  const lines = patch.split('\n')
  if (lines.at(-1) === '') lines.pop()
  const first = lines.findIndex(line => line.startsWith('@@'))
  if (first < 0) return []
  const shown = lines.slice(first).map(text => ({ kind: KIND[text[0] ?? ''] ?? 'same', text }) as const)
  return shown.some(({ kind }) => kind === 'added' || kind === 'removed') ? shown : []
}
