// Build-result.md: what ran, what it found and what became of that. The test deployment goes by it.

import { plural } from '../../../../common/amounts'
import { isResolved, isSettled } from '../../../../common/finding-rules'
import { describeTestingPolicy, type TestingPolicy } from '../../../core/bridge/testing-policy'
import { cell } from '../../common/markdown'
import { pad2 } from '../../common/record'
import type { CheckView, FindingView, Suggestion } from '../records'
import { counts, duration, type RunResults, shortSha } from './results'

interface BuildResultInput extends RunResults {
  /** "owner/name" */
  repository: string
  testing: TestingPolicy | null
  /** Some results are of other code than there is now. */
  isOutdated?: boolean
  /** Once the stage is approved. */
  approval?: { note: string | null }
}

const RESULT: Record<CheckView['status'], string> = {
  passed: '✅ Passed',
  needs_review: '⚠️ Needs review',
  failed: '❌ Failed',
  running: '⏳ Running',
  queued: '⏸ Queued',
}

export function buildResult(input: BuildResultInput): string {
  const { projectName, commit, repository, checks, testing, approval } = input
  const at = commit ? `Commit \`${shortSha(commit.sha)}\` on \`${commit.branch}\` · ` : ''
  const lines = [
    `# Build result — ${projectName}`,
    '',
    dateLine(input),
    `${at}${repository}`,
    '',
    `**${verdict(input)}.** ${countLine(checks)}`,
    ...(testing ? ['', `Test settings: ${describeTestingPolicy(testing)}.`] : []),
    ...section('Checks', [
      '| Check | Tool | Result | Duration | Findings |',
      '|---|---|---|---|---|',
      ...checks.map(row),
    ]),
    ...byCheck('Findings', checks, ({ findings }) => findings.map(findingLine)),
    ...byCheck(
      'Suggestions (not blocking)',
      checks,
      ({ output }) => (output?.suggestions ?? []).map(suggestionLine),
      'Noted by the LLM review; not findings — they don’t hold the gate and nothing fixes them.',
    ),
    ...section('Fixes by the coding agent', checks.flatMap(fixLines)),
    ...(approval ? section('Approval', [approval.note?.trim() || 'Approved without a note.']) : []),
  ]
  return `${lines.join('\n')}\n`
}

/** The time of writing is no news. By this, two documents of the same content are known. */
export const withoutDate = (document: string): string => document.replace(/^Stage .* UTC\n/m, '')

function dateLine({ stage, run }: RunResults): string {
  const now = new Date().toISOString().slice(0, 16).replace('T', ' ')
  return `Stage ${pad2(stage.number)} · ${stage.name} · Run #${run.number} · ${now} UTC`
}

function verdict({ checks, isOutdated }: BuildResultInput): string {
  if (checks.some(({ status }) => status === 'queued' || status === 'running')) return 'Checks still running'
  const { open } = counts(checks)
  if (open) return `${plural(open, 'open finding')} to resolve`
  if (!checks.every(isSettled)) return 'Some checks didn’t finish'
  return isOutdated ? 'The code has changed since the checks ran' : 'Gate satisfied'
}

function countLine(checks: readonly CheckView[]): string {
  const settled = checks.filter(isSettled)
  const having = (status: CheckView['status']) =>
    checks.filter(each => each.status === status && !settled.includes(each)).length
  const { open, dismissed, fixed } = counts(checks)
  return [
    `${checks.length} checks: ${settled.length} passed, ${having('needs_review')} need review, ${having('failed')} failed.`,
    `Findings: ${open} open, ${dismissed} dismissed, ${fixed} fixed.`,
  ].join(' ')
}

const section = (title: string, lines: readonly string[]): string[] =>
  lines.length ? ['', `## ${title}`, '', ...lines] : []

function byCheck(
  title: string,
  checks: readonly CheckView[],
  linesOf: (check: CheckView) => string[],
  intro?: string,
): string[] {
  const parts = checks.flatMap(check => {
    // What people have written stays in its entry, also what looks like a heading.
    const lines = linesOf(check).map(entry => entry.replace(/\r?\n|\r/g, '\n  '))
    return lines.length ? ['', `### ${check.name}`, '', ...lines] : []
  })
  return parts.length ? ['', `## ${title}`, ...(intro ? ['', intro] : []), ...parts] : []
}

function row(check: CheckView): string {
  const { name, tool, config, status, canceled, summary, durationMs, findings, open } = check
  const result = isResolved(check) ? '✅ Resolved' : `${RESULT[status]}${canceled ? ' (canceled)' : ''}`
  const cells = [
    cell(name),
    cell(config?.tool ?? tool),
    `${result}${summary ? ` — ${cell(summary)}` : ''}`,
    duration(durationMs),
    findings.length ? `${findings.length} (${open} open)` : '—',
  ]
  return `| ${cells.join(' | ')} |`
}

const where = ({ file, line }: Pick<Suggestion, 'file' | 'line'>) =>
  file ? ` — \`${file}${line ? `:${line}` : ''}\`` : ''

function findingLine(finding: FindingView): string {
  const { severity, title, rule } = finding
  const grade = severity[0]!.toUpperCase() + severity.slice(1)
  return `- **${grade}** · ${title}${where(finding)}${rule ? ` (\`${rule}\`)` : ''} — ${stateOf(finding)}`
}

function stateOf({ resolution, resolutionReason: reason, fix }: FindingView): string {
  if (resolution === 'dismissed') return `Dismissed — ${reason || 'no reason given'}`
  if (resolution === 'fixed') {
    return fix?.commit ? `Fixed in \`${shortSha(fix.commit)}\`` : `Fixed — ${reason || 'no longer reported'}`
  }
  return fix?.status === 'blocked' || fix?.status === 'failed'
    ? `Open — the fix didn’t land: ${fix.reason || fix.status}`
    : 'Open'
}

const suggestionLine = (suggestion: Suggestion) =>
  `- ${suggestion.title}${where(suggestion)}${suggestion.hint ? ` — ${suggestion.hint}` : ''} _(${suggestion.why})_`

const fixLines = ({ name, findings }: CheckView) =>
  findings.flatMap(({ title, fix }) =>
    fix?.commit ? [`- \`${shortSha(fix.commit)}\` — ${name}: ${title}`] : [],
  )
