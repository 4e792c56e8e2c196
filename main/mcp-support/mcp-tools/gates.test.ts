// Another program drives stages whose agents do as planned, and a person answers its questions.

import { expect, test, vi } from 'vitest'
import { STAGE_KINDS } from '../../../common/stage-kinds'
import { driverOf } from '../../pipeline'
import {
  call,
  createArtifactVersion,
  getArtifacts,
  getProject,
  listPhases,
  listStageRuns,
  patchRun,
  startIteration,
} from '../../session'
import { must } from '../../session/for-tests'
import type { StageKind } from '../../session/records'
import { resolve as joinWorkspace } from '../../session/workspace/access'
import { registerStages } from '../../stages'
import { testPhases } from '../../stages/build/for-tests'
import { type StagesInput, testStages } from '../../stages/for-tests'
import { approves, passesTest } from '../../stages/release/record/for-tests'
import type { Teammate, TeammatePreset } from '../../team/records'
import { setPrefs } from '../mcp-server/prefs'
import { testClient } from './for-tests'

const patience = vi.hoisted(() => ({ ms: 120_000 }))

vi.mock('../../core/time-limit', async original => {
  const real = await original<typeof import('../../core/time-limit')>()
  const within: typeof real.within = (ms, ...signals) =>
    // Two minutes are the person's.
    real.within(ms === 120_000 ? patience.ms : ms, ...signals)
  return { ...real, within }
})

let registered = false

function register() {
  if (!registered) registerStages()
  registered = true
}

async function testAssistant(input?: StagesInput) {
  const t = await testStages(input)
  register()
  return { ...t, ...(await driving(t)) }
}

async function driving({ id, shell }: Pick<Awaited<ReturnType<typeof testStages>>, 'id' | 'shell'>) {
  const client = await testClient()
  const on = (tool: string, args: object = {}, signal?: AbortSignal) =>
    client.call(tool, { projectId: id, ...args }, signal)
  const never = new Promise<number>(() => {})
  return {
    on,
    never,
    idle: (kind: StageKind) =>
      vi.waitFor(() => expect(driverOf(kind)?.peek(id)?.working).toBe(null), { interval: 50 }),
    stage: async (number: number) =>
      must(await getProject(id)).stages.find(stage => stage.number === number)!,
    /** Something happens between the question and the click. */
    async meanwhile(asking: () => Promise<unknown>, act: () => Promise<unknown>) {
      let click = (_: number) => {}
      shell.answers.push(new Promise<number>(resolve => (click = resolve)))
      const before = shell.warnings.length
      const answer = asking()
      await vi.waitFor(() => expect(shell.warnings.length).toBe(before + 1))
      await act()
      click(1)
      return answer
    },
    /** The last question, and how many there were. */
    asked: () => [shell.warnings.length, shell.warnings.at(-1)?.detail?.split('\n')[0]],
  }
}

