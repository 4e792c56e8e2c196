// Runs of the stages, and their logs.

import { RUN_STATUSES } from '../../../common/runs'
import { exact, redact } from '../../core/process'
import { newFailure, ok, type Result } from '../../core/result'
import type { PauseMode, Run, RunChange, RunCheck, RunLogChunk, RunLogLine, RunStatus } from '../records'
import { call, idempotent, path, send } from './client'
import { driveLost, inDrive } from './drive'
import { nextCursor, readPages } from './pages'

export const startRun = (
  projectId: string,
  stage: number,
  body: {
    trigger: Run['trigger']
    teammateId?: string
    /** For an AI teammate: the stage's newest run as it is known here. When there is another one by now, nothing begins. */
    afterRunId?: string | null
    /** The id of this computer, when it works on the run from its start. */
    device?: string
    inputs?: Pick<Run['inputs'], 'params'>
  },
) => call<Run>('POST', path`/projects/${projectId}/stages/${stage}/runs`, body, idempotent())

export const getRun = (id: string) => call<Run>('GET', path`/runs/${id}`)

export const patchRun = (id: string, change: RunChange) => call<Run>('PATCH', path`/runs/${id}`, change)

export const cancelRun = (id: string) => call<Run>('POST', path`/runs/${id}/cancel`)

export const pauseRun = (id: string, mode: PauseMode) => call<Run>('POST', path`/runs/${id}/pause`, { mode })

export const resumeRun = (id: string) => call<Run>('POST', path`/runs/${id}/resume`)

// ── Who works on a run ───────────────────────────────────────────────────────────────────────────────────────────

/** The claim that the work on a run names in its requests: see drive.ts. */
export const driveMark = ({ id, drive }: Pick<Run, 'id' | 'drive'>): string | null =>
  drive ? `${id}:${drive.number}` : null

/**
 * Claims a run for this computer. While another one works on it, that is refused (`conflict`), unless `takeOver` is set.
 * `mends`: an agent is to mend what the ended run has found.
 */
export const claimDrive = (runId: string, claim: { device: string; takeOver?: boolean; mends?: boolean }) =>
  inDrive(null, () => call<Run>('POST', path`/runs/${runId}/drive`, claim))

export const MAY_ONLY_LOOK = newFailure(
  'forbidden',
  'An admin has changed your role: you can look at stages, but no longer run them. The work on this computer has stopped.',
)

/** Tells the work on the run that it has to stop, when the user may only look at stages by now. */
function withRoleCheck<T>(answer: Result<T>): Result<T> {
  if (!answer.ok && answer.error.code === 'forbidden') driveLost(MAY_ONLY_LOOK)
  return answer
}

/**
 * Tells the service that this computer still works on the run. That is refused when the run was canceled or taken over
 * (`taken_over`), when the user may only look at stages by now, and when somebody has deleted the project.
 */
export async function keepDrive(runId: string): Promise<Result<null>> {
  const answer = withRoleCheck(await call<null>('PUT', path`/runs/${runId}/drive`))
  if (!answer.ok && answer.error.code === 'not_found') driveLost()
  return answer
}

/**
 * Tells the service that this computer doesn't work on the run any more. `waitsFor`: what a person has to do before the run
 * goes on. When this is refused, what the work has written last was refused as well, and perhaps nothing else has told so.
 */
export const endDrive = async (runId: string, waitsFor: string | null = null): Promise<Result<Run>> =>
  withRoleCheck(await call<Run>('DELETE', driveEnd(runId, waitsFor)))

/** The path of the request that `endDrive` makes, for whoever has to send it later. */
export const driveEnd = (runId: string, waitsFor: string | null): string =>
  path`/runs/${runId}/drive` + (waitsFor ? path`?waitsFor=${waitsFor}` : '')

export const getChecks = (runId: string) => call<RunCheck[]>('GET', path`/runs/${runId}/checks`)

// ── Lists ────────────────────────────────────────────────────────────────────────────────────────────────────────

const STAGE_RUNS = { limit: 100, maxPages: 10 }

/** The oldest first. */
export async function listStageRuns(
  projectId: string,
  stage: number,
  iteration?: number | null,
): Promise<Result<Run[]>> {
  const query = {
    limit: String(STAGE_RUNS.limit),
    ...(isPositive(iteration) && { iteration: `${iteration}` }),
  }
  const runs = await readPages<Run>(path`/projects/${projectId}/stages/${stage}/runs`, query, STAGE_RUNS)
  return runs.ok ? ok(runs.data.sort((one, other) => one.number - other.number)) : runs
}

