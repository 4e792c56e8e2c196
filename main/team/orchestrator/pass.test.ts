// Several people, one of them on two computers, all of whose applications look after the same AI teammates.

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { call, createPhases, getIdToken, getProject, listStageRuns } from '../../session'
import { must } from '../../session/for-tests'
import { registerStages } from '../../stages'
import { type Colleague, type TestStages, testStages } from '../../stages/for-tests'
import {
  type Application,
  type ApplicationOptions,
  Died,
  startApplication,
} from '../../stages/whole-applications'
import type { AgenticTeamOverview, Teammate, TeammatePreset } from '../records'
import { lookAfterTeammates } from './pass'

const main = join(import.meta.dirname, 'application.fixture.ts')
const start = (t: TestStages, options: ApplicationOptions = {}) => startApplication(t, { main, ...options })

const LIST = JSON.stringify([{ name: 'Ticket sales', priority: 'must' }])
const FEATURES = [{ write: '.vask/specs/features.json', content: LIST }, { say: 'One feature.' }]

/**
 * Takes the preset's values without its label and description, and without tools unless the test
 * names some. An unknown preset throws here.
 */
async function add(preset: string, more: Partial<Teammate> = {}): Promise<Teammate> {
  const presets = must(await call<TeammatePreset[]>('GET', '/agentic-team/presets'))
  const { label: _, description: __, ...values } = presets.find(each => each.preset === preset)!
  return must(await call('POST', '/agentic-team/teammates', { ...values, tools: [], ...more }))
}

/**
 * All the given applications look at the same time, so they compete for the same work as they
 * would on real computers. It resolves when each has finished its look.
 */
const look = (...applications: Application[]) =>
  Promise.all(applications.map(application => application.ask('look after teammates')))

const assignments = async () => must(await call<AgenticTeamOverview>('GET', '/agentic-team')).assignments
const assignment = async () => (await assignments())[0]

/** Another computer of the test's own user. */
async function secondComputer(t: TestStages): Promise<Colleague> {
  // Its own home and data folder make it a separate computer, while the token makes it the same
  // member to the service.
  const home = join(t.folder, 'second')
  const userData = join(home, 'data')
  mkdirSync(userData, { recursive: true })
  return { ...t, email: 'ines@example.com', token: (await getIdToken()) ?? '', userData, env: { HOME: home } }
}

test('each stage begins once, where it was approved; what somebody stops stays stopped until it is given again', async () => {
  const t = await testStages()
  await add('orchestrator')
  const quill = await add('product')
  // The order matters for the names below: a colleague, the test's own user, and that user's
  // second computer.
  const people = [await t.colleague(), undefined, await secondComputer(t)]
  const all = await Promise.all(people.map(person => start(t, { person })))
  const [ben, ines, second] = all as [Application, Application, Application]
  await look(...all)
  expect(await assignments()).toEqual([])

  // The turn never ends, so the stage stays running while the applications look again and again.
  t.planTurn(/stage 02 — Features/, [{ hang: true }])
  await t.approve('premise')
  // Ben looks alone first. He didn't approve the premise, so his application must leave the work
  // to the computers of the one who did.
  await look(ben)
  expect(await assignments()).toEqual([])
  await look(...all)
  // Both of that user's computers may begin the stage and look at once, yet only one turn may come
  // of it.
  await expect.poll(() => t.turns().length).toBe(1)
  for (let looks = 0; looks < 3; looks++) await look(...all)
  const runs = async () => must(await listStageRuns(t.id, 2))
  const [run] = await runs()
  expect(await runs()).toMatchObject([{ status: 'running', teammateId: quill.id, trigger: 'auto' }])
  const given = await assignment()
  expect(given).toMatchObject({ status: 'working', runId: run!.id, memberId: run!.drive?.memberId })
  expect(t.turns()[0]?.system).toContain('Cutting scope')

  // Ben neither gave the work nor runs it, but anybody may stop it. The looks that follow must not
  // begin it again.
  await ben.ask('pipeline:cancel-run', run!.id)
  for (let looks = 0; looks < 4; looks++) await look(...all)
  expect(await runs()).toMatchObject([{ status: 'canceled' }])
  const waitingReason = 'Somebody stopped this stage. Assign it again to go on.'
  expect(await assignments()).toMatchObject([{ status: 'waiting_on_human', waitingReason }])

  t.planTurn(/stage 02 — Features/, FEATURES)
  const work = { teammateId: quill.id, projectId: t.id, stageNumber: 2, status: 'queued' }
  await ben.ask('agentic-team:assign', work)
  // The work is Ben's now, since he gave it again. The other user's two computers see it queued
  // and must leave it, so there is still one run until Ben's looks.
  await look(ines, second)
  expect(await runs()).toHaveLength(1)
  await look(...all)
  expect(await ben.idle('features')).toMatchObject({ phase: 'review', error: null })
  for (let looks = 0; looks < 2; looks++) await look(...all)
  expect(await runs()).toMatchObject([
    { status: 'canceled' },
    { status: 'needs_review', teammateId: quill.id },
  ])
  const reviewed = await assignment()
  expect(reviewed).toMatchObject({
    id: given?.id,
    status: 'waiting_on_human',
    waitingReason: 'Waiting on a human to review and approve.',
  })
  // It is still the same assignment, but it belongs to another member than before: whoever gave it
  // last.
  expect(reviewed?.memberId).not.toBe(given?.memberId)
  expect(t.turns()).toHaveLength(2)
  const { stages } = must(await getProject(t.id))
  expect(stages[1]).toMatchObject({ status: 'needs_review' })
})

