// One turn of an agent that mends one finding, and the commit of what it has changed.

import { AGENT_PRODUCT, endedWith } from '../../../agents'
import { failureOf, type WayOn } from '../../../core/result'
import {
  type CommitMessage,
  commitStage,
  lockedGit,
  plumbing,
  type StageTarget,
  type Tree,
} from '../../../git'
import type { Drive } from '../../common/drive'
import { placeOf } from '../../common/findings'
import { pad2 } from '../../common/record'
import type { FindingRecord } from '../../common/records'
import type { Answer } from '../../common/turn'
import { isStopped } from '../../common/work'
import { writtenSince } from '../../common/written-since'
import { type Ending, endingOf, type RunTurn, runToTheEnd } from '../agent/ending'
import { leakReason, leaksIn } from '../agent/leaks'
import { subjectOr, uncapitalized } from '../agent/subjects'
import { FIX_TURN } from '../agent/tools'
import { ignoreMasses } from '../turns/ignored'
import { FIX_PROTOCOL, type FindingToFix, fixPrompt } from './prompt'

export interface FixRequest extends FindingToFix {
  /** The pipeline service's task for it. */
  taskId: string | null
  /** The system prompt, where it says more than `FIX_PROTOCOL`. */
  protocol?: string
  /** What an earlier attempt, that was cut off, has left changed: it belongs to this one. */
  left?: readonly string[]
}

export type FixResult = Pick<Answer, 'costUsd' | 'model' | 'text'> & {
  /** The files that the turn has changed, whatever became of it, but for the stages' own. */
  changed: string[]
} & (
    | { outcome: 'commit'; subject: string | null }
    | {
        outcome: 'blocked' | 'failed'
        reason: string
        /** Where the user can mend that. */
        way: WayOn | null
        isIdle?: Ending['isIdle']
      }
    | { outcome: 'stopped' }
  )

/** What an agent is to mend, whoever has found it. */
interface Mending extends Pick<FixRequest, 'left'> {
  prompt: string
  protocol: string
  taskId?: string | null
}

export const fixFinding = (
  job: Pick<Drive, 'signal' | 'env'>,
  tree: Tree,
  { taskId, protocol = FIX_PROTOCOL, left, ...finding }: FixRequest,
  ask: RunTurn,
): Promise<FixResult> => mendWithAgent(job, tree, { taskId, protocol, left, prompt: fixPrompt(finding) }, ask)

/** Whatever the agent does is a result. */
export async function mendWithAgent(
  { signal, env }: Pick<Drive, 'signal' | 'env'>,
  tree: Tree,
  { prompt, protocol, taskId, left = [] }: Mending,
  ask: RunTurn,
): Promise<FixResult> {
  const head = await tree.head()
  const before = await tree.changed()
  const others = before.filter(path => !left.includes(path))
  const since = Date.now()
  const answer = await runToTheEnd({ signal }, ask, () => ({
    ...FIX_TURN,
    purpose: 'fix',
    taskId,
    integrations: 'fix',
    prompt,
    question: prompt,
    appendSystemPrompt: protocol,
  })).catch(brokenOff)
  const { engine, costUsd, model, text } = answer
  // What the user was changing isn't the agent's to commit.
  const isOwn = (path: string) => !path.startsWith('.vask/') && !others.includes(path)
  await ignoreMasses(tree, undefined, others)
  const changed = (await tree.changed(head)).filter(isOwn)
  const result = { costUsd, model, text, changed }
  const end = endingOf(answer, { stopped: isStopped({ signal }), untouched: !changed.length })
  const { outcome, reason, way, isIdle, subject } = end
  // An agent that commits by itself takes along what the user was changing, and half a fix would be merged with the next commit.
  if (head && (others.length || outcome !== 'done')) await tree.uncommitAgents(head)
  const leak = leakReason(await leaksIn(tree, { env }, head, { paths: changed }))
  if (outcome === 'stopped') return { ...result, outcome }
  if (outcome === 'failed' || !engine) return { ...result, outcome: 'failed', reason: `${reason}`, way }
  if (leak) return { ...result, outcome: 'blocked', reason: leak, way }
  if (outcome === 'done') return { ...result, outcome: 'commit', subject }
  const [shared] = isIdle ? writtenSince(tree, others, since) : []
  const did = shared
    ? `changed ${shared}, which has changes of yours that aren’t committed: run the check again, and commit that file yourself.`
    : 'finished without changing any file.'
  const idle = isIdle && { reason: `${AGENT_PRODUCT[engine]} ${did}`, isIdle }
  return { ...result, outcome: 'blocked', reason: `${reason}`, way, ...idle }
}

const brokenOff = (error: unknown) => ({
  ...endedWith(failureOf(error)),
  engine: null,
  costUsd: 0,
  model: null,
  text: '',
})

interface Fix {
  finding: FindingRecord
  /** As people read it. */
  checkName: string
  taskId: string | null
  /** What the agent proposes. */
  subject: string | null
  changed: string[]
}

/** Commits and publishes these files alone. Null: it didn't work, and the stage's note on its branch says why. */
export async function commitMended(
  { run, env }: Pick<Drive, 'run' | 'env'>,
  tree: Tree,
  target: StageTarget,
  wording: Omit<CommitMessage, 'run'>,
  changed: string[],
): Promise<string | null> {
  const head = await tree.head()
  const waiting = await tree.changed()
  await commitStage(target, { ...wording, run }, { env, paths: changed })
  const now = await tree.head()
  // The agent may have committed everything itself.
  return now !== head || !changed.some(path => waiting.includes(path)) ? now : null
}

export const commitFix = (
  drive: Pick<Drive, 'run' | 'env'>,
  tree: Tree,
  target: StageTarget,
  { finding, checkName, taskId, subject, changed }: Fix,
): Promise<string | null> => {
  const wording = {
    subject: fixSubject(subject, finding, target.stage.number),
    body: fixBody(checkName, finding, taskId),
  }
  return commitMended(drive, tree, target, wording, changed)
}

export const fixSubject = (
  proposed: string | null,
  { title }: Pick<FindingRecord, 'title'>,
  stage: number,
): string => subjectOr(proposed, `fix(stage-${pad2(stage)}): ${uncapitalized(title)}`)

const ofTask = (taskId: string) => ` · task ${taskId}`

const fixBody = (
  checkName: string,
  { id, title, file, line }: Pick<FindingRecord, 'id' | 'title' | 'file' | 'line'>,
  taskId: string | null,
): string => {
  const place = file ? ` at ${placeOf({ file, line })}` : ''
  return `Fixes the ${checkName} finding “${title}”${place}.\nFinding ${id}${taskId ? ofTask(taskId) : ''}`
}

/** The commit of a fix that was made since then. Null: there is none. */
export const fixSince = (
  target: StageTarget,
  taskId: string,
  since: string,
  env: Drive['env'],
): Promise<string | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      // Git counts in whole seconds.
      const time = `--since=${Math.floor(Date.parse(since) / 1000)}`
      const which = ['-1', time, '--fixed-strings', `--grep=${ofTask(taskId)}`]
      return (
        (await plumbing.gitOrThrow(handle, ['log', '--format=%H', ...which, 'HEAD', '--'])).trim() || null
      )
    },
    { env, by: target, inFolder: true },
  )
