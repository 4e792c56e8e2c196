// What can be asked of stage 01: to begin the conversation, to reply, to change and approve the documents. The user
// does so on the stage's screen, an AI teammate or another assistant without it.

import { givenText } from '../../../../common/json'
import { OS } from '../../../core/platform'
import { exact, getShellEnv } from '../../../core/process'
import { fail, messageOf, ok, type Result } from '../../../core/result'
import { assertToolsReady, ensureOpenCodeCommands } from '../../../integrations'
import { isStageDone, type StageDriver } from '../../../pipeline'
import { ownMemberId, startRun } from '../../../session'
import type { Approval, Run, RunLogChunk, Stage } from '../../../session/records'
import { approve, mustBeShown, notUpForApproval } from '../../common/approval'
import { line } from '../../common/log'
import { readyHere, whoCanHere } from '../../common/ready'
import { newestRun, workNow } from '../../common/record'
import { isOpen, putRun, stoppedBeforeReview } from '../../common/runs'
import { newStep, takeStep } from '../../common/steps'
import { isIdle } from '../../common/work'
import { updateCheckout } from './documents'
import { driver, handOverForReview, store, versionsOf } from './driver'
import { edit, openEditor, retryEdits } from './edits'
import { latestArtifact, phaseOf, premiseOf, runFailure, type Stage01Memory } from './memory'
import { APPROVAL_MESSAGE } from './prompts'
import type { AnswerItem, Stage01Phase, Stage01View } from './records'

const MAX_ANSWERS = 20
/** In characters. */
const MAX_TEXT = 4000
const MAX_ID = 64
/** So long an approval waits for an agent to stop. */
const STOP_MS = 15_000

type Answer = Promise<Result<Stage01View>>

const NOT_NOW = fail('invalid_state', 'This action isn’t available at this point of the stage.')

/**
 * Tells the agent what the user has said, when the stage is in one of these phases. All that this computer needs for it
 * is checked first: the run may be a colleague's, and must not be taken over by a computer that can't go on with it.
 */
async function tellAgent(
  projectId: string,
  phases: Stage01Phase[],
  lines: (record: Stage01Memory) => RunLogChunk[],
  params?: Record<string, unknown>,
): Answer {
  const found = await store.recordOf(projectId)
  if (!found.ok) return found
  const { stage, checkout } = found.data
  const blocked = (await assertToolsReady(stage)) ?? (await refuseWithoutAgent(stage))
  if (blocked) return blocked
  // In the first step, the repository is cloned as a part of the work, so that the screen shows it.
  const ready = checkout || phases.includes('not_started') ? ok(null) : await readyHere(projectId)
  if (!ready.ok) return ready

  const member = await ownMemberId()
  const speaker = member ? [line.event({ type: 'speaker', member: exact(member) })] : []
  return store.change(projectId, record => {
    const userLines = lines(record)
    if (!phases.includes(phaseForRequests(record))) return NOT_NOW
    return takeStep(
      driver,
      record,
      newStep(record, userLines.length ? [...speaker, ...userLines] : [], params),
    )
  })
}

/** An approved SPEC may still be changed when it comes from an earlier iteration, or is out of date. */
function phaseForRequests(record: Stage01Memory): Stage01Phase {
  const phase = phaseOf(record)
  const mayChange = record.stage.carried || record.stage.stale
  return phase === 'approved' && mayChange ? 'spec_review' : phase
}

async function start(projectId: string): Answer {
  return tellAgent(projectId, ['not_started'], record => {
    // An earlier run may have failed after the premise was said.
    const hasPremise = record.step !== null || record.entries.some(({ kind }) => kind === 'user')
    return hasPremise ? [] : [line.user(premiseOf(record.project))]
  })
}

/** The prompts begin with commands of the VASK pack. OpenCode may lack them, and gets them here. */
async function refuseWithoutAgent(stage: Stage): Promise<Result<never> | null> {
  const whoCan = await whoCanHere(stage)
  if (!whoCan.ok) return whoCan
  const { agent } = whoCan.data
  if (agent === 'chatgpt' || agent?.engine !== 'opencode') return null
  const added = await ensureOpenCodeCommands(await getShellEnv(), ['vask-start', 'vask-spec'])
  return added.ok ? null : { ok: false, error: { ...added.error, code: 'vask_missing' } }
}

async function reply(projectId: string, message: unknown): Answer {
  const text = givenText(message)
  if (!text) return fail('validation_failed', 'Write a message first.')
  return tellAgent(projectId, ['answering', 'brainstorm_review', 'spec_questions'], () => [line.user(text)])
}

async function answer(projectId: string, answers: unknown): Answer {
  const items = cleanAnswers(answers)
  if (!items) return fail('validation_failed', 'Those answers couldn’t be read.')
  const phases: Stage01Phase[] = ['answering', 'brainstorm_review', 'spec_questions', 'spec_review']
  return tellAgent(projectId, phases, () => [line.event({ type: 'answers', items })])
}

