// Has an agent solve the conflicts between the fixes of later stages' findings and what others have pushed, to the stage's own
// branch or to the base branch. Afterwards, the fixes can be merged.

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
import type { FixOutcome } from '../phases/records'
import { patchCost } from '../phases/service'
import { log, updateWorking } from '../phases/store'
import { fixTaskKey } from '../phases/terminal'
import { askToTheEnd, withTerminal } from './frame'

/** Usually there are two: others' commits on the same branch, then the base branch. Somebody may push again meanwhile. */
const MOST_MERGES = 3

/** Throws when it doesn't work. The merge is given up then, and what the agent has done of it is kept in git's stash. */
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
  /** What is merged in: "main", "origin/plovin/stage-06-implementation" */
  from: string
  /** Paths of the files with conflicts. */
  conflicts: string[]
  /** The last commit before the merge. */
  head: string | null
}

/** Stands for the merge where other turns have the name and the id of a task. */
const LABEL = 'Merge'

async function resolve(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  { from, conflicts, head }: Conflict,
): Promise<void> {
  /** Why the merge can't be concluded. Null: it can. */
  const whyUnfinished = async (text: string, unresolved: readonly string[]) => {
    const { subject, blocked, question } = parseOutcome(text)
    if (blocked ?? question) return blocked ?? question
    if (unresolved.length) return `conflicts are still in ${unresolved.join(', ')}.`
    const leak = leakReason(await leaksIn(tree, drive, head, { merges: true }))
    if (leak) return leak
    return subject ? null : 'the agent didn’t say whether the merge is finished.'
  }

  // No task or phase is in focus: the screen shows the round of fixes.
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
          // Others' work is merged into the stage's own branch, which belongs to no phase and has no pull request.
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
    // When somebody else has the run now, this aborts the signal, and `isStopped` below throws.
    await drive.check().catch(() => {})

    const unresolved = await unresolvedConflicts(targetOf(record), conflicts)
    const reason = answer.ok ? await whyUnfinished(answer.text, unresolved) : answer.error
    let outcome: FixOutcome = reason ? 'failed' : 'done'
    if (isStopped(drive)) outcome = 'stopped'

    const { tokens, model } = tracker
    // The screen adds the tracker's tokens to those of the log: without this, they would be counted twice.
    tracker.tokens = 0
    log(record, drive.run, {
      type: 'fix-task-end',
      taskId: LABEL,
      outcome,
      reason,
      commit: null,
      costUsd: answer.costUsd,
      tokens,
      model,
    })
    patchCost(record, drive.run)
    drive.signal.throwIfAborted()
    if (reason) throw new Failed(newFailure('failed', `Couldn’t merge ${from}: ${reason}`, answer.way))
  })
}
