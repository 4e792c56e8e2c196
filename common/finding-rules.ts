// The rules of findings that are the application's own, and what follows from them for the checks and on the screen.

/** The computer lacks a tool, a running service or a connection. What is missing stands behind it. */
export const SETUP_RULE = 'plovin.setup'
/** Stands for all findings that are too many to be listed. */
export const MORE_RULE = 'plovin.more'
/** The check's key stands behind it. */
export const TIMEOUT_RULE = 'plovin.timeout'
/** The check itself couldn't run. Its key stands behind it. */
export const ERROR_RULE = 'plovin.error'
/** The repository lacks what the check needs, and an agent can set it up: "plovin.missing.tests" */
export const MISSING_RULE = 'plovin.missing'
/** The review gave no usable result. */
export const LLM_ERROR_RULE = 'llm.error'

type Rule = string | null | undefined

export const isSetup = (rule: Rule): boolean => rule?.startsWith(SETUP_RULE) ?? false
export const isTimeout = (rule: Rule): boolean => rule?.startsWith(TIMEOUT_RULE) ?? false
export const isMissing = (rule: Rule): boolean => rule?.startsWith(MISSING_RULE) ?? false

export const isAgentFixable = (rule: Rule): boolean =>
  !isSetup(rule) && !isTimeout(rule) && !rule?.startsWith(MORE_RULE) && rule !== LLM_ERROR_RULE

/** The agent says that it has mended the finding. The check hasn't run again since, so nobody has seen it yet. */
export const isMended = (fix: { status: string; reason: string | null } | null | undefined): boolean =>
  fix?.status === 'done' && fix.reason === null

interface CheckResult {
  status: string
  canceled: boolean
  findings: readonly { resolution: string }[]
}

/** A check that has ended, and nothing that it found is open. */
export function isSettled({ status, canceled, findings }: CheckResult): boolean {
  if (status === 'passed') return true
  if (status === 'queued' || status === 'running' || canceled) return false
  return findings.length > 0 && !findings.some(({ resolution }) => resolution === 'open')
}

/** Whether a check had findings, and none of them is open any more. */
export const isResolved = (check: CheckResult): boolean => check.status !== 'passed' && isSettled(check)

/** Says why a check couldn't tell whether the product is all right. */
export const isNoResult = (rule: Rule): boolean =>
  isSetup(rule) || isTimeout(rule) || (rule?.startsWith(ERROR_RULE) ?? false) || rule === LLM_ERROR_RULE

interface CountedCheck<Status extends string> extends CheckResult {
  status: Status
  /** Whether its last attempt has looked at the code, and read its tool's complete result. */
  hasLooked: boolean
  findings: readonly { resolution: string; rule: string | null }[]
}

/**
 * What a check counts as, wherever checks are counted or shown. One whose findings are all resolved counts as passed. "unchecked": nobody knows
 * whether the product passes it, since it couldn't run, and people have dismissed that.
 */
export function standingOf<Status extends string>(
  check: CountedCheck<Status>,
): Status | 'passed' | 'unchecked' {
  if (check.status === 'passed' || !isSettled(check)) return check.status
  const dismissed = check.findings.filter(({ resolution }) => resolution === 'dismissed')
  const couldntRun = dismissed.some(({ rule }) => !check.hasLooked || isNoResult(rule))
  return couldntRun ? 'unchecked' : 'passed'
}

const COUNTER_OF = {
  passed: 'passed',
  needs_review: 'needsReview',
  running: 'running',
  queued: 'queued',
  failed: 'failed',
} as const

/** Stopped checks aren't counted, nor are those that nobody knows the result of. */
export function countChecks(checks: readonly CountedCheck<keyof typeof COUNTER_OF>[]) {
  const counts = { passed: 0, needsReview: 0, running: 0, queued: 0, failed: 0 }
  for (const check of checks) {
    const standing = standingOf(check)
    if (!check.canceled && standing !== 'unchecked') counts[COUNTER_OF[standing]]++
  }
  return counts
}
