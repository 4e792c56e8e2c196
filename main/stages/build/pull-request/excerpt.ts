// The few lines that tell why a check has failed, out of its job's log or of what it says about itself.

import { stripVTControlCharacters } from 'node:util'
import type { TrackerLine } from '../../../../common/agent-lines'
import { redact, shortened } from '../../../core/process'
import { github } from '../../../git'

const LONGEST_LINE = 160
const BODY_LINES = 6

/** Logs hold whole bundles in one line. What tells of a failure stands at its beginning. */
const LONGEST_READ = 2000

const STAMP = /^\uFEFF?\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?Z ?/
const NOISE = /^##\[(?:group|endgroup|debug)\]|Process completed with exit code/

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
const SUMMARIES = [/\d\s+(?:failed|passed|failing|passing)\b/, /\bTests?:\s/, /\bfailed\b,\s*\d/]

const oneOf = (patterns: readonly RegExp[]) => (line: string) => patterns.some(pattern => pattern.test(line))
const isFailure = oneOf(FAILURES)
const isSummary = oneOf(SUMMARIES)

export function excerptLine(text: string): string {
  const clean = redact(text)
  return shortened(clean, LONGEST_LINE)
}

/** What a job's log tells of its failure. */
export function failureExcerpt(log: string): TrackerLine[] | null {
  const text = log
    .split('\n')
    .map(line =>
      stripVTControlCharacters(line.slice(0, LONGEST_READ).replace(STAMP, ''))
        .replace(/\r$/, '')
        .replace(/^##\[error\]/, ''),
    )
    .join('\n')
  // A key may have several lines.
  const lines = redact(text)
    .split('\n')
    .filter(line => line.trim() && !NOISE.test(line))
  if (!lines.length) return null

  // A log begins with installing things, which likes to speak of errors that are none.
  const late = lines.findIndex((line, at) => at >= Math.floor(lines.length / 3) && isFailure(line))
  const failure = late < 0 ? lines.findIndex(isFailure) : late
  const start = failure < 0 ? Math.max(0, lines.length - BODY_LINES) : failure
  const body = lines.slice(start, start + BODY_LINES)
  const end = body.findIndex((line, at) => at > 0 && isSummary(line))
  const summary = end < 0 ? lines.slice(start + BODY_LINES).findLast(isSummary) : body[end]
  const [first = '', ...rest] = end < 0 ? body : body.slice(0, end)
  return [
    { kind: 'err', text: excerptLine(first.trim()) },
    ...rest.map((line): TrackerLine => ({ kind: 'tool', text: excerptLine(line.replace(/^\s{0,2}/, '  ')) })),
    ...(summary ? [{ kind: 'text', text: excerptLine(`  ${summary.trim()}`) } as const] : []),
  ]
}

/** What a check says about itself. */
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
  const [first, ...rest] = lines.slice(0, BODY_LINES)
  if (!first) return null
  return [
    { kind: 'err', text: excerptLine(first) },
    ...rest.map((line): TrackerLine => ({ kind: 'tool', text: excerptLine(`  ${line}`) })),
  ]
}

/** By repository and check: logs are long, and what has failed stays as it is. */
const excerpts = new Map<string, TrackerLine[] | null>()

export async function excerptFor(repository: string, check: github.CheckRun): Promise<TrackerLine[] | null> {
  const key = `${repository}:${check.id}`
  const before = excerpts.get(key)
  if (before !== undefined) return before
  // A job of GitHub Actions has the id of its check.
  const log = check.app === 'github-actions' ? await github.jobLog(repository, check.id) : null
  const excerpt = (log?.ok && log.data && failureExcerpt(log.data)) || outputExcerpt(check.output)
  // GitHub that can't be reached may be asked again.
  if (!log || log.ok) excerpts.set(key, excerpt)
  return excerpt
}
