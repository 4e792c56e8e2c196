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
  files(r: R): StageFile[]
  /** Over the list of several changes: "Feature list changes:" */
  title: string
  /** What each of them does: "exclude Refunds" */
  describe(r: R, decisions: readonly D[]): string[]
  /** Where parts of a decision are read on as they are. */
  event?: (event: { type: 'decision'; decision: D }) => RunLogChunk
}

const LONGEST_SUBJECT = 120

/** What isn't committed yet, by the id of its commit. */
const uncommitted = new Map<string, unknown[]>()

const commitId = ({ project, stage }: StageRecord) => `${project.id}:${stage.number}`

export function curate<D, K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  r: R,
  decision: D,
  curation: Curation<R, D>,
): Result<StageViews[K]> {
  const run = newestRun(r)
  if (run) store.log(r, run, [(curation.event ?? line.event)({ type: 'decision', decision })])
  store.emit(r)
  commitSoon(r, decision, curation)
  return store.reply(r)
}

function commitSoon<D, R extends StageRecord>(
  r: R,
  decision: D,
  { files, title, describe }: Curation<R, D>,
): void {
  if (!r.checkout) return
  const id = commitId(r)
  uncommitted.set(id, [...(uncommitted.get(id) ?? []), decision])
  commitLater(id, async () => {
    const decisions = (uncommitted.get(id) ?? []) as D[]
    uncommitted.delete(id)
    if (!decisions.length || !r.checkout) return
    const described = describe(r, decisions)
    const subject = `docs(stage-${pad2(r.stage.number)}): ${described.join(', ')}`.slice(0, LONGEST_SUBJECT)
    const list = described.map(description => `- ${description}`)
    const body = described.length > 1 ? [title, ...list].join('\n') : null
    await commitFiles(targetOf(r), { subject, body, run: newestRun(r) }, files(r), { isMade: true })
  })
}

/** Before an agent works on the documents, or people approve them. */
export const settle = (r: StageRecord): Promise<void> => commitNow(commitId(r))
