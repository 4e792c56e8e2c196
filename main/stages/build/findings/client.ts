// Requests to the pipeline service about the checks of a run, what they have found, and the tasks that mend it.

import { exact } from '../../../core/process'
import { fail, type Result } from '../../../core/result'
import { call, idempotent, path } from '../../../session'
import type { PhaseTask, RunCheck } from '../../../session/records'
import type { FindingRecord, NewFinding, Resolution } from '../../common/records'

export { getChecks as listChecks, updateTask as updateFixTask } from '../../../session'
export { listFindings } from '../../common/findings'

export const createCheck = (
  runId: string,
  check: Pick<RunCheck, 'toolId' | 'name'> & { status: 'queued' | 'running' },
) => call<RunCheck>('POST', path`/runs/${runId}/checks`, check, idempotent())

export const updateCheck = (
  id: string,
  change: Partial<Pick<RunCheck, 'status' | 'summary' | 'durationMs' | 'canceled'>>,
) => call<RunCheck>('PATCH', path`/checks/${id}`, change)

export const rerunCheck = (id: string) =>
  call<RunCheck>('POST', path`/checks/${id}/rerun`, undefined, idempotent())

/**
 * Answers the findings in the order in which they were given. Their files and rules are sent as they are, even where a secret
 * has the same text: later findings are compared by them.
 */
export const createFindings = (checkId: string, findings: readonly NewFinding[]) =>
  call<FindingRecord[]>(
    'POST',
    path`/checks/${checkId}/findings`,
    {
      findings: findings.map(finding => ({
        ...finding,
        file: finding.file && exact(finding.file),
        rule: finding.rule && exact(finding.rule),
      })),
    },
    idempotent(),
  )

const noReason = () => fail('validation_failed', 'Say why the finding is dismissed.')

/** `superseded`: a newer run closes the finding, and nobody has decided about it. */
export const resolveFinding = async (
  id: string,
  resolution: Resolution,
  reason: string | null = null,
  superseded = false,
): Promise<Result<FindingRecord>> =>
  resolution === 'dismissed' && !reason?.trim()
    ? noReason()
    : call('PATCH', path`/findings/${id}`, { resolution, resolutionReason: reason, superseded })

/** Dismisses a finding in the name of whoever is signed in. */
export const dismissFinding = async (id: string, reason: string): Promise<Result<FindingRecord>> =>
  reason?.trim() ? call('POST', path`/findings/${id}/dismiss`, { reason }) : noReason()

export const createFixTask = (findingId: string) =>
  call<PhaseTask>('POST', path`/findings/${findingId}/fix-task`, undefined, idempotent())
