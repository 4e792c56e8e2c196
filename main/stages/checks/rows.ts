// Makes the rows of the testing stage, one for each check, and finds things in them.

import type { RunCheck } from '../../session/records'
import type { CheckDefinition, CheckState } from './definition'
import type { Stage07Memory } from './memory'
import type { CheckKey, FindingRecord } from './records'
import { NO_REPO } from './repository/records'
import { ALL_DEFS, inSuiteOrder } from './suite'

/** What a stopped check's record says, here and in the pipeline service. */
export const CANCELED = { status: 'failed', summary: 'Canceled', canceled: true } as const

export function markCanceled(row: CheckState): void {
  row.status = CANCELED.status
  row.summary = CANCELED.summary
  row.canceled = CANCELED.canceled
  row.progress = null
}

export const newRow = (
  def: CheckDefinition,
  { repo, agentName }: Pick<Stage07Memory, 'repo' | 'agentName'>,
): CheckState => ({
  def,
  id: null,
  status: 'queued',
  summary: null,
  sub: null,
  tool: def.tool(repo ?? NO_REPO, agentName),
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
  isOfProduct: false,
  provisional: [],
  lostTests: [],
})

/** How to fix a finding. Where its test no longer runs, that goes before the finding's own hint. */
export const hintOf = ({ lostTests }: CheckState, { id, fixHint }: FindingRecord): string | null =>
  lostTests.includes(id)
    ? 'The test failed, and no longer runs: nothing shows that it’s mended. Bring it back. If it was renamed or went with its feature, dismiss this.'
    : fixHint

/**
 * The rows of the checks that the pipeline service has records of. `findings` are theirs, in the same order. When a check has two
 * records, the first counts.
 */
export function rowsOf(
  record: Pick<Stage07Memory, 'repo' | 'agentName'>,
  checks: readonly RunCheck[],
  findings: readonly FindingRecord[][],
): CheckState[] {
  const rows = new Map<CheckKey, CheckState>()
  for (const [index, check] of checks.entries()) {
    const def = ALL_DEFS.find(({ name }) => name === check.name)
    if (!def || rows.has(def.key)) continue
    rows.set(def.key, {
      ...newRow(def, record),
      id: check.id,
      status: check.status,
      summary: check.summary,
      durationMs: check.durationMs,
      canceled: check.canceled,
      findings: [...(findings[index] ?? [])],
    })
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
