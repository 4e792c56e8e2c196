// Reads from the pipeline service what the checks of a run have found.

import type { Result } from '../../core/result'
import { getChecks, path, readPages } from '../../session'
import type { RunCheck } from '../../session/records'
import type { FindingRecord } from './records'

/** All findings of one check, resolved ones too. */
export const listFindings = (checkId: string): Promise<Result<FindingRecord[]>> =>
  readPages(path`/checks/${checkId}/findings`, { limit: '100' })

export interface Found {
  finding: FindingRecord
  check: RunCheck
}

/** The findings of all checks of a run, by their ids. Those that can't be read now are left out. */
export async function findingsOfRun(runId: string | null): Promise<Map<string, Found>> {
  const findingsById = new Map<string, Found>()
  const checks = runId ? await getChecks(runId) : null
  for (const check of checks?.ok ? checks.data : []) {
    if (!check.findingCount) continue
    const findings = await listFindings(check.id)
    for (const finding of findings.ok ? findings.data : []) findingsById.set(finding.id, { finding, check })
  }
  return findingsById
}

/** Where a finding is: "src/pay.ts:12" */
export const placeOf = ({ file, line }: Pick<FindingRecord, 'file' | 'line'>): string =>
  line ? `${file}:${line}` : `${file}`
