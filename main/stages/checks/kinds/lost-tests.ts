// A test that has failed is mended once it passes. One that was deleted, skipped or left out since says nothing, and whoever should
// have mended the product may have taken that way.

import { existsSync } from 'node:fs'
import { join, posix } from 'node:path'
import { plural } from '../../../../common/amounts'
import type { CheckContext } from '../definition'
import type { CheckOutcome, NewFinding } from '../records'

export const SUITE_RULE = 'test.suite'
const RULES = ['test.failed', SUITE_RULE, 'playwright.failed']

interface Seen {
  dir: string
  hasPassed?(finding: NewFinding, hasMoved: boolean): boolean
}

/** The findings of those stay open. */
export function withLostTests(
  { openFindings: open = [], log, repo: { root } }: Pick<CheckContext, 'openFindings' | 'log' | 'repo'>,
  outcome: CheckOutcome,
  looks: readonly Seen[],
): CheckOutcome {
  if (!outcome.hasLooked) return outcome
  const lost = open.filter(each => {
    const { rule, title, file } = each
    if (!file || !RULES.includes(rule ?? '')) return false
    if (outcome.findings.some(found => found.title === title && found.file === file)) return false
    const hasMoved = !existsSync(join(root, file))
    return !looks.some(({ dir, hasPassed }) => {
      const place = posix.relative(dir, file)
      return (hasMoved || !place.startsWith('../')) && hasPassed?.({ ...each, file: place }, hasMoved)
    })
  })
  if (!lost.length) return outcome
  for (const { title } of lost) {
    log(
      `“${title}” stays open: that test no longer runs, so nothing shows that it’s mended. Bring it back, or dismiss the finding.`,
      'warn',
    )
  }
  const findings = [...outcome.findings, ...lost]
  return {
    ...outcome,
    status: outcome.status === 'passed' ? 'needs_review' : outcome.status,
    summary: `${outcome.summary} · ${plural(lost.length, 'failed test')} no longer ${lost.length === 1 ? 'runs' : 'run'}`,
    noun: outcome.noun ?? 'failing tests',
    findings,
    lostTests: lost,
  }
}

const nameOf = (path: string) => posix.basename(path).replace(/\.\w+$/, '')

/** Whether a file may have the test now: where the old one is gone, by the test's name, or else by the file's own. */
export const mayHoldTest = ({ rule, file }: NewFinding, hasMoved: boolean, path: string | null): boolean =>
  path === file || (hasMoved && (rule !== SUITE_RULE || nameOf(path ?? '') === nameOf(file ?? '')))
