// The text of Build-result.md: which checks ran, what they found, and what became of it. The test deployment goes by this document.

import { plural } from '../../../../common/amounts'
import { isResolved, isSettled, standingOf } from '../../../../common/finding-rules'
import { capitalized } from '../../../../common/texts'
import { describeTestingPolicy, type TestingPolicy } from '../../../core/bridge/testing-policy'
import { cell } from '../../common/markdown'
import { pad2 } from '../../common/record'
import type { CheckView, FindingView, Suggestion } from '../records'
import { counts, duration, type RunResults, shortSha } from './results'

interface BuildResultInput extends RunResults {
  /** "owner/name" */
  repository: string
  /**
   * Null leaves the line of test settings out of the document.
   */
  testing: TestingPolicy | null
  /** Whether some results are of other code than there is now. */
  isOutdated?: boolean
  /** Missing until the stage is approved. */
  approval?: { note: string | null }
}

/** How the document calls the result of a check. */
const RESULT: Record<CheckView['status'], string> = {
  passed: '✅ Passed',
  needs_review: '⚠️ Needs review',
  failed: '❌ Failed',
  running: '⏳ Running',
  queued: '⏸ Queued',
}

/**
 * Collects the lines of the whole document and joins them once at the end. The helpers for
 * sections bring their own blank line and heading, or nothing at all, so a part without entries
 * leaves no gap and no empty heading. The text is the same for the same input except for the line
 * with the date, which `withoutDate` takes out.
 */