/** The computer sleeps right before it asks this, until it is woken. */
function sleepBefore(request: RegExp) {
  // Kept from before the spy is set, so that requests can still go out through it.
  const { fetch } = globalThis
  let fallAsleep = () => {}
  let wake = () => {}
  const asleep = new Promise<void>(resolve => {
    fallAsleep = resolve
  })
  const awake = new Promise<void>(resolve => {
    wake = resolve
  })
  const sleeping = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    // The pattern is matched against method and path, such as "POST /…/stages/2/runs".
    if (request.test(`${init?.method} ${new URL(String(url)).pathname}`)) {
      // Restored before the wait, so only the first matching request is held. Requests made in the
      // meantime, by the test itself too, go straight out.
      sleeping.mockRestore()
      fallAsleep()
      await awake
    }
    return fetch(url, init)
  })
  // For the case that the request never comes: the spy would otherwise stay for the next test.
  onTestFinished(() => sleeping.mockRestore())
  return { asleep, wake }
}

test('a computer that has slept begins nothing that was stopped meanwhile', async () => {
  const t = await testStages()
  registerStages()
  await add('orchestrator')
  const quill = await add('product')
  await t.approve('premise')
  const runs = async () => must(await listStageRuns(t.id, 2)).map(({ status }) => status)
  const cancel = async () => {
    const newest = must(await listStageRuns(t.id, 2)).at(-1)!
    must(await call('POST', `/runs/${newest.id}/cancel`))
  }

  const beforeStart = sleepBefore(/^POST .*\/stages\/2\/runs$/)
  // Not awaited, since this look can't end before wake is called. It runs in the test's own
  // process, which is the computer that sleeps.
  const first = lookAfterTeammates()
  await beforeStart.asleep
  t.planTurn(/stage 02 — Features/, [{ hang: true }])
  const other = await start(t, { person: await secondComputer(t) })
  await look(other)
  await expect.poll(() => t.turns().length).toBe(1)
  await cancel()
  // Only now does the held request for a new run go out, when the other computer's run has begun
  // and been canceled. One canceled run must be all there is.
  beforeStart.wake()
  await first
  await lookAfterTeammates()
  expect(await runs()).toEqual(['canceled'])
  // Ended, so that it can't take the work that is given next.
  other.end()

  const work = { teammateId: quill.id, projectId: t.id, stageNumber: 2 }
  must(await call('POST', '/agentic-team/assignments', work))
  const beforeClaim = sleepBefore(/^POST .*\/drive$/)
  // This look is awaited although the claim is held, so it mustn't wait for the claim to finish.
  await lookAfterTeammates()
  await beforeClaim.asleep
  expect(await runs()).toEqual(['canceled', 'queued'])
  // The run exists but has no computer yet. It is canceled in the gap between its start and its
  // claim, so the claim arrives too late and no second turn may begin.
  await cancel()
  beforeClaim.wake()
  for (let looks = 0; looks < 3; looks++) await lookAfterTeammates()
  expect(await runs()).toEqual(['canceled', 'canceled'])
  expect(t.turns()).toHaveLength(1)
  expect(await assignments()).toMatchObject([{ waitingReason: expect.stringMatching(/^Somebody stopped/) }])
  expect(t.shell.notices.shown.map(({ title }) => title)).toEqual(['Atlas handed Features to Quill'])
})