/** Reads the answers that the screen has sent. Null: they can't be read. */
export function cleanAnswers(answers: unknown): AnswerItem[] | null {
  if (!Array.isArray(answers) || !answers.length || answers.length > MAX_ANSWERS) return null
  const items = answers.map(item => {
    const { id, question, answer } = item ?? {}
    if (typeof id !== 'string' || typeof question !== 'string') return null
    if (answer !== null && typeof answer !== 'string') return null
    return {
      id: id.slice(0, MAX_ID),
      question: question.trim().slice(0, MAX_TEXT),
      answer: answer?.trim() || null,
    }
  })
  return items.every(item => item !== null) ? items : null
}

/** With a mark, only the text that it stands for is approved. */
async function approveBrainstorm(projectId: string, mark?: unknown): Answer {
  const current = await store.use(projectId, record =>
    mark === undefined ? ok(null) : mustBeShown(store, record, mark),
  )
  if (!current.ok) return current
  return tellAgent(projectId, ['brainstorm_review'], () => [
    line.user(APPROVAL_MESSAGE),
    line.event({ type: 'brainstorm_approved' }),
  ])
}

async function requestChanges(projectId: string, change: unknown): Answer {
  const feedback = givenText(change)
  if (!feedback) return fail('validation_failed', 'Describe the change first.')
  return tellAgent(projectId, ['spec_review'], () => [line.user(feedback)], { feedback })
}

/** Goes on after a failure or a stop. */
const retry = (projectId: string): Answer =>
  store.change(projectId, record => {
    if (record.step) return takeStep(driver, record, record.step)
    if (record.pendingEdits.length && record.error) return retryEdits(record)

    // This computer has kept no step, so another one was working on the stage. The run's log tells what is left to do.
    const run = newestRun(record)
    if (run && phaseOf(record) === 'not_started') return start(projectId)
    if (!runFailure(record)) return fail('invalid_state', 'There is nothing to retry.')
    return takeStep(driver, record, { ...newStep(record, [], run?.inputs.params), run: run?.number ?? null })
  })

/** Approves the SPEC that was shown. An agent that is about to change it is stopped. */
async function approveSpec(projectId: string, mark: unknown): Answer {
  const found = await store.recordOf(projectId)
  if (!found.ok) return found
  if (found.data.working) {
    // When the user has seen another text, the approval is refused anyway, and the agent goes on.
    const current = mustBeShown(store, found.data, mark)
    if (!current.ok) return current
    store.cancel(projectId)
    await isIdle(found.data, STOP_MS)
  }
  return store.change(projectId, record => {
    if (phaseOf(record) !== 'spec_review') {
      return notUpForApproval(record, 'SPEC.md', 'SPEC.md isn’t ready for approval yet.')
    }
    return approve(store, record, mark, { body: () => approvalOf(record), shownWork: workNow('Approving…') })
  })
}

/** Saves what is left to save, and answers what is approved. Null: the gate has opened by itself. */
async function approvalOf(record: Stage01Memory): Promise<Result<Approval | null>> {
  const run = await runToReview(record)
  if (run) await handOverForReview(record, run)
  if (isStageDone(record.stage)) return ok(null)
  try {
    await updateCheckout(record, { forApproval: true })
  } catch (error) {
    const spec = `SPEC.md v${latestArtifact(record, 'SPEC.md')?.currentVersion}`
    return fail('edit_pending', `${spec} isn’t in ${OS.thisDevice}’s checkout yet: ${messageOf(error)}`)
  }
  return ok({ artifactVersions: versionsOf(record) })
}

/**
 * The run that still has to be handed over for review. When it was stopped before that, a new one takes its place.
 * Null: there is none.
 */
async function runToReview(record: Stage01Memory): Promise<Run | null> {
  const run = newestRun(record)
  if (!stoppedBeforeReview(record)) return run && isOpen(run) ? run : null
  const started = await startRun(record.project.id, record.stage.number, { trigger: 'user' })
  if (!started.ok) throw new Error(`Couldn’t start a run: ${started.error.message}`)
  return putRun(record, started.data)
}

/** Approves whichever of the two documents waits for it. */
const approveShown = (projectId: string, mark: string): Answer =>
  stage01.peek(projectId)?.phase === 'brainstorm_review'
    ? approveBrainstorm(projectId, mark)
    : approveSpec(projectId, mark)

export const stage01 = {
  ...store.driver,
  start,
  reply,
  answer,
  approveBrainstorm,
  requestChanges,
  retry,
  approve: approveSpec,
  approveShown,
  cancel: store.cancel,
  edit,
  openEditor,
} satisfies StageDriver<'premise'>
