// What all checks' outcomes are made of.

import type { Found } from '../common/records'
import type { CheckContext } from './definition'
import type { CheckConfig, CheckOutcome, CheckOutput, Verdict } from './records'

/** In the checkout, and never in its history: a .gitignore in it says so. */
export const REPORTS_DIR = '.vask/testing/reports'

/** A file that a check has written, as people are shown it. */
export const report = (name: string): string => `${REPORTS_DIR}/${name}`

/** With all that the check has left out. */
export const fullOutput = ({ output }: Pick<CheckOutcome, 'output'>): CheckOutput => ({
  stats: [],
  files: [],
  links: [],
  ...output,
})

/** The check has nothing to say of the code but this. */
export const singleFinding = (found: Found, status: Verdict = 'needs_review') => ({
  looked: false,
  status,
  summary: found.title,
  findings: [found],
})

export const configOf = (
  { display }: Pick<CheckContext, 'display'>,
  tool: string,
  more: Partial<CheckConfig> = {},
): CheckConfig => ({ tool, version: null, command: null, cwd: display, files: [], settings: [], ...more })

export const worstOf = (verdicts: readonly Verdict[]): Verdict =>
  (['failed', 'needs_review'] as const).find(each => verdicts.includes(each)) ?? 'passed'
