// The lines of a check's terminal: how they are coloured, cut off, and limited in number.

import type { TrackerLine } from '../../../../common/agent-lines'
import { shortened } from '../../../core/process'
import { clock } from '../../common/text'
import type { LineLevel, OutputLine } from '../records'

/** In characters. */
const LONGEST_LINE = 400
export const MAX_LINES = 2000

/** How lines of an agent's turn are shown, by their kind. */
export const LEVEL_OF: Record<TrackerLine['kind'], LineLevel> = {
  tool: 'cmd',
  add: 'ok',
  ok: 'ok',
  err: 'error',
  text: 'info',
  info: 'info',
}

const LEVELS: readonly [LineLevel, RegExp][] = [
  ['error', /\b(?:ERROR|FAIL|FAILED|FAILURE|FATAL)\b|(?<!\S)ERR!(?!\S)|[✗✖]|^\s*[×✕]|error(?: TS\d+)?:/i],
  ['warn', /\b(?:WARN|WARNING)\b|⚠/i],
  ['ok', /[✓✔]|\b(?:PASS|PASSED|SUCCESS|SUCCESSFUL|OK)\b/],
]

/** Guesses from its words whether a line tells of an error, a warning or a success. */
export const classify = (text: string): LineLevel =>
  LEVELS.find(([, pattern]) => pattern.test(text))?.[0] ?? 'info'

/** Vitest draws horizontal lines with a character that few fonts have. */
const drawable = (text: string) => text.replaceAll('⎯', '─')

/** Adds a line with the current time. The oldest lines make room for new ones. */
export function addLine(lines: OutputLine[], text: string, level: LineLevel = 'info'): void {
  lines.push({ t: clock(), level, text: drawable(shortened(text, LONGEST_LINE)) })
  if (lines.length > MAX_LINES) lines.splice(0, lines.length - MAX_LINES)
}
