// The part of a stage's store that writes and reads the logs of its runs. A line that was just written and one that is
// read again after a restart are folded into the record by the same function, so both lead to the same record.

import { ok, type Result } from '../../core/result'
import { type Fact, getRunLogsAfter, outboxOf } from '../../session'
import type { Run, RunLogChunk, RunLogLine, StageKind } from '../../session/records'
import { parseLine } from './log'
import type { StageRecord } from './record'
import type { StageSpec } from './store-types'

export interface RunLogs<R extends StageRecord> {
  /** Folds all that has happened so far into a record that was just made. */
  readAll(record: R): Promise<Result<unknown>>
  /** Folds what others have written into the run's log since it was last read. */
  readOn(record: R, run: Run): Promise<void>
  /** Folds the lines into the record at once, and sends them to the run's log. It never waits. */
  write(record: R, run: Run, lines: readonly RunLogChunk[]): void
  /** Sends a request that the service must get, however late. */
  post(record: R, fact: Fact): void
  /** Ends when the service has got everything that was written. */
  delivered(record: R, signal?: AbortSignal): Promise<void>
  /** How often something was written for the project. What was read before the number grew may lack the newest lines. */
  writeCount(projectId: string): number
}

export function runLogs<K extends StageKind, R extends StageRecord>(spec: StageSpec<K, R>): RunLogs<R> {
  const writeCounts = new Map<string, number>()
  const writeCount = (projectId: string) => writeCounts.get(projectId) ?? 0
  const countWrite = ({ project }: R) => writeCounts.set(project.id, writeCount(project.id) + 1)

  /** Keeps on disk what the service hasn't heard yet, and sends it. */
  const outbox = ({ project, stage }: R) => outboxOf(project.id, stage.number)

  async function readAll(record: R): Promise<Result<unknown>> {
    // Most of what the agents print changes no record. Stages with much of it have only the lines of one stream read (`only`).
    const { runs, only } = spec.logs?.(record) ?? { runs: record.runs }
    const logs = await Promise.all(runs.map(run => getRunLogsAfter(run.id, 0, only)))
    for (const [index, log] of logs.entries()) {
      if (!log.ok) return log
      foldNewLines(record, runs[index]!, log.data)
    }

    // What the service hasn't heard yet isn't in its logs.
    for (const { run: runId, chunks } of outbox(record).unsent()) {
      const run = runs.find(({ id }) => id === runId)
      if (run) {
        for (const chunk of chunks) foldLine(record, run, chunk)
      }
    }
    return ok(null)
  }

  async function readOn(record: R, run: Run): Promise<void> {
    const log = await getRunLogsAfter(run.id, record.readUpTo[run.id] ?? 0, spec.logs?.(record).only)
    if (log.ok) foldNewLines(record, run, log.data)
  }

  function foldNewLines(record: R, run: Run, lines: readonly RunLogLine[]): void {
    // Two may have asked for the same lines at once.
    const readUpTo = record.readUpTo[run.id] ?? 0
    for (const line of lines) {
      if (line.seq > readUpTo) foldLine(record, run, line, line.seq)
    }
    record.readUpTo[run.id] = Math.max(readUpTo, lines.at(-1)?.seq ?? 0)
  }

  /** `seq` is the line's place in the log. Null: it is still on its way there. */
  function foldLine(
    record: R,
    run: Run,
    { text, ts }: Pick<RunLogChunk, 'text' | 'ts'>,
    seq: number | null = null,
  ): void {
    const line = parseLine(text, ts, { run: run.number, seq })
    // What git has done is in the log for the screens, and changes no record.
    if (!line || line.kind === 'git') return

    // A line is sent again when the answer to the first attempt was lost, and then it is in the log twice.
    if (record.foldedStamps.has(ts)) {
      if (seq !== null) record.arrivedLines.set(ts, seq)
      return
    }
    record.foldedStamps.add(ts)
    spec.fold(record, line)
  }

  return {
    readAll,
    readOn,
    write(record, run, lines) {
      if (!lines.length) return
      outbox(record).log(run.id, [...lines])
      countWrite(record)
      for (const line of lines) foldLine(record, run, line)
    },
    post(record, fact) {
      outbox(record).post(fact)
      countWrite(record)
    },
    delivered: (record, signal) => outbox(record).delivered(signal),
    writeCount,
  }
}
