/** The words and signs for the status of checks and findings, and what can be done with a run. */

import { isNoResult, isResolved, standingOf } from '../../../common/finding-rules'
import { isClosedRun } from '../../../common/runs'
import type { CheckView, FindingView, Severity, Stage07View } from '../../../main/stages/checks/records'
import type { Resolution } from '../../../main/stages/common/records'
import { counted } from '../../ui/format'
import type { SignState } from '../../ui/kit'

export const CHANGED_SINCE = 'A later stage has changed the code since it was tested.'

/** Whether a new run may begin. An interrupted one that hasn’t ended is resumed instead. */
export function canStart07({ working, elsewhere, phase, run, stage }: Stage07View): boolean {
  if (working || elsewhere) return false
  if (phase === 'approved') return stage.stale
  if (phase === 'interrupted') return run !== null && run.status !== 'queued' && run.status !== 'running'
  return phase === 'not_started' || phase === 'review' || phase === 'ready'
}

/** Whether the run has ended for good: then nothing more can be fixed in it, and the checks need a new run. */
export const hasRunEnded = ({ working, run }: Pick<Stage07View, 'working' | 'run'>) =>
  !working && isClosedRun(run)

/** Whether the checks have to run again: no finding is open, and still the results can’t be approved. */
export const needsRerun = ({ phase, openFindings }: Pick<Stage07View, 'phase' | 'openFindings'>) =>
  phase === 'review' && openFindings === 0

export const runEndedText = (run: Stage07View['run']) =>
  `Run #${run?.number} is closed: run the checks again to fix what they find`

/** Why the check has no result, as when its tool couldn’t run. Null when it has one, or isn’t done yet. */
function whyUnknown({ name, status, canceled, findings, summary }: CheckView): string | null {
  if (canceled || status === 'queued' || status === 'running') return null
  if (status === 'failed' && !findings.length) return summary ?? `${name} didn’t finish`
  return findings.find(({ resolution, rule }) => resolution === 'open' && isNoResult(rule))?.title ?? null
}

const ICON: Record<CheckView['status'], SignState> = {
  passed: 'passed',
  needs_review: 'needs_review',
  failed: 'failed',
  running: 'running',
  queued: 'queued',
}

export function checkIcon(check: CheckView): SignState {
  if (check.canceled) return 'canceled'
  if (isResolved(check)) return standingOf(check) === 'unchecked' ? 'canceled' : 'passed'
  return whyUnknown(check) ? 'unknown' : ICON[check.status]
}

const STATUS_LABEL: Record<CheckView['status'], string> = {
  passed: 'passed',
  needs_review: 'needs review',
  failed: 'failed',
  running: 'running',
  queued: 'queued',
}

export function checkStatusLabel(check: CheckView): string {
  if (check.canceled) return 'canceled'
  if (isResolved(check)) return standingOf(check) === 'unchecked' ? 'not checked' : 'resolved'
  return whyUnknown(check) ? 'no result' : STATUS_LABEL[check.status]
}

/** "LLM review didn’t finish: Nobody is signed in. Sign in again." → "Nobody is signed in" */
const shortReason = (sentence: string) =>
  sentence
    .replace(/^[^:.]+ (?:couldn’t (?:run|finish)|didn’t finish): /, '')
    .replace(/\. .*$/s, '')
    .replace(/\.$/, '')

/** The line under a check’s name: how it went in short, or why it has no result. */
export function detailOf(check: CheckView): { text: string; tone?: 'danger' | 'warning' } {
  const whyNoResult = whyUnknown(check)
  if (whyNoResult) return { text: shortReason(whyNoResult), tone: 'danger' }
  const { sub, tool, open, status } = check
  const text = sub || tool
  if (open === 0 || status === 'running') return { text }
  return { text, tone: status === 'failed' ? 'danger' : 'warning' }
}

interface SeverityLook {
  label: string
  tone: 'danger' | 'warning' | 'neutral' | 'accent'
}

export const SEVERITY: Record<Severity, SeverityLook> = {
  critical: { label: 'Critical', tone: 'danger' },
  high: { label: 'High', tone: 'danger' },
  medium: { label: 'Medium', tone: 'warning' },
  low: { label: 'Low', tone: 'neutral' },
  info: { label: 'Info', tone: 'accent' },
}

/** "src/app.ts:41" */
export const whereOf = ({ file, line }: Pick<FindingView, 'file' | 'line'>): string | null =>
  file && (line === null ? file : `${file}:${line}`)

/** How many findings of all checks have this resolution. */
export const countOf = (checks: readonly CheckView[], resolution: Resolution): number =>
  checks.flatMap(({ findings }) => findings).filter(each => each.resolution === resolution).length

/** The results of a run in a few lines, for whoever approves them. */
export function gateLines({ checks, counts }: { checks: readonly CheckView[]; counts: { passed: number } }) {
  const dismissed = countOf(checks, 'dismissed')
  const fixed = countOf(checks, 'fixed')
  return [
    `${counts.passed} of ${checks.length} checks passed`,
    ...(dismissed ? [`${counted(dismissed, 'finding')} dismissed with a reason`] : []),
    ...(fixed ? [`${counted(fixed, 'finding')} fixed`] : []),
  ]
}
