// Keeps findings of failed tests open when those tests no longer run. Only a test that passes shows that the product is fixed: an agent may
// have deleted or skipped the test instead.

import { existsSync } from 'node:fs'
import { join, posix } from 'node:path'
import { plural } from '../../../../common/amounts'
import type { CheckContext } from '../definition'
import type { CheckOutcome, NewFinding } from '../records'
import type { Placed } from './look'

/** The rule of findings about a test file that couldn't run, or has failed outside its tests. */
export const SUITE_RULE = 'test.suite'
const TEST_RULES = ['test.failed', SUITE_RULE, 'playwright.failed']

/**
 * Adds the open findings whose tests have neither failed nor passed this time. `looks` are the results of the tests in each package of the
 * repository.
 */
export function withLostTests(
  { openFindings = [], log, repo: { root } }: Pick<CheckContext, 'openFindings' | 'log' | 'repo'>,
  outcome: CheckOutcome,
  looks: readonly Pick<Placed, 'dir' | 'hasPassed'>[],
): CheckOutcome {
  if (!outcome.hasLooked) return outcome
  const lostTests = openFindings.filter(finding => {
    const { rule, title, file } = finding
    if (!file || !TEST_RULES.includes(rule ?? '')) return false
    const hasFailedAgain = outcome.findings.some(found => found.title === title && found.file === file)
    if (hasFailedAgain) return false

    // The file is gone, but its tests may be in another one by now.
    const hasMoved = !existsSync(join(root, file))
    return !looks.some(({ dir, hasPassed }) => {
      const pathInPackage = posix.relative(dir, file)
      const mayBeHere = hasMoved || !pathInPackage.startsWith('../')
      return mayBeHere && hasPassed?.({ ...finding, file: pathInPackage }, hasMoved)
    })
  })
  if (!lostTests.length) return outcome

  for (const { title } of lostTests) {
    log(
      `“${title}” stays open: that test no longer runs, so nothing shows that it’s mended. Bring it back, or dismiss the finding.`,
      'warn',
    )
  }
  const count = lostTests.length
  return {
    ...outcome,
    status: outcome.status === 'passed' ? 'needs_review' : outcome.status,
    summary: `${outcome.summary} · ${plural(count, 'failed test')} no longer ${count === 1 ? 'runs' : 'run'}`,
    noun: outcome.noun ?? 'failing tests',
    findings: [...outcome.findings, ...lostTests],
    lostTests,
  }
}

/** "test/pay.test.ts" is "pay.test" */
const nameOf = (path: string) => posix.basename(path).replace(/\.\w+$/, '')

/**
 * Whether the test of a finding may be in the file at `path` now. That is its own file. When that is gone, a single test may be in any
 * file, and a whole test file only in one of the same name.
 */
export const mayHoldTest = ({ rule, file }: NewFinding, hasMoved: boolean, path: string | null): boolean =>
  path === file || (hasMoved && (rule !== SUITE_RULE || nameOf(path ?? '') === nameOf(file ?? '')))