test('what was cut off between a run’s start and its claim goes on once, and a look without news costs two requests', async () => {
  const t = await testStages()
  await add('orchestrator')
  await add('product')
  await t.approve('premise')
  t.planTurn(/stage 02 — Features/, FEATURES)
  const killed = await start(t, { diesBy: { requests: /POST .*\/stages\/2\/runs$/ }, diesAt: 2 })
  await expect(look(killed)).rejects.toBeInstanceOf(Died)
  // The run was recorded before the application died, but no computer has claimed it. This is the
  // state that "take up" is for; a new start would leave two runs.
  expect(must(await listStageRuns(t.id, 2))).toMatchObject([{ status: 'queued', drive: null }])

  const atSecond = await secondComputer(t)
  // Both computers belong to the user whose work it is, so both may take up the run, and they look
  // at once. One run and one turn must remain.
  const [ines, second] = await Promise.all([start(t), start(t, { person: atSecond })])
  await look(ines, second)
  const isOver = async () => must(await getProject(t.id)).stages[1]?.status
  await expect.poll(isOver).toBe('needs_review')
  await look(ines, second)
  expect(must(await listStageRuns(t.id, 2))).toHaveLength(1)
  expect(t.turns()).toHaveLength(1)

  // Two looks first, so that this process has dealt with whatever is news to it. Only the third is
  // counted.
  for (let looks = 0; looks < 2; looks++) await lookAfterTeammates()
  const asked = vi.spyOn(globalThis, 'fetch')
  await lookAfterTeammates()
  // The names are the last parts of the addresses, in order. Any further request on a quiet look
  // fails this, and it would be repeated by each application at every look.
  expect(asked.mock.calls.map(([url]) => String(url).split('/').at(-1))).toEqual(['agentic-team', 'projects'])
  asked.mockRestore()
})

/**
 * Features passes its gate without a person, so the next stage's turn comes with no approval in
 * between. The build plan stands at place 3 here, and must find its owner by kind.
 */
const PIPELINE = `
apiVersion: plovin/v1
kind: Pipeline
metadata: { name: Short }
spec:
  kind: linear
  stages:
    - { id: premise, kind: premise, name: Premise, tools: [], gate: approval }
    - { id: features, kind: features, name: Features, tools: [], gate: auto }
    - { id: plan, kind: phase_breakdown, name: Build plan, tools: [obsidian], gate: approval }
`

test('behind an automatic gate the work goes on as the next teammate’s, once it can be done here', async () => {
  const t = await testStages({ pipelineFile: { content: PIPELINE } })
  await add('orchestrator')
  const quill = await add('product', { tools: ['claude_code', 'figma'] })
  const compass = await add('planner')
  await t.approve('premise')
  // Without Claude Code nobody here can do the work. The stage gets its teammate and a reason to
  // wait, but no run, hence runId null.
  t.remove('claude')
  const ines = await start(t)
  await look(ines)
  await look(ines)
  expect(await assignments()).toMatchObject([
    { waitingReason: 'Claude Code isn’t installed here yet.', runId: null },
  ])
  expect(t.turns()).toEqual([])

  t.planTurn(/stage 02 — Features/, FEATURES)
  // Hangs, so that the third stage is still running when the assignments are compared.
  t.planTurn(/Build plan|build plan/, [{ hang: true }])
  // Nobody gives the work again: a wait for tools is looked at anew at each look, and ends when
  // the tool is there. Figma, also among Quill's tools, is not added and doesn't hold the work up.
  t.add('claude')
  await look(ines)
  await expect.poll(() => t.turns().length).toBe(2)
  for (let looks = 0; looks < 2; looks++) await look(ines)
  expect(await assignments()).toMatchObject([
    { teammateId: quill.id, status: 'done' },
    { teammateId: compass.id, status: 'working', stageNumber: 3 },
  ])
  expect(must(await listStageRuns(t.id, 3))).toMatchObject([{ status: 'running', teammateId: compass.id }])
})