export function buildResult(input: BuildResultInput): string {
  const { projectName, commit, repository, checks, testing, approval } = input
  const commitPart = commit ? `Commit \`${shortSha(commit.sha)}\` on \`${commit.branch}\` · ` : ''
  const lines = [
    `# Build result — ${projectName}`,
    '',
    dateLine(input),
    `${commitPart}${repository}`,
    '',
    `**${verdict(input)}.** ${countLine(checks)}`,
    ...(testing ? ['', `Test settings: ${describeTestingPolicy(testing)}.`] : []),
    ...section('Checks', [
      '| Check | Tool | Result | Duration | Findings |',
      '|---|---|---|---|---|',
      ...checks.map(tableRow),
    ]),
    ...sectionByCheck('Findings', checks, ({ findings }) => findings.map(findingLine)),
    ...sectionByCheck(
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

/** Two documents that differ only in the time when they were written are equal without this line. */
export const withoutDate = (document: string): string => document.replace(/^Stage .* UTC\n/m, '')

/**
 * Cuts the ISO time down to minutes, as in "2031-05-04 09:30". `withoutDate` finds this line by
 * its beginning "Stage " and its end " UTC", so whoever changes the wording here has to change
 * that pattern too.
 */
function dateLine({ stage, run }: RunResults): string {
  const now = new Date().toISOString().slice(0, 16).replace('T', ' ')
  return `Stage ${pad2(stage.number)} · ${stage.name} · Run #${run.number} · ${now} UTC`
}

/**
 * The first case that applies wins, so the order matters. While a check is queued or running, the
 * number of open findings isn't final and isn't told. A gate counts as satisfied after nothing is
 * open, each check is settled and the results are of the current code.
 */
function verdict({ checks, isOutdated }: BuildResultInput): string {
  if (checks.some(({ status }) => status === 'queued' || status === 'running')) return 'Checks still running'
  const { open } = counts(checks)
  if (open) return `${plural(open, 'open finding')} to resolve`
  if (!checks.every(isSettled)) return 'Some checks didn’t finish'
  return isOutdated ? 'The code has changed since the checks ran' : 'Gate satisfied'
}

/**
 * Counts by standing, not by raw status: a check that needed review and whose findings are dealt
 * with counts as passed. Checks that stand as queued or running are in the total but in none of
 * the parts, so the parts can add up to less.
 */
function countLine(checks: readonly CheckView[]): string {
  const countOf = (standing: ReturnType<typeof standingOf>) =>
    checks.filter(check => standingOf(check) === standing).length
  const unchecked = countOf('unchecked')
  const uncheckedPart = unchecked ? `, ${unchecked} not checked` : ''
  const { open, dismissed, fixed } = counts(checks)
  return [
    `${checks.length} checks: ${countOf('passed')} passed, ${countOf('needs_review')} need review, ${countOf('failed')} failed${uncheckedPart}.`,
    `Findings: ${open} open, ${dismissed} dismissed, ${fixed} fixed.`,
  ].join(' ')
}

/** Nothing at all when there are no lines. */
const section = (title: string, lines: readonly string[]): string[] =>
  lines.length ? ['', `## ${title}`, '', ...lines] : []

/** A section with a heading for each check that has entries. */
function sectionByCheck(
  title: string,
  checks: readonly CheckView[],
  linesOf: (check: CheckView) => string[],
  intro?: string,
): string[] {
  // Goes through the checks in the order given, and one without entries gets no heading of its
  // own.
  const parts = checks.flatMap(check => {
    // People's reasons may have several lines. Indented, even a line that begins with "#" stays in its entry.
    const lines = linesOf(check).map(entry => entry.replace(/\r?\n|\r/g, '\n  '))
    return lines.length ? ['', `### ${check.name}`, '', ...lines] : []
  })
  // The intro is dropped together with the title when no check has an entry, so it can't stand
  // alone.
  return parts.length ? ['', `## ${title}`, ...(intro ? ['', intro] : []), ...parts] : []
}

/**
 * A resolved check shows how it was resolved in place of its status. With status "needs_review"
 * and its three findings dismissed or fixed, the row says "✅ Resolved" and "3 (0 open)". The
 * summary stays behind it, as it tells what the tool reported.
 */
function tableRow(check: CheckView): string {
  const { name, tool, config, status, canceled, summary, durationMs, findings, open } = check
  const unresolved = canceled ? `${RESULT[status]} (canceled)` : RESULT[status]
  const resolved = standingOf(check) === 'unchecked' ? '➖ Not checked' : '✅ Resolved'
  const result = isResolved(check) ? resolved : unresolved
  // Names and summaries go through `cell`, because a "|" or a line break in them would tear the
  // row apart: "1 error | 1 warning" gets its bar escaped.
  const cells = [
    cell(name),
    cell(config?.tool ?? tool),
    summary ? `${result} — ${cell(summary)}` : result,
    duration(durationMs),
    findings.length ? `${findings.length} (${open} open)` : '—',
  ]
  return `| ${cells.join(' | ')} |`
}

/** " — `src/pay.ts:12`" */
function where({ file, line }: Pick<Suggestion, 'file' | 'line'>): string {
  // Without a file there is no place to name, even when a line is given.
  if (!file) return ''
  const place = line ? `${file}:${line}` : file
  return ` — \`${place}\``
}

function findingLine(finding: FindingView): string {
  const { severity, title, rule } = finding
  const grade = capitalized(severity)
  const ruleName = rule ? ` (\`${rule}\`)` : ''
  return `- **${grade}** · ${title}${where(finding)}${ruleName} — ${stateOf(finding)}`
}

/**
 * A dismissal tells its reason. For a fix, the commit says more than the reason, so the reason
 * appears only when there is no commit. `||` also replaces an empty reason with the standard
 * words.
 */
function stateOf({ resolution, resolutionReason: reason, fix }: FindingView): string {
  if (resolution === 'dismissed') return `Dismissed — ${reason || 'no reason given'}`
  if (resolution === 'fixed') {
    return fix?.commit ? `Fixed in \`${shortSha(fix.commit)}\`` : `Fixed — ${reason || 'no longer reported'}`
  }
  // A fix in any other state, such as one that is still under way, leaves the finding plainly
  // "Open".
  if (fix?.status === 'blocked' || fix?.status === 'failed') {
    return `Open — the fix didn’t land: ${fix.reason || fix.status}`
  }
  return 'Open'
}

function suggestionLine(suggestion: Suggestion): string {
  const { title, hint, why } = suggestion
  const hintPart = hint ? ` — ${hint}` : ''
  return `- ${title}${where(suggestion)}${hintPart} _(${why})_`
}

/**
 * Goes by the commit alone, not by the resolution. Two findings mended by one commit give two
 * lines with the same id.
 */
const fixLines = ({ name, findings }: CheckView) =>
  findings.flatMap(({ title, fix }) =>
    fix?.commit ? [`- \`${shortSha(fix.commit)}\` — ${name}: ${title}`] : [],
  )
