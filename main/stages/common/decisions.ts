// The user's edits of what a stage has made. They count at once, are written into the log one by one, and reach the
// repository in batches.

import { fail, type Result } from '../../core/result'
import { commitLater, commitNow, commitStage } from '../../git'
import { type Fold, line, log } from './log'
import { newestRun, type StageRecord, targetOf } from './stage-record'
import type { StageStore } from './store'
import { messageOf } from './work'

/** A record whose result the user may edit. */
export interface Curated<D> extends StageRecord {
  /** Made and shown, but not in the log yet. */
  pending: D[]
}

export interface Curation<R, D> {
  fold: Fold<R>
  /** Writes the documents into the checkout. */
  write(r: R): Promise<void>
  message(r: R, decisions: D[]): { subject: string; body: string | null }
}

/** What isn't committed yet, by the id of its commit. */
const uncommitted = new Map<string, unknown[]>()

const commitId = ({ project, stage }: StageRecord) => `${project.id}:${stage.number}`

export async function curate<D, R extends Curated<D>, V>(
  store: StageStore<R, V>,
  r: R,
  decision: D,
  curation: Curation<R, D>,
): Promise<Result<V>> {
  r.pending = [...r.pending, decision]
  store.emit(r)
  const write = async () => {
    const run = newestRun(r)
    try {
      if (run) await log(r, run, [line.event({ type: 'decision', decision })], curation.fold)
    } finally {
      r.pending = r.pending.filter(other => other !== decision)
    }
  }
  const written = r.writes.then(write)
  r.writes = written.catch(() => {})
  try {
    await written
  } catch (error) {
    store.emit(r)
    return fail('save_failed', `Couldn’t save the change: ${messageOf(error)}`)
  }
  commitSoon(r, decision, curation)
  return store.reply(r)
}

function commitSoon<D, R extends Curated<D>>(r: R, decision: D, { write, message }: Curation<R, D>): void {
  if (!r.checkout) return
  const id = commitId(r)
  uncommitted.set(id, [...(uncommitted.get(id) ?? []), decision])
  commitLater(id, async () => {
    const decisions = (uncommitted.get(id) ?? []) as D[]
    uncommitted.delete(id)
    if (!decisions.length || !r.checkout) return
    await write(r)
    await commitStage(targetOf(r), { ...message(r, decisions), run: newestRun(r) })
  })
}

/** Before an agent works on the documents, or people approve them. */
export async function settle(r: StageRecord): Promise<void> {
  await r.writes
  await commitNow(commitId(r))
}
