// The checks of a run as the driver keeps them: new ones, and those that the pipeline service knows.

import { isCanceledInWords } from '../../../common/older-words'
import type { RunCheck } from '../../session/records'
import type { CheckDefinition, CheckState } from './definition'
import type { Stage07Memory } from './memory'
import type { CheckKey, FindingRecord } from './records'
import { NO_REPO } from './repository/records'
import { ALL_DEFS, inSuiteOrder } from './suite'

/** How a check ends that was stopped. */
export const CANCELED = { status: 'failed', summary: 'Canceled', canceled: true } as const

export const wasCanceled = (check: RunCheck): boolean => check.canceled ?? isCanceledInWords(check)

export const newRow = (
  def: CheckDefinition,
  { repo, agent }: Pick<Stage07Memory, 'repo' | 'agent'>,
): CheckState => ({
  def,
  id: null,
  status: 'queued',
  summary: null,
  sub: null,
  tool: def.tool(repo ?? NO_REPO, agent),
  progress: null,
  durationMs: null,
  startedAt: null,
  canceled: false,
  findings: [],
  output: null,
  config: null,
  costUsd: 0,
  lines: [],
  attempt: 0,
  review: null,
  code: null,
  blind: [],
  lost: [],
})

/** What is to be done about a finding: its test may have gone since it failed. */
export const hintOf = ({ lost }: CheckState, { id, fixHint }: FindingRecord): string | null =>
  lost.includes(id)
    ? 'The test failed, and no longer runs: nothing shows that it’s mended. Bring it back. If it was renamed or went with its feature, dismiss this.'
    : fixHint

/** Of two records of one check, the first counts. */
export function rowsOf(
  record: Pick<Stage07Memory, 'repo' | 'agent'>,
  checks: readonly RunCheck[],
  findings: readonly FindingRecord[][],
): CheckState[] {
  const rows = new Map<CheckKey, CheckState>()
  for (const [at, check] of checks.entries()) {
    const { id, name, status, summary, durationMs } = check
    const def = ALL_DEFS.find(each => each.name === name)
    if (!def || rows.has(def.key)) continue
    const canceled = wasCanceled(check)
    const known = { id, status, summary, durationMs, canceled, findings: [...(findings[at] ?? [])] }
    rows.set(def.key, { ...newRow(def, record), ...known })
  }
  return inSuiteOrder([...rows.values()])
}

export const rowOf = ({ checks }: Pick<Stage07Memory, 'checks'>, key: string): CheckState | undefined =>
  checks.find(({ def }) => def.key === key)

export function findingIn(
  { checks }: Pick<Stage07Memory, 'checks'>,
  id: string,
): { row: CheckState; finding: FindingRecord } | null {
  for (const row of checks) {
    const finding = row.findings.find(each => each.id === id)
    if (finding) return { row, finding }
  }
  return null
}

export const isUnfinished = ({ status }: Pick<CheckState, 'status'>): boolean =>
  status === 'queued' || status === 'running'
