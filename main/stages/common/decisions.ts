// The user's edits of what a stage has made. They count at once, are written into the log one by one, and reach the
// repository in batches.

import type { StageViews } from '../../core/bridge/stage-views'
import type { Result } from '../../core/result'
import { commitFiles, commitLater, commitNow, type StageFile } from '../../git'
import type { RunLogChunk, StageKind } from '../../session/records'
import { line } from './log'
import { newestRun, pad2, type StageRecord, targetOf } from './record'
import type { StageStore } from './store-types'

export interface Curation<R, D> {
  /** The documents as they are now. */
  files(record: R): StageFile[]
  /** Over the list of several changes: "Feature list changes:" */
  title: string
  /** What each of them does: "exclude Refunds" */
  describe(record: R, decisions: readonly D[]): string[]
  /** Where parts of a decision are read on as they are. */
  event?: (event: { type: 'decision'; decision: D }) => RunLogChunk
}

const LONGEST_SUBJECT = 120

/** What isn't committed yet, by the id of its commit. */
const uncommitted = new Map<string, unknown[]>()

const commitId = ({ project, stage }: StageRecord) => `${project.id}:${stage.number}`

export function curate<D, K extends StageKind, R extends StageRecord>(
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
    const described = describe(record, decisions)
    const subject = `docs(stage-${pad2(record.stage.number)}): ${described.join(', ')}`.slice(
      0,
      LONGEST_SUBJECT,
    )
    const list = described.map(description => `- ${description}`)
    const body = described.length > 1 ? [title, ...list].join('\n') : null
    await commitFiles(targetOf(record), { subject, body, run: newestRun(record) }, files(record), {
      isMade: true,
    })
  })
}

/** Before an agent works on the documents, or people approve them. */
export const settle = (record: StageRecord): Promise<void> => commitNow(commitId(record))