/**
 * A new iteration enters at features, so the premise and its approval are carried over from the
 * one before.
 */
const LOOP = `
apiVersion: plovin/v1
kind: Pipeline
metadata: { name: Loop }
spec:
  kind: loop
  loop: { reentryStageId: features, trigger: manual, phases: [] }
  stages:
    - { id: premise, kind: premise, name: Premise, tools: [], gate: approval }
    - { id: features, kind: features, name: Features, tools: [], gate: approval }
`

test('an iteration is taken up where somebody has begun it, whoever approved what it goes on with', async () => {
  const t = await testStages({ pipelineFile: { content: LOOP } })
  // Approved before there are any teammates. Their creation is later than the stage's turn, so the
  // looks below hand out nothing.
  await t.approve('premise')
  await add('orchestrator')
  const quill = await add('product')
  const colleague = await t.colleague()
  const [ines, ben] = await Promise.all([start(t), start(t, { person: colleague })])
  await look(ines, ben)
  expect(await assignments()).toEqual([])

  t.planTurn(/stage 02 — Features/, FEATURES)
  // Beginning the iteration is what gives the stage a new turn, and it makes the work Ben's.
  await ben.ask('pipeline:start-iteration', t.id, true)
  for (let looks = 0; looks < 2; looks++) await look(ines, ben)
  expect(await ben.idle('features')).toMatchObject({ phase: 'review', error: null })
  expect(must(await listStageRuns(t.id, 2))).toMatchObject([{ teammateId: quill.id, iteration: 2 }])
  // The premise was approved by somebody else than the member who has the assignment, so the
  // approval didn't decide where the work runs.
  expect(must(await getProject(t.id)).stages[0]?.gate.approvedBy).not.toBe((await assignment())?.memberId)
})

test('with its teammate the building of a phase pauses between two tasks, and goes on', async () => {
  const t = await testStages({ upTo: 'implementation', github: true })
  // The two features become two tasks, which gives the pause a place to take hold between them.
  const phase = {
    number: 1,
    name: 'Cart',
    features: ['Basket', 'Coupons'],
    weeks: 1,
    exitCriteria: [],
    risks: [],
  }
  must(await createPhases(t.id, { phases: [phase] }))
  await add('orchestrator')
  const forge = await add('engineer')
  const ines = await start(t)
  // The wait of three seconds leaves time to pause the teammate while the first task is still in
  // progress.
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { wait: 3000 },
    { write: 'src/a.ts', content: 'a\n' },
    { say: 'COMMIT: feat: a' },
  ])
  await ines.ask('agentic-team:assign', { teammateId: forge.id, projectId: t.id, stageNumber: 6 })
  await look(ines)
  const tasks = async () => {
    const { phases } = await ines.view('implementation')
    return phases[0]?.tasks.map(({ status }) => status).join(' ')
  }
  await expect.poll(tasks).toBe('in_progress pending')
  await look(ines)
  await ines.ask('agentic-team:pause', forge.id)
  await look(ines)
  await ines.idle('implementation')
  // The pause doesn't break off the task at hand: that one is finished, and the second isn't
  // begun.
  expect(await tasks()).toBe('done pending')
  await look(ines)
  // Queued, not waiting on a human: the work goes on by itself once the teammate is resumed.
  expect(await assignments()).toMatchObject([{ status: 'queued' }])

  await ines.ask('agentic-team:resume', forge.id)
  await look(ines)
  await ines.idle('implementation')
  expect(await tasks()).toBe('done done')
  await look(ines)
  // Built from what the stage asks for: "Your approval of Phase 1 · Cart" loses its capital and
  // follows "Waiting for".
  const waitingReason = 'Waiting for your approval of Phase 1 · Cart.'
  expect(await assignments()).toMatchObject([{ status: 'waiting_on_human', waitingReason }])
  // Going on after the pause took up the same run and didn't start a second.
  expect(must(await listStageRuns(t.id, 6))).toHaveLength(1)
})
