// What the check of the unit tests says where none has run.

import { MISSING_RULE } from '../../../../common/finding-rules'
import type { Found } from '../../common/records'
import { finding } from '../findings/finding'
import type { CheckConfig, CheckOutcome } from '../records'
import type { Look } from './look'

export const emptyLook = (outcome: CheckOutcome): Look => ({ outcome, isEmpty: true })

/** An agent sets them up in another way for each. */
const LANGUAGES: Record<string, string> = { pytest: '.python', unittest: '.python', 'go test': '.go' }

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
      rule: `${MISSING_RULE}.tests${LANGUAGES[tool] ?? ''}`,
      fixHint,
    }),
  ],
  config,
})

export const noTestRan = (tool: string, config: CheckConfig, total: number) =>
  noTests(tool, config, {
    title: 'No unit test ran',
    fixHint: total
      ? `${total === 1 ? 'The only test is' : `All ${total} tests are`} skipped. Fix makes them run again, or dismiss to go on without them.`
      : 'The test script finds no tests. Fix writes tests for the core logic, or dismiss to go on without them.',
  })
