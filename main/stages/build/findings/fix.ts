// Has an agent mend one finding, and commits what it has changed.

import { AGENT_PRODUCT, endedWith } from '../../../agents'
import { failureOf, type WayOn } from '../../../core/result'
import {
  type CommitMessage,
  commitStage,
  lockedGit,
  plumbing,
  type StageTarget,
  type Tree,
  troubleOf,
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
  /** The system prompt. Without it, `FIX_PROTOCOL`. */
  protocol?: string
}

export type FixResult = Pick<Answer, 'costUsd' | 'model' | 'text'> & {
  /** The files that the agent has changed, also when the fix didn't work. The stages' documents aren't among them. */
  changed: string[]
} & (
    | { outcome: 'commit'; subject: string | null }
    | {
        outcome: 'blocked' | 'failed'
        reason: string
        /** Where the user can mend that. */
        way: WayOn | null
        /** The agent has changed nothing. */
        isIdle?: Ending['isIdle']
      }
    | { outcome: 'stopped' }
  )

/** What an agent is told to mend: a finding of a check, or something else. */
interface Mending {
  prompt: string
  protocol: string
  taskId?: string | null
}

export const fixFinding = (
  job: Pick<Drive, 'signal' | 'env'>,
  tree: Tree,
  { taskId, protocol = FIX_PROTOCOL, ...finding }: FixRequest,
  runTurn: RunTurn,
): Promise<FixResult> => mendWithAgent(job, tree, { taskId, protocol, prompt: fixPrompt(finding) }, runTurn)

/**
 * Runs the agent and looks at what it has changed, and what an earlier attempt had changed that was cut off. Nothing is committed
 * yet. A turn that fails is a result, too.
 */
export async function mendWithAgent(
  { signal, env }: Pick<Drive, 'signal' | 'env'>,
  tree: Tree,
  { prompt, protocol, taskId }: Mending,
  runTurn: RunTurn,
): Promise<FixResult> {
  const head = await tree.head()
  const { users: usersFiles } = await tree.uncommitted()
  const startedAt = Date.now()
  const answer = await runToTheEnd({ signal }, runTurn, () => ({
    ...FIX_TURN,
    purpose: 'fix',
    taskId,
    integrations: 'fix',
    prompt,
    question: prompt,
    appendSystemPrompt: protocol,
  })).catch(answerOfError)
  const { engine, costUsd, model, text } = answer

  // Folders with thousands of new files, as installed packages, get into .gitignore, unless the user was changing something there.
  await ignoreMasses(tree, { exceptFor: usersFiles })
  const { users, shared, unsure, checks } = await tree.uncommitted()
  const isAgents = (path: string) => !path.startsWith('.vask/') && ![...users, ...checks].includes(path)
  const changed = (await tree.changedFiles(head)).filter(isAgents)
  const ending = endingOf(answer, { stopped: isStopped({ signal }), untouched: !changed.length })
  const { outcome, reason, way, isIdle, subject } = ending

  // An agent may have committed by itself: half a fix would be merged with the next commit.
  if (head && outcome !== 'done') await tree.uncommitAgentWork(head)
  const leak = leakReason(await leaksIn(tree, { env }, head, { paths: changed }))

  const result = { costUsd, model, text, changed }
  if (outcome === 'stopped') return { ...result, outcome }
  if (outcome === 'failed' || !engine) return { ...result, outcome: 'failed', reason: `${reason}`, way }
  if (leak) return { ...result, outcome: 'blocked', reason: leak, way }
  if (outcome === 'done') return { ...result, outcome: 'commit', subject }
  if (!isIdle) return { ...result, outcome: 'blocked', reason: `${reason}`, way }

  // The agent may have mended it in a file of the user's, which isn't committed.
  const [usersFile] = writtenSince(tree, [...shared, ...unsure], startedAt)
  const whatItDid = usersFile
    ? `changed ${usersFile}, which has changes of yours that aren’t committed: run the check again, and tick that file when you are asked for it.`
    : 'finished without changing any file.'
  return { ...result, outcome: 'blocked', reason: `${AGENT_PRODUCT[engine]} ${whatItDid}`, way, isIdle }
}

/** The answer of a turn that has thrown. */
const answerOfError = (error: unknown) => ({
  ...endedWith(failureOf(error)),
  engine: null,
  costUsd: 0,
  model: null,
  text: '',
})

interface Fix {
  finding: FindingRecord
  /** The check's name as people read it: "ESLint" */
  checkName: string
  taskId: string | null
  /** The subject that the agent proposes. */
  subject: string | null
  changed: string[]
}

/**
 * Commits and publishes only these files, and answers the commit. Null: it didn't work, and the stage's note on its branch says
 * why.
 */
export async function commitMended(
  { run, env }: Pick<Drive, 'run' | 'env'>,
  tree: Tree,
  target: StageTarget,
  wording: Omit<CommitMessage, 'run'>,
  changed: string[],
): Promise<string | null> {
  const headBefore = await tree.head()
  const uncommitted = await tree.changedFiles()
  await commitStage(target, { ...wording, run }, { env, paths: changed })
  const head = await tree.head()
  // The agent may have committed everything itself: then there was nothing left to commit.
  const wasCommitted = !changed.some(path => uncommitted.includes(path))
  return head !== headBefore || wasCommitted ? head : null
}

/** Says why a fix isn't committed, for people and for the agent that tries it again. */
export function notCommitted(target: StageTarget): string {
  const trouble = troubleOf(target)
  return trouble ? `Couldn’t commit the fix: ${trouble}` : 'Couldn’t commit the fix.'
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

/** Stands in the fix's commit message, by which `fixSince` finds the commit. */
const taskMark = (taskId: string) => ` · task ${taskId}`

const fixBody = (
  checkName: string,
  { id, title, file, line }: Pick<FindingRecord, 'id' | 'title' | 'file' | 'line'>,
  taskId: string | null,
): string => {
  const place = file ? ` at ${placeOf({ file, line })}` : ''
  return `Fixes the ${checkName} finding “${title}”${place}.\nFinding ${id}${taskId ? taskMark(taskId) : ''}`
}

/** The commit of the task's fix, when one was made since this time. Null: there is none. */
export const fixSince = (
  target: StageTarget,
  taskId: string,
  since: string,
  env: Drive['env'],
): Promise<string | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      const sinceSeconds = Math.floor(Date.parse(since) / 1000)
      const filters = ['-1', `--since=${sinceSeconds}`, '--fixed-strings', `--grep=${taskMark(taskId)}`]
      const sha = await plumbing.must(handle, ['log', '--format=%H', ...filters, 'HEAD', '--'])
      return sha.trim() || null
    },
    { env, by: target, inFolder: true },
  )
