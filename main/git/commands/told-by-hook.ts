import { stripVTControlCharacters } from 'node:util'
import { type ChildRunResult, redact } from '../../core/process'

/** In characters: enough for the first problems that a linter names, with their places. */
const LONGEST = 300

/** Git says it behind a refused merge, which isn't in the user's folder. */
const GITS_OWN_LINE = /^Not committing merge; use 'git commit' to complete the merge.*$/m

/**
 * What one of the repository's own programs has said when it refused something. Unlike git's failures, that has no line that says
 * most: a linter names the file first, then what is wrong in it, and at last how much.
 */
export function toldByHook({ stdout, stderr }: Pick<ChildRunResult, 'stdout' | 'stderr'>): string {
  const output = redact(stripVTControlCharacters(`${stderr}\n${stdout}`)).replace(GITS_OWN_LINE, '')
  const text = output.replace(/\s+/g, ' ').trim()
  const told = text.length > LONGEST ? `${text.slice(0, LONGEST).trimEnd()}…` : text
  return told.replace(/\.$/, '') || 'it doesn’t say why'
}
