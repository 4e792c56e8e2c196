// Helpers that the checks put their outcomes together with.

import type { Found } from '../common/records'
import type { CheckContext } from './definition'
import type { CheckConfig, CheckOutcome, CheckOutput, Verdict } from './records'

/** The folder in the checkout for the tools' reports. A .gitignore in it keeps them from being committed. */
export const REPORTS_DIR = '.vask/testing/reports'

/** The path of a report in the checkout: ".vask/testing/reports/eslint.json" */
export const report = (name: string): string => `${REPORTS_DIR}/${name}`

/** The check's output, with empty lists for what it has left out. */
export const fullOutput = ({ output }: Pick<CheckOutcome, 'output'>): CheckOutput => ({
  stats: [],
  files: [],
  links: [],
  ...output,
})

/** For a check that couldn't look at the code: why it couldn't is all that it reports. */
export const singleFinding = (finding: Found, status: Verdict = 'needs_review') => ({
  hasLooked: false,
  status,
  summary: finding.title,
  findings: [finding],
})

/** How the check was run, for its details on the screen. `tool` is "ESLint 10.17.0". */
export const configOf = (
  { display }: Pick<CheckContext, 'display'>,
  tool: string,
  more: Partial<CheckConfig> = {},
): CheckConfig => ({ tool, version: null, command: null, cwd: display, files: [], settings: [], ...more })

export const worstOf = (verdicts: readonly Verdict[]): Verdict =>
  (['failed', 'needs_review'] as const).find(verdict => verdicts.includes(verdict)) ?? 'passed'
