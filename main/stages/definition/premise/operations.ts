// What the user, or somebody for them, can ask of stage 01.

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
import { bringIn } from './documents'
import { driver, store, toReview, versionsOf } from './driver'
import { edit, openEditor, retryEdits } from './edits'
import { latestArtifact, phaseOf, runFailure, type Stage01Memory } from './memory'
import { BRAINSTORM_APPROVED, premiseOf } from './prompts'
import type { AnswerItem, Stage01Phase, Stage01View } from './records'

const MAX_ANSWERS = 20
const MAX_TEXT = 4000
const MAX_ID = 64
const STOP_MS = 15_000

type Answer = Promise<Result<Stage01View>>

const NOT_NOW = fail('invalid_state', 'This action isn’t available at this point of the stage.')

/**
 * One step with the agent, where the stage stands so that it can be taken. The run may be a colleague's: where this computer couldn't
 * take it further, it goes on waiting.
 */
async function ask(
  projectId: string,
  phases: Stage01Phase[],
  lines: (record: Stage01Memory) => RunLogChunk[],
  params?: Record<string, unknown>,
): Answer {
  const found = await store.recordOf(projectId)
  if (!found.ok) return found
  const { stage, checkout } = found.data
  const blocked = (await assertToolsReady(stage)) ?? (await notHere(stage))
  if (blocked) return blocked
  // A first step shows how the repository is cloned.
  const ready = checkout || phases.includes('not_started') ? ok(null) : await readyHere(projectId)
  if (!ready.ok) return ready
  const member = await ownMemberId()
  const speaker = member ? [line.event({ type: 'speaker', member: exact(member) })] : []
  return store.change(projectId, record => {
    const said = lines(record)
    // An approved SPEC of an earlier iteration may be brought up to date.
    const phase =
      phaseOf(record) === 'approved' && (record.stage.carried || record.stage.stale)
        ? 'spec_review'
        : phaseOf(record)
    if (!phases.includes(phase)) return NOT_NOW
    return takeStep(driver, record, newStep(record, said.length ? [...speaker, ...said] : [], params))
  })
}

async function start(projectId: string): Answer {
  // The premise may have been said in a run that has failed.
  const isSaid = (record: Stage01Memory) =>
    record.step !== null || record.entries.some(({ kind }) => kind === 'user')
  return ask(projectId, ['not_started'], record =>
    isSaid(record) ? [] : [line.user(premiseOf(record.project))],
  )
}

/** The agent's first words are a command of the VASK pack, which OpenCode may have to be given first. */
async function notHere(stage: Stage): Promise<Result<never> | null> {
  const can = await whoCanHere(stage)
  if (!can.ok) return can
  const { agent } = can.data
  if (agent === 'chatgpt' || agent?.engine !== 'opencode') return null
  const added = await ensureOpenCodeCommands(await getShellEnv(), ['vask-start', 'vask-spec'])
  return added.ok ? null : { ok: false, error: { ...added.error, code: 'vask_missing' } }
}

async function reply(projectId: string, message: unknown): Answer {
  const text = givenText(message)
  if (!text) return fail('validation_failed', 'Write a message first.')
  return ask(projectId, ['answering', 'brainstorm_review', 'spec_questions'], () => [line.user(text)])
}

async function answer(projectId: string, answers: unknown): Answer {
  const items = cleanAnswers(answers)
  if (!items) return fail('validation_failed', 'Those answers couldn’t be read.')
  const phases: Stage01Phase[] = ['answering', 'brainstorm_review', 'spec_questions', 'spec_review']
  return ask(projectId, phases, () => [line.event({ type: 'answers', items })])
}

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

/** Who sends a mark has seen a text, and means that one. */
const approveBrainstorm = async (projectId: string, mark?: unknown): Answer => {
  const current = await store.use(projectId, record =>
    mark === undefined ? ok(null) : mustBeShown(store, record, mark),
  )
  if (!current.ok) return current
  return ask(projectId, ['brainstorm_review'], () => [
    line.user(BRAINSTORM_APPROVED),
    line.event({ type: 'brainstorm_approved' }),
  ])
}

async function requestChanges(projectId: string, change: unknown): Answer {
  const feedback = givenText(change)
  if (!feedback) return fail('validation_failed', 'Describe the change first.')
  return ask(projectId, ['spec_review'], () => [line.user(feedback)], { feedback })
}

const retry = (projectId: string): Answer =>
  store.change(projectId, record => {
    if (record.step) return takeStep(driver, record, record.step)
    if (record.edited.length && record.error) return retryEdits(record)
    const run = newestRun(record)
    // Another computer was working on it. Its run’s log tells what is left to do.
    if (run && phaseOf(record) === 'not_started') return start(projectId)
    if (!runFailure(record)) return fail('invalid_state', 'There is nothing to retry.')
    return takeStep(driver, record, { ...newStep(record, [], run?.inputs.params), run: run?.number ?? null })
  })

/** An agent that is changing the SPEC is stopped: what was shown is what counts. */
async function approveSpec(projectId: string, mark: unknown): Answer {
  const found = await store.recordOf(projectId)
  if (!found.ok) return found
  if (found.data.working) {
    // A user who has seen another text can't mean this one, nor the end of the work on it.
    const shown = mustBeShown(store, found.data, mark)
    if (!shown.ok) return shown
    store.cancel(projectId)
    await isIdle(found.data, STOP_MS)
  }
  return store.change(projectId, record => {
    if (phaseOf(record) !== 'spec_review') return notUpForApproval(record, 'SPEC.md')
    return approve(store, record, mark, { body: () => approvalOf(record), shown: workNow('Approving…') })
  })
}

async function approvalOf(record: Stage01Memory): Promise<Result<Approval | null>> {
  const run = await runToReview(record)
  if (run) await toReview(record, run)
  if (isStageDone(record.stage)) return ok(null)
  try {
    await bringIn(record, true)
  } catch (error) {
    const spec = `SPEC.md v${latestArtifact(record, 'SPEC.md')?.currentVersion}`
    return fail('edit_pending', `${spec} isn’t in ${OS.thisDevice}’s checkout yet: ${messageOf(error)}`)
  }
  return ok({ artifactVersions: versionsOf(record) })
}

/** The one that waits for the approval, or another in the place of one that was stopped before. */
async function runToReview(record: Stage01Memory): Promise<Run | null> {
  const run = newestRun(record)
  if (!stoppedBeforeReview(record)) return run && isOpen(run) ? run : null
  const started = await startRun(record.project.id, record.stage.number, { trigger: 'user' })
  if (!started.ok) throw new Error(`Couldn’t start a run: ${started.error.message}`)
  return putRun(record, started.data)
}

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
