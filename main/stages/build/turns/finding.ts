// Mends what a later stage has found: one turn for each fix task, committed on the stage's own branch.

import { plural } from '../../../../common/amounts'
import { checkKeyOf } from '../../../../common/checks'
import { isSetup } from '../../../../common/finding-rules'
import { stashPhaseWork, type Tree } from '../../../git'
import type { PhaseTask } from '../../../session/records'
import type { Drive } from '../../common/drive'
import { type Found, findingsOfRun } from '../../common/findings'
import { pad2, targetOf } from '../../common/record'
import { oneLine } from '../../common/text'
import { isStopped } from '../../common/work'
import { commitFix, fixFinding, fixSince } from '../findings/fix'
import type { Stage06Memory } from '../phases/memory'
import type { FixOutcome } from '../phases/records'
import { returnSource } from '../phases/returns'
import { noteFixTask, patchCost } from '../phases/service'
import { log, updateWorking } from '../phases/store'
import { fixTaskKey } from '../phases/terminal'
import { documentsIn } from './documents'
import { inTerminal, withTerminal } from './frame'

const LONGEST_LABEL = 80

interface FindingIndex {
  get(findingId: string | null): Promise<Found | null>
}

/** What a run has found, read when the first of it is needed. */
export function findingsOf(runId: string | null): FindingIndex {
  let read: Promise<Map<string, Found>> | null = null
  return {
    async get(findingId) {
      read ??= findingsOfRun(runId)
      return (findingId && (await read).get(findingId)) || null
    },
  }
}

export async function fixTask(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  task: PhaseTask,
  findings: FindingIndex,
): Promise<FixOutcome> {
  const { run, env } = drive
  const { id: taskId, findingId, name } = task
  const label = oneLine(name, LONGEST_LABEL)
  const left = wasCutOff(record, taskId) ? await tree.changedFiles() : []
  const since = begunAt(record, taskId)
  const made = since && (await fixSince(targetOf(record), taskId, since, env))
  const scene = { key: fixTaskKey(taskId), focus: null }
  return withTerminal(record, drive, tree, scene, async tracker => {
    updateWorking(record, { task: null, planning: false, fixing: true, activity: `Reading “${label}”…` })
    noteFixTask(record, taskId, { status: 'in_progress', reason: null })
    log(record, run, { type: 'fix-task-start', taskId, findingId, name })
    let costUsd = 0
    const end = async (outcome: FixOutcome, reason: string | null = null, commit: string | null = null) => {
      const isCutOff = outcome === 'stopped'
      const isLeft = outcome === 'blocked' || outcome === 'failed'
      // The merge at the end of the round takes everything.
      const keepApart = () => stashPhaseWork(targetOf(record), `“${label}” fix (not committed)`, { env })
      const stash = isLeft ? await keepApart().catch(() => null) : null
      if (stash) tracker.info(`  · what was changed is in git stash: ${stash}`)
      noteFixTask(record, taskId, { status: isCutOff ? 'pending' : outcome, commitSha: commit, reason })
      const { tokens, model } = tracker
      tracker.tokens = 0
      log(record, run, { type: 'fix-task-end', taskId, outcome, reason, commit, costUsd, tokens, model })
      patchCost(record, run)
      return outcome
    }

    // The application has ended right behind the commit.
    if (made) return end('done', null, made)
    const found = await findings.get(findingId)
    if (!found) {
      const reason = `The finding couldn’t be read from stage ${pad2(returnSource(record))}’s run.`
      tracker.info(`✗ ${label} · ${reason}`)
      return end('blocked', reason)
    }
    const { finding, check } = found
    if (isSetup(finding.rule)) {
      const reason =
        `This is about a computer’s setup, which no agent can change. ${finding.fixHint ?? ''}`.trim()
      tracker.info(`✗ ${label} · ${reason}`)
      return end('blocked', reason)
    }
    const { features } = await documentsIn(tree.path, record.project)
    const request = {
      project: record.project.name,
      check: checkKeyOf(check.name),
      tool: check.name,
      finding,
      featuresDoc: features,
      taskId,
      left,
    }
    const result = await fixFinding(drive, tree, request, (askOf, conversation) =>
      inTerminal(record, drive, tree, tracker, { label })(
        async agent => ({
          ...(await askOf(agent)),
          activity: ({ name: agentName }) => `${agentName} is reading “${label}”…`,
        }),
        conversation,
      ),
    )
    costUsd = result.costUsd
    await drive.check().catch(() => {})
    if (isStopped(drive) || result.outcome === 'stopped') {
      tracker.info('Stopped. Its partial changes stay in the checkout.')
      return end('stopped', 'Stopped before it finished.')
    }
    if (result.outcome !== 'commit') {
      const { outcome, reason } = result
      tracker.info(`✗ ${outcome === 'blocked' ? 'Blocked' : 'Failed'}: ${reason}`)
      return end(outcome, reason)
    }
    const { subject, changed } = result
    updateWorking(record, { activity: `${label} · Committing the fix…` })
    const sha = await commitFix(drive, tree, targetOf(record), {
      finding,
      checkName: check.name,
      taskId,
      subject,
      changed,
    })
    if (!sha) {
      tracker.info('✗ The commit didn’t go through (see the branch note).')
      return end('failed', 'Couldn’t commit the fix.')
    }
    tracker.info(`  ✓ ${sha.slice(0, 7)} · ${plural(changed.length, 'file')}`)
    noteFixTask(record, taskId, { filesChanged: changed })
    return end('done', null, sha)
  })
}

/** The first time since it last came to an end. */
function begunAt({ events }: Stage06Memory, taskId: string): string | null {
  const own = events.filter(event => 'taskId' in event && event.taskId === taskId)
  return own[own.findLastIndex(({ type }) => type === 'fix-task-end') + 1]?.ts ?? null
}

/** What its agent had changed until then is still in the folder. */
export function wasCutOff({ events }: Stage06Memory, taskId: string): boolean {
  const last = events.findLast(event => 'taskId' in event && event.taskId === taskId)
  return last?.type === 'fix-task-start' || (last?.type === 'fix-task-end' && last.outcome === 'stopped')
}
