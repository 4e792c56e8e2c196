// What the check of the unit tests says where none has run.

import { MISSING_RULE } from '../../../../common/finding-rules'
import type { Found } from '../../common/records'
import { finding } from '../findings/finding'
import type { CheckConfig, CheckOutcome } from '../records'
import type { Look } from './look'

/** For a package that has nothing to run. */
export const emptyLook = (outcome: CheckOutcome): Look => ({ outcome, isEmpty: true })

/** Ends the finding's rule. The agent that fixes the finding learns by it in which language to write tests. */
const RULE_ENDING: Record<string, string> = { pytest: '.python', unittest: '.python', 'go test': '.go' }

/** The finding's title and hint can be given. Otherwise it says that the repository has no tests. */
export const noTests = (
  tool: string,
  config: CheckConfig,
  { title, fixHint }: Partial<Found>,
): CheckOutcome => ({
  hasLooked: false,
  status: 'needs_review',
  summary: title ?? 'No unit tests in the repository',
  tool,
  findings: [
    finding({
      severity: 'medium',
      title: title ?? 'No unit tests',
      rule: `${MISSING_RULE}.tests${RULE_ENDING[tool] ?? ''}`,
      fixHint,
    }),
  ],
  config,
})

/** `total` is the number of tests, of which none has run. */
export function noTestRan(tool: string, config: CheckConfig, total: number): CheckOutcome {
  const skipped = total === 1 ? 'The only test is' : `All ${total} tests are`
  return noTests(tool, config, {
    title: 'No unit test ran',
    fixHint: total
      ? `${skipped} skipped. Fix makes them run again, or dismiss to go on without them.`
      : 'The test script finds no tests. Fix writes tests for the core logic, or dismiss to go on without them.',
  })
}
