// Finds the few lines that tell why a check has failed: in its job's log, or in what the check says about itself.

import { stripVTControlCharacters } from 'node:util'
import type { TrackerLine } from '../../../../common/agent-lines'
import { redact, shortened } from '../../../core/process'
import { github } from '../../../git'

/** In characters, of a line that is shown. */
const LONGEST_LINE = 160
const BODY_LINES = 6

/**
 * So many characters of each line are read. Some logs have whole programs in one line, and a failure shows at its beginning.
 */
const LONGEST_READ = 2000

/** The time at which GitHub has read the line. */
const STAMP = /^\uFEFF?\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?Z ?/
const NOISE = /^##\[(?:group|endgroup|debug)\]|Process completed with exit code/

/** A line that speaks of a failure. */
const FAILURES = [
  /\bFAIL\b/,
  /(?:^|\s)[✕×✗✖]/,
  /\b(?:Error|AssertionError|TypeError|ReferenceError|SyntaxError):/,
  /error TS\d/,
  /\berror\b.*:/,
  /ERR!/,
  /\bfailed\b/,
  /[Ee]xpected/,
]

/** A line in which a test runner counts its results. */
const SUMMARIES = [/\d\s+(?:failed|passed|failing|passing)\b/, /\bTests?:\s/, /\bfailed\b,\s*\d/]

const isFailure = (line: string) => FAILURES.some(pattern => pattern.test(line))
const isSummary = (line: string) => SUMMARIES.some(pattern => pattern.test(line))

/** A line as it can be shown: short, and without secrets. */
export const excerptLine = (text: string): string => shortened(redact(text), LONGEST_LINE)

/** The lines of a job's log that tell of its failure. Null: the log is empty. */
export function failureExcerpt(log: string): TrackerLine[] | null {
  const text = log
    .split('\n')
    .map(line =>
      stripVTControlCharacters(line.slice(0, LONGEST_READ).replace(STAMP, ''))
        .replace(/\r$/, '')
        .replace(/^##\[error\]/, ''),
    )
    .join('\n')
  // Secrets are taken out of the whole text, since a key may have several lines.
  const lines = redact(text)
    .split('\n')
    .filter(line => line.trim() && !NOISE.test(line))
  if (!lines.length) return null

  const start = failureStart(lines)
  const body = lines.slice(start, start + BODY_LINES)
  const summaryIndex = body.findIndex((line, index) => index > 0 && isSummary(line))
  const hasSummary = summaryIndex >= 0
  const summary = hasSummary ? body[summaryIndex] : lines.slice(start + BODY_LINES).findLast(isSummary)
  const [firstLine = '', ...details] = hasSummary ? body.slice(0, summaryIndex) : body
  // Nothing here was said by an agent: the kinds only choose the colors of the lines.
  return [
    { kind: 'err', text: excerptLine(firstLine.trim()) },
    ...details.map(
      (line): TrackerLine => ({ kind: 'tool', text: excerptLine(line.replace(/^\s{0,2}/, '  ')) }),
    ),
    ...(summary ? [{ kind: 'text', text: excerptLine(`  ${summary.trim()}`) } as const] : []),
  ]
}

/** The index of the first line that is shown: of the first failure, or of the last few lines when none speaks of one. */
function failureStart(lines: readonly string[]): number {
  // A log begins with installing things, which often speaks of errors that are none.
  const firstThird = Math.floor(lines.length / 3)
  const laterFailure = lines.findIndex((line, index) => index >= firstThird && isFailure(line))
  const failure = laterFailure < 0 ? lines.findIndex(isFailure) : laterFailure
  return failure < 0 ? Math.max(0, lines.length - BODY_LINES) : failure
}

/** The first lines of what a check says about itself. Null: it says nothing. */
export function outputExcerpt({ title, summary, text }: github.CheckRun['output']): TrackerLine[] | null {
  const lines = [title, summary, text]
    .filter(part => part !== null)
    .join('\n')
    .split('\n')
    .map(line =>
      line
        .slice(0, LONGEST_READ)
        .replace(/<[^>]*>/g, '')
        .trim(),
    )
    .filter(Boolean)
  const [firstLine, ...details] = lines.slice(0, BODY_LINES)
  if (!firstLine) return null
  return [
    { kind: 'err', text: excerptLine(firstLine) },
    ...details.map((line): TrackerLine => ({ kind: 'tool', text: excerptLine(`  ${line}`) })),
  ]
}

/** Excerpts by repository and check. Logs are long, and that of a failed check doesn't change. */
const excerpts = new Map<string, TrackerLine[] | null>()

export async function excerptFor(repository: string, check: github.CheckRun): Promise<TrackerLine[] | null> {
  const key = `${repository}:${check.id}`
  const cached = excerpts.get(key)
  if (cached !== undefined) return cached

  // Only GitHub Actions has logs here. The id of a job is that of its check.
  const log = check.app === 'github-actions' ? await github.jobLog(repository, check.id) : null
  const excerpt = (log?.ok && log.data && failureExcerpt(log.data)) || outputExcerpt(check.output)
  // When the log couldn't be read, the next call tries again.
  if (!log || log.ok) excerpts.set(key, excerpt)
  return excerpt
}