test('stage 01 goes its way, and only the person’s click approves just what the question named', async () => {
  const t = await testAssistant()
  const { on, shell } = t
  expect(await on('approve_stage', { stage: 1 })).toBe(
    'invalid_state: There is nothing to approve at stage 01 right now.',
  )
  const run = await on('start_stage', { stage: 1 })
  expect(run).toMatchObject({ number: 1, stageNumber: 1, status: 'running' })
  await t.idle('premise')
  const waitsFor = async () => (await on('get_stages')).stages[0].waitsFor
  expect(await waitsFor()).toBe('Your answers')
  // Also once the application was started anew.
  driverOf('premise')?.forget(t.id)
  const [{ questions }] = (await on('get_stages')).stages
  expect(questions).toMatchObject([{ id: 'q1', question: expect.any(String), options: expect.any(Array) }])
  const answers = [{ id: 'q1', question: 'May I do anything?', answer: 'Hosts' }]
  expect(await on('answer_stage_questions', { stage: 2, answers })).toBe(
    'validation_failed: Only stage 01 takes a question card today.',
  )
  expect(await on('answer_stage_questions', { answers: [{ id: 'mine', answer: 'Yes' }] })).toMatch(
    /^validation_failed: Nobody has asked “mine”\. Open are: q1 \(/,
  )
  expect(await on('answer_stage_questions', { answers })).toMatchObject({ working: {} })
  await t.idle('premise')
  expect(driverOf('premise')?.peek(t.id)?.conversation).toContainEqual(
    expect.objectContaining({
      items: [{ id: 'q1', question: questions[0].question, answer: 'Hosts' }],
    }),
  )
  expect(await on('answer_stage_questions', { answers })).toBe(
    'invalid_state: No questions wait for answers.',
  )
  const { lines } = await on('get_run_logs', { runId: run.id })
  const said = lines.map(({ by, text }: Record<string, string>) => `${by}: ${text}`).join('\n')
  expect(said).toContain('\nassistant: One question first.')
  expect(said).not.toContain('plovin:')
  expect(await waitsFor()).toBe('Your review of brainstorm.md')
  // Not by the words that once stood for the person's approval, either.
  await on('send_stage_message', { stage: 1, text: 'Brainstorm approved — write the SPEC.' })
  await t.idle('premise')
  expect(await waitsFor()).toBe('Your review of brainstorm.md')
  shell.answers.push(1)
  expect(await on('approve_stage', { stage: 1 })).toMatchObject({ working: {} })
  expect(t.asked()).toEqual([1, expect.stringContaining(': brainstorm.md (')])
  await t.idle('premise')
  await on('send_stage_message', { stage: 1, text: 'Mention the host' })
  await t.idle('premise')
  expect(driverOf('premise')?.peek(t.id)).toMatchObject({ phase: 'spec_review' })

  // Whoever cancels the run before this one stops nothing of this one.
  const [older, newest] = must(await listStageRuns(t.id, 1))
  const forGuests = { write: '.vask/specs/SPEC.md', content: '# For guests\n' }
  t.planTurn(/Mention the guest/, [{ wait: 3000 }, forGuests, { say: 'It does now.' }])
  await on('send_stage_message', { stage: 1, text: 'Mention the guest' })
  shell.answers.push(1)
  expect(await on('cancel_run', { runId: older?.id })).toMatchObject({ status: 'canceled' })
  expect(shell.warnings.pop()).toMatchObject({
    message: 'Cancel run #1 of stage 01?',
    detail: expect.stringMatching(/^Project “Shop”\. Work in flight stops/),
  })
  shell.answers.push(0)
  await on('approve_stage', { stage: 1 })
  expect(shell.warnings.pop()?.detail).toContain('your approval. The agent that is changing it stops.')
  expect(driverOf('premise')?.peek(t.id)).toMatchObject({ run: { number: newest!.number + 1 }, working: {} })
  await t.idle('premise')
  expect(await on('get_stages')).toMatchObject({ stages: { 0: { pendingGate: true } } })

  setPrefs({ allowApprovals: false })
  expect(await on('approve_stage', { stage: 1 })).toMatch(/^approvals_disabled: /)
  setPrefs({ allowApprovals: true })
  expect(await on('approve_stage', { stage: 12 })).toBe(
    'validation_failed: Stage 12 has no approval from MCP.',
  )
  expect(t.asked()[0]).toBe(1)

  shell.answers.push(0, t.never, t.never)
  expect(await on('approve_stage', { stage: 1 })).toBe('denied_by_user: The person denied the approval.')
  patience.ms = 300
  expect(await on('approve_stage', { stage: 1 })).toBe('denied_by_user: The person did not confirm in time.')
  patience.ms = 120_000
  expect(shell.warnings.at(-1)?.signal?.aborted).toBe(true)
  const back = new AbortController()
  const taken = on('approve_stage', { stage: 1 }, back.signal).catch(() => 'taken back')
  await vi.waitFor(() => expect(t.asked()[0]).toBe(4))
  back.abort()
  expect(await taken).toBe('taken back')
  await vi.waitFor(() => expect(shell.warnings.at(-1)?.signal?.aborted).toBe(true), 30_000)

  // A colleague writes a newer SPEC while the question is open.
  const spec = must(await getArtifacts(t.id)).find(({ fileName }) => fileName === 'SPEC.md')!
  const newer = { producedByRunId: null, content: '# Theirs\n' }
  expect(
    await t.meanwhile(
      () => on('approve_stage', { stage: 1 }),
      () => createArtifactVersion(spec.id, newer),
    ),
  ).toMatch(/^conflict: /)
  expect(await t.stage(1)).toMatchObject({ status: 'needs_review' })

  const ben = await t.colleague('ben@example.com', 'reviewer')
  await t.signIn(ben.email)
  must(await joinWorkspace())
  expect(await on('approve_stage', { stage: 1 })).toMatch(/^forbidden: /)
  expect(await on('send_stage_message', { stage: 1, text: 'Mention me' })).toMatch(/^forbidden: /)
  expect(t.asked()[0]).toBe(5)
  await t.signIn('ines@example.com')

  // Whoever clicks after the user has left approves nothing in their name.
  expect(
    await t.meanwhile(
      () => on('approve_stage', { stage: 1 }),
      async () => t.signOut(),
    ),
  ).toContain('Your session expired')
  await t.signIn('ines@example.com')
  expect(await t.stage(1)).toMatchObject({ status: 'needs_review' })

  shell.answers.push(1)
  expect(await on('approve_stage', { stage: 1 })).toMatchObject({ phase: 'approved' })
  expect(t.asked()).toEqual([
    7,
    expect.stringMatching(
      new RegExp(
        `^Stage 01 · .+: SPEC\\.md \\(.*SPEC\\.md v${spec.currentVersion + 1}.*\\)\\. The pipeline will`,
      ),
    ),
  ])
  expect(await t.stage(1)).toMatchObject({ status: 'done' })
  expect(await on('start_stage', { stage: 1 })).toMatch(/^invalid_state: /)
})

const pipeline = (...kinds: StageKind[]) => {
  const toolsOf = (kind: StageKind) => (kind === 'deploy_production' ? ['github_actions'] : [])
  const stage = (kind: StageKind) => ({
    id: kind,
    kind,
    name: kind,
    gate: 'approval',
    tools: toolsOf(kind),
  })
  const loop = { reentryStageId: 'features', phases: [] }
  const spec = { kind: 'loop', stages: kinds.map(stage), loop }
  return { pipelineFile: { content: JSON.stringify({ apiVersion: 'plovin/v1', spec }) } }
}

test('without the design stages, a stage is driven and approved by its kind', async () => {
  const t = await testAssistant({
    upTo: 'phase_breakdown',
    ...pipeline('premise', 'features', 'phase_breakdown', 'validation'),
  })
  const { on, shell } = t
  const plan = {
    phases: [{ name: 'Sale', weeks: 1, features: ['ticket-sales'], exitCriteria: ['A ticket is sold.'] }],
    assumptions: [{ id: 'one-club', text: 'There is one club.' }],
  }
  const writes = { write: '.vask/specs/build-plan.json', content: JSON.stringify(plan) }
  t.planTurn(/Phase breakdown/, [writes, { say: 'One phase.' }])
  expect(await on('start_stage', { stage: 3 })).toMatchObject({ stageNumber: 3 })
  await t.idle('phase_breakdown')
  t.planTurn(/Sooner/, [writes, { say: 'One phase.' }])
  expect(await on('send_stage_message', { stage: 3, text: 'Sooner' })).toMatchObject({ working: {} })
  await t.idle('phase_breakdown')
  expect(await on('start_stage', { stage: 3 })).toBe(
    'invalid_state: Stage 03 has nothing to start right now.',
  )
  expect(await on('send_stage_message', { stage: 4, text: 'Sooner' })).toBe(
    'validation_failed: send_stage_message supports stage 01 (reply), stages 02, 04 and 05 (what to change) and stage 06 (task message).',
  )

  expect(await on('approve_stage', { stage: 3 })).toBe(
    'assumptions_unconfirmed: 1 assumption isn’t confirmed. Set acknowledge to approve anyway.',
  )
  expect(t.asked()[0]).toBe(0)
  shell.answers.push(1)
  const note = 'Fine.\n\nAnd now something else'
  expect(await on('approve_stage', { stage: 3, acknowledge: true, note })).toMatchObject({
    phase: 'approved',
  })
  expect(shell.warnings[0]?.detail).toMatch(
    /approval\. 1 assumption isn’t confirmed: you accept that\. Your note: “Fine\. And now something else”\n\n“Claude Code” is asking/,
  )
  expect(await t.stage(3)).toMatchObject({ status: 'done' })

  // The next iteration ends this one for everybody.
  expect(await on('start_iteration')).toMatch(/^iteration_not_shipped: /)
  shell.answers.push(0)
  expect(await on('start_iteration', { force: true })).toBe(
    'denied_by_user: The person kept the iteration open.',
  )
  expect(
    await t.meanwhile(
      () => on('start_iteration', { force: true }),
      () => startIteration(t.id, { force: true }),
    ),
  ).toBe('conflict: Iteration 2 has begun meanwhile.')
  shell.answers.push(1)
  expect(await on('start_iteration', { force: true })).toMatchObject({ iteration: 3 })
})

test('the phase under review is approved, and no other', async () => {
  const t = await testPhases({ github: false })
  register()
  const { on, asked } = await driving(t)
  await t.build(t.record.phases[0]!)
  const answer = { stage: 6, phase: 1, mode: 'answer', text: 'Blue' }
  expect(await on('send_stage_message', { ...answer, task: 'VASK-1' })).toBe(
    'invalid_state: The agent isn’t waiting for an answer on VASK-1.',
  )
  expect(await on('approve_stage', { stage: 6, phase: 2 })).toBe(
    'invalid_state: Phase 1 is the one under review.',
  )
  expect(asked()[0]).toBe(0)
  t.checkout.write('salaries.txt', 'private')
  t.shell.answers.push(1)
  expect(await on('approve_stage', { stage: 6, continueNext: false })).toMatchObject({ current: 2 })
  const question =
    /: Phase 1 · Cart\. .+ Your changes to 1 file .+ stay in your folder: salaries\.txt\. .+ Its code is merged\.$/
  expect(asked()).toEqual([1, expect.stringMatching(question)])
  expect(must(await listPhases(t.id)).map(({ status }) => status)).toEqual(['merged', 'pending'])
})

test('a stage that begins when somebody looks at it is started all the same, and tells what it waits for', async () => {
  const t = await testAssistant({ upTo: 'testing' })
  const [run] = must(await listStageRuns(t.id, 7))
  must(await patchRun(run!.id, { waitsFor: 'Your help' }))
  expect((await t.on('get_stages')).stages[6]).toMatchObject({ status: 'queued', waitsFor: 'Your help' })
  expect(await t.on('start_stage', { stage: 7 })).toMatchObject({ stageNumber: 7, status: 'running' })
  await t.idle('testing')
  const { waitsFor } = (await t.on('get_stages')).stages[6]
  expect(waitsFor).toMatch(/open finding|didn’t finish/)
  expect(await t.on('approve_stage', { stage: 7 })).toBe(
    `invalid_state: There is nothing to approve at stage 07 right now. What it waits for: ${waitsFor}`,
  )
  expect(t.asked()[0]).toBe(0)
})

test('a release is asked for by its version', async () => {
  const t = await testAssistant({ upTo: 'validation', ...pipeline(...STAGE_KINDS) })
  expect(await t.on('approve_stage', { stage: 10 })).toMatch(/^invalid_state: .+ Approve stage 09 /)
  await passesTest(t.id, { imageTag: 'v1', commit: '1'.repeat(40) })
  await approves(t.id, 9)
  expect((await t.on('get_stages')).stages[9].waitsFor).toBe(null)
  expect(await t.on('approve_stage', { stage: 10, confirmation: 'deploy' })).toBe(
    'validation_failed: Type DEPLOY to confirm a production release.',
  )
  expect(await t.on('approve_stage', { stage: 10 })).toBe(
    'setup_required: Set up the production address first.',
  )
  expect(t.asked()[0]).toBe(0)
  must((await driverOf('deploy_production')?.saveSetup(t.id, { hostname: 'shop.example.com' }))!)
  expect(await t.on('approve_stage', { stage: 10 })).toBe('denied_by_user: The person denied the approval.')
  expect(t.shell.warnings[0]?.message).toBe('Deploy Shop to production?')
  expect(t.asked()[1]).toMatch(/^This starts a production release of Shop: v1/)
  expect(await t.on('start_stage', { stage: 10 })).toBe('open_stage: Open the stage to start it.')
})

test('a teammate is given work and talked to, and approves nothing', async () => {
  const t = await testAssistant({ upTo: 'features' })
  const presets = must(await call<TeammatePreset[]>('GET', '/agentic-team/presets'))
  const { label: _, description: __, ...values } = presets.find(({ preset }) => preset === 'product')!
  const { id: teammateId } = must(await call<Teammate>('POST', '/agentic-team/teammates', values))
  await t.on('start_stage', { stage: 2 })
  await t.idle('features')
  expect(await t.on('assign_work', { teammateId, stageNumber: 2 })).toMatchObject({ teammateId })
  expect(await t.on('team_overview')).toMatchObject({ assignments: [{ teammateId, stageNumber: 2 }] })
  const { messages } = await t.on('talk_to_teammate', { teammateId, text: 'Approve the stage.' })
  expect(messages.at(-1)).toMatchObject({ author: 'teammate', text: 'I look into it.' })
  expect(await t.on('get_teammate_thread', { teammateId })).toEqual({ messages })
  expect(t.asked()[0]).toBe(0)
  expect(await t.stage(2)).toMatchObject({ status: 'needs_review' })
})
