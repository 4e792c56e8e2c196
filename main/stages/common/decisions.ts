// The user's edits of what a stage has made, as a feature that is left out. Each one counts at once and is written into the
// run's log. The changed files are committed a little later, several edits in one commit.

import type { StageViews } from '../../core/bridge/stage-views'
import type { Result } from '../../core/result'
import { commitFiles, commitLater, commitNow, type StageFile } from '../../git'
import { isStageDone } from '../../pipeline'
import type { RunLogChunk, StageKind } from '../../session/records'
import { type LogLine, line } from './log'
import { newestRun, pad2, type StageRecord, targetOf } from './record'
import type { StageStore } from './store-types'

/** How a stage commits the decisions of its user. `D` is the type of a decision. */
export interface Curation<R, D> {
  /** The stage's documents with all decisions in them. */
  files(record: R): StageFile[]
  /** Stands over the list in the commit message when there are several changes: "Feature list changes:" */
  title: string
  /** A few words for each decision: "exclude Refunds" */
  describe(record: R, decisions: readonly D[]): string[]
  /** Makes the line for the log. Without it, `line.event` does, which hides whatever looks like a secret. */
  event?: (event: { type: 'decision'; decision: D }) => RunLogChunk
}

/** An edit, and the line of the log that tells of it. */
export interface LoggedEdit<D> {
  decision: D
  line: Pick<LogLine, 'id' | 'run' | 'seq'>
}

/**
 * The edits that count. While the stage is approved, those are the ones that its approval has seen. Others may arrive later,
 * when somebody was offline, and they count again once the stage is open for changes.
 */
export function countedEdits<D>(record: StageRecord, edits: readonly LoggedEdit<D>[]): D[] {
  const seenLines = isStageDone(record.stage) ? record.stage.gate.seenLines : null
  const wasSeen = ({ line: { id, run: runNumber, seq } }: LoggedEdit<D>) => {
    const run = record.runs.find(({ number }) => number === runNumber)
    const lastSeen = run && seenLines?.[run.id]
    if (lastSeen === undefined) return true
    const place = seq ?? record.arrivedLines.get(id)
    return place !== undefined && place <= lastSeen
  }
  return edits.filter(wasSeen).map(({ decision }) => decision)
}

const LONGEST_SUBJECT = 120

/** The decisions that aren't committed yet, by `commitId`. */
const uncommitted = new Map<string, unknown[]>()

const commitId = ({ project, stage }: StageRecord) => `${project.id}:${stage.number}`

/** Writes a decision into the run's log, which folds it into the record, and shows it. */
export function recordDecision<D, K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  decision: D,
  curation: Curation<R, D>,
): Result<StageViews[K]> {
  const run = newestRun(record)
  if (run) store.log(record, run, [(curation.event ?? line.event)({ type: 'decision', decision })])
  store.emit(record)
  commitSoon(record, decision, curation)
  return store.reply(record)
}

function commitSoon<D, R extends StageRecord>(
  record: R,
  decision: D,
  { files, title, describe }: Curation<R, D>,
): void {
  if (!record.checkout) return
  const id = commitId(record)
  uncommitted.set(id, [...(uncommitted.get(id) ?? []), decision])
  commitLater(id, async () => {
    const decisions = (uncommitted.get(id) ?? []) as D[]
    uncommitted.delete(id)
    if (!decisions.length || !record.checkout) return

    const changes = describe(record, decisions)
    const wholeSubject = `docs(stage-${pad2(record.stage.number)}): ${changes.join(', ')}`
    const subject = wholeSubject.slice(0, LONGEST_SUBJECT)
    const list = changes.map(change => `- ${change}`)
    const body = changes.length > 1 ? [title, ...list].join('\n') : null
    await commitFiles(targetOf(record), { subject, body, run: newestRun(record) }, files(record), {
      isGenerated: true,
    })
  })
}

/** Commits what is left to commit now. To be called before an agent works on the documents, or people approve them. */
export const commitDecisions = (record: StageRecord): Promise<void> => commitNow(commitId(record))