export interface RunQuery {
  limit?: number
  projectId?: string | null
  stage?: number | null
  iteration?: number | null
  status?: RunStatus[]
  cursor?: string | null
}

export interface RunPage {
  runs: Run[]
  /** Leads to the next page when it is asked for with it. */
  nextCursor: string | null
}

/** One page of all runs. Invalid parts of the query are left out. */
export async function listRuns(query: RunQuery = {}): Promise<Result<RunPage>> {
  const limit = Number.isInteger(query.limit) ? Math.min(Math.max(Number(query.limit), 1), 100) : 50
  const params = new URLSearchParams({ limit: String(limit) })
  if (isText(query.projectId)) params.set('projectId', query.projectId)
  if (isPositive(query.stage)) params.set('stage', String(query.stage))
  if (isPositive(query.iteration)) params.set('iteration', String(query.iteration))
  for (const status of Array.isArray(query.status) ? query.status : []) {
    if (RUN_STATUSES.includes(status)) params.append('status', status)
  }
  if (isText(query.cursor)) params.set('cursor', query.cursor)
  const page = await send<Run[] | null>('GET', `/runs?${params}`)
  return page.ok ? ok({ runs: page.data.data ?? [], nextCursor: nextCursor(page.data) }) : page
}

const isPositive = (value: unknown) => Number.isInteger(value) && Number(value) > 0

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

// ── Logs ─────────────────────────────────────────────────────────────────────────────────────────────────────────

/** In lines. Stages rebuild their record from the whole log, which may be long: so it is read in few large pages. */
const LOG_PAGE = '10000'
/** So many lines are shown to people who follow a log. */
const SHOWN_LINES = 400

/** Whether the application has written the line for itself to read again. Such lines were redacted when they were made. */
const isEvent = ({ stream, text }: Pick<RunLogChunk, 'stream' | 'text'>) =>
  stream === 'system' && /^plovin:(?:event|git|deploy) /.test(text)

/** With a key, the service adds the lines only once, however often they are sent. */
export const appendRunLogs = (runId: string, chunks: readonly RunLogChunk[], key?: string) =>
  call<{ lastSeq: number }>(
    'POST',
    path`/runs/${runId}/logs`,
    { chunks: chunks.map(chunk => (isEvent(chunk) ? { ...chunk, text: exact(chunk.text) } : chunk)) },
    key ? { 'idempotency-key': key } : {},
  )

/** The end of the log, for people to follow. */
export async function getRunLogs(
  runId: string,
): Promise<Result<{ lines: RunLogLine[]; truncated: boolean }>> {
  // A service that doesn't know `tail` sends everything, from which the end is kept.
  const lines = await readLog(runId, { tail: String(SHOWN_LINES) }, SHOWN_LINES)
  if (!lines.ok) return lines
  const firstSeq = lines.data[0]?.seq ?? 1
  return ok({ lines: lines.data.map(beginningOf), truncated: firstSeq > 1 })
}

/** In characters. A line may hold a whole drawing, which would keep the window busy. */
const LONGEST_SHOWN = 4000
const beginningOf = (line: RunLogLine): RunLogLine =>
  line.text.length > LONGEST_SHOWN ? { ...line, text: `${line.text.slice(0, LONGEST_SHOWN)}…` } : line

export const getAllRunLogs = (runId: string): Promise<Result<RunLogLine[]>> => readLog(runId)

/** All lines that follow the one with this number. */
export const getRunLogsAfter = (
  runId: string,
  seq: number,
  stream?: RunLogChunk['stream'],
): Promise<Result<RunLogLine[]>> =>
  readLog(runId, { ...(seq && { cursor: String(seq) }), ...(stream && { stream }) })

/** The lines of one stream, or of one tool call or deployment step. */
export const getRunLogsWhere = (
  runId: string,
  { stream, toolInvocationId }: { stream?: RunLogChunk['stream']; toolInvocationId?: string },
): Promise<Result<RunLogLine[]>> =>
  readLog(runId, { ...(stream && { stream }), ...(toolInvocationId && { toolInvocationId }) })

const readLog = (runId: string, query: Record<string, string> = {}, last?: number) =>
  readPages(path`/runs/${runId}/logs`, { limit: LOG_PAGE, ...query }, { last, each: withoutSecrets })

/** A value may have become a secret after it was written down. */
const withoutSecrets = (line: RunLogLine): RunLogLine =>
  isEvent(line) ? line : { ...line, text: redact(line.text) }
