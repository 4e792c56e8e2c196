// What all checks' outcomes are made of.

import type { CheckContext } from './definition'
import type { CheckConfig, CheckOutput } from './records'

/** In the checkout, and never in its history: a .gitignore in it says so. */
export const REPORTS_DIR = '.vask/testing/reports'

/** A file that a check has written, as people are shown it. */
export const report = (name: string): string => `${REPORTS_DIR}/${name}`

export const emptyOutput = (): CheckOutput => ({ stats: [], files: [], links: [] })

export const configOf = (
  { display }: Pick<CheckContext, 'display'>,
  tool: string,
  more: Partial<CheckConfig> = {},
): CheckConfig => ({ tool, version: null, command: null, cwd: display, files: [], settings: [], ...more })
