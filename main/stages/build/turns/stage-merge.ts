// What others have pushed to the stage's own branch, or to the base branch, conflicts with what was mended: an agent brings them
// together. The merge of the round takes it from there.

import { Failed, newFailure } from '../../../core/result'
import {
  concludeStageMerge,
  startBaseMerge,
  stashPhaseWork,
  type Tree,
  unresolvedConflicts,
} from '../../../git'
import type { Drive } from '../../common/drive'
import { targetOf } from '../../common/record'
import { isStopped } from '../../common/work'
import { leakReason, leaksIn } from '../agent/leaks'
import { parseOutcome } from '../agent/outcome'
import { PULL_REQUEST_PROTOCOL, pullRequestPrompt } from '../agent/pull-request-prompt'
import { TASK_TURN } from '../agent/tools'
import type { Stage06Memory } from '../phases/memory'
import { patchCost } from '../phases/service'
import { log, updateWorking } from '../phases/store'
import { fixTaskKey } from '../phases/terminal'
import { askToTheEnd, withTerminal } from './frame'

/** Others' commits on the same branch are merged first, then the base branch. */
const MOST_MERGES = 3

/** Throws when it doesn't work: the merge is given up then, and what was done of it waits in git's stash. */
export async function joinOthers(record: Stage06Memory, drive: Drive, tree: Tree): Promise<void> {
  const { run, env } = drive
  const target = targetOf(record)
  for (let count = 0; count < MOST_MERGES && !isStopped(drive); count++) {
    const head = await tree.head()
    const merge = await startBaseMerge(target, { env })
    if (!merge) return
    const { base: from, conflicts } = merge
    try {
      if (conflicts.length) await resolve(record, drive, tree, { from, conflicts, head })
      const subject = `Merge ${from} into ${tree.branch}`
      const body = conflicts.length ? `Conflicts resolved: ${conflicts.join(', ')}.` : ''
      await concludeStageMerge(target, { subject, body, run }, { env })
    } catch (error) {
      await stashPhaseWork(target, `a merge of ${from} (not committed)`, { env }).catch(() => null)
      throw error
    }
  }
}

interface Conflict {
  /** "main", "origin/plovin/stage-06-implementation" */
  from: string
  conflicts: string[]
  head: string | null
}

const LABEL = 'Merge'

async function resolve(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  { from, conflicts, head }: Conflict,
): Promise<void> {
  const scene = { key: fixTaskKey(LABEL), focus: null }
  await withTerminal(record, drive, tree, scene, async tracker => {
    updateWorking(record, { task: null, planning: false, fixing: true, activity: `Merging ${from}…` })
    log(record, drive.run, { type: 'fix-task-start', taskId: LABEL, findingId: null, name: `Merge ${from}` })
    const answer = await askToTheEnd(
      record,
      drive,
      tree,
      tracker,
      () => ({
        ...TASK_TURN,
        purpose: 'pr-fix',
        integrations: 'fix',
        prompt: pullRequestPrompt({
          project: record.project.name,
          phase: null,
          pullRequest: null,
          base: tree.base,
          merging: from,
          conflicts: conflicts.map(path => ({ path, reason: null, lockfile: false })),
          failing: [],
          attempt: 1,
          stopped: null,
        }),
        appendSystemPrompt: PULL_REQUEST_PROTOCOL,
        activity: ({ name }) => `${name} is merging ${from}…`,
      }),
      { label: LABEL },
    )
    await drive.check().catch(() => {})
    const { subject, blocked, question } = parseOutcome(answer.text)
    const left = await unresolvedConflicts(targetOf(record), conflicts)
    const reason = answer.ok
      ? (blocked ??
        question ??
        (left.length ? `conflicts are still in ${left.join(', ')}.` : null) ??
        leakReason(await leaksIn(tree, drive, head, { merges: true })) ??
        (subject ? null : 'the agent didn’t say whether the merge is finished.'))
      : answer.error
    const stopped = isStopped(drive)
    const outcome = stopped ? 'stopped' : reason ? 'failed' : 'done'
    const { tokens, model } = tracker
    tracker.tokens = 0
    const spent = { costUsd: answer.costUsd, tokens, model }
    log(record, drive.run, { type: 'fix-task-end', taskId: LABEL, outcome, reason, commit: null, ...spent })
    patchCost(record, drive.run)
    drive.signal.throwIfAborted()
    if (reason) throw new Failed(newFailure('failed', `Couldn’t merge ${from}: ${reason}`, answer.way))
  })
}
