/*
 * Runs stage 05 through its own operations and checks what comes out at both ends: the view that
 * the screen gets, and the phases, log entries and commits that outlast it. Each test sets up its
 * own stages and queues with planTurn what the agent will say and write before anything starts a
 * run. `done` then waits until the run is over, `decide` edits the plan, and `approve` passes the
 * mark of the view last seen. To stand in for a restart, tests call `forget`, so that the next
 * `state` or `mergeApproved` has to work from what was stored. Lost answers and colleagues who act
 * at the same time come from a spy on the global fetch or from direct calls to the session.
 */
import { expect, test, vi } from 'vitest'
import type { Result } from '../../../core/result'
import {
  appendRunLogs,
  approvePhase,
  approveStage,
  createArtifact,
  createArtifactVersion,
  createPhases,
  getArtifactContent,
  getArtifacts,
  getProject,
  listPhases,
  patchRun,
  startIteration,
  startRun,
} from '../../../session'
import { must } from '../../../session/for-tests'
import { line } from '../../common/log'
import { type TestStages, testStages } from '../../for-tests'
import { IN_ROUNDS } from '../../test-deploy/drive/for-tests'
import { startApplication } from '../../whole-applications'
import { stage06 } from '../operations'
import { documentsIn, productFactsOf } from '../turns/documents'
import { stage05 } from './operations'
import type { PlanDecision, Stage05View } from './records'

/**
 * Ties a queued turn to a run of this stage. Tests that also care what the agent is told use a
 * narrower pattern in its place, such as the feedback or an earlier phase.
 */
const MARK = /stage 05 — Phase breakdown/
/**
 * Two of them, so that one can be confirmed while the other is left open. Their ids stay the same
 * between plans; whether a confirmation survives depends on the text, too.
 */
const ASSUMPTIONS = [
  { id: 'one-club', text: 'There is one club.' },
  { id: 'own-host', text: 'We host it.' },
]
/**
 * The view shows the first phase as "Sale", without the "Phase 1 — " before it. The phases take 2
 * + 1 = 3 weeks, so the second one starts in week 3. Polish has no features: approved as it is,
 * this plan gives the session one phase, and moving the feature to phase 2 makes Polish the one
 * that is built.
 */
const PLAN = {
  summary: 'Sell first.',
  phases: [
    { name: 'Phase 1 — Sale', weeks: 2, features: ['ticket-sales'], exitCriteria: ['A ticket is sold.'] },
    { name: 'Polish', weeks: 1, features: [] },
  ],
  assumptions: ASSUMPTIONS,
  estimates: [
    { stage: 6, hours: 80, basis: null },
    { stage: 40, hours: 8, basis: null },
  ],
}

/**
 * Takes anything, not just a well-formed plan, because some tests let the agent write a file that
 * parses as JSON but holds no plan.
 */
const writes = (plan: unknown) => ({ write: '.vask/specs/build-plan.json', content: JSON.stringify(plan) })
const move = (phase: number) => ({ kind: 'move', featureId: 'ticket-sales', phase, index: 0 }) as const
const confirm = (assumptionId: string) => ({ kind: 'assumption', assumptionId, confirmed: true }) as const

/**
 * Tests pass `generate` or `retry` to start a run, or `state` to join one that is underway
 * already. Before there is a view, peek gives undefined, which isn't null, so the wait goes on and
 * the last line has a view to return. A run that failed or was stopped ends the wait as well:
 * whoever calls this has to check `error`.
 */
async function done(t: TestStages, operation: Promise<Result<Stage05View>>): Promise<Stage05View> {
  must(await operation)
  await vi.waitFor(() => expect(stage05.peek(t.id)?.working).toBe(null), { interval: 20 })
  return stage05.peek(t.id)!
}

/** What the screen shows. */
const approve = (t: TestStages, input = {}) =>
  stage05.approve(t.id, input, stage05.peek(t.id)?.approves?.mark ?? '')
/**
 * One string per phase, as "Polish: Ticket sales". A phase without features is its bare name,
 * without a colon, so a comparison covers the order, the names and the features at once.
 */
const phasesOf = async (t: TestStages) =>
  must(await listPhases(t.id)).map(({ name, features }) => [name, ...features].join(': '))

test('a plan is made, curated and approved, and its phases are there for the next stage', async () => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  t.planTurn(MARK, [{ say: 'I read.' }, writes(PLAN), { say: 'Two phases.' }])
  // The answer comes while the agent is still at work: the phase is "not_started" and `working` is
  // set. That is why the next call can meet a run in progress and is refused as busy.
  expect(must(await stage05.generate(t.id))).toMatchObject({
    phase: 'not_started',
    working: { activity: 'Starting…', regenerating: false },
  })
  expect(await stage05.generate(t.id)).toMatchObject({ error: { code: 'busy' } })
  expect(await done(t, stage05.state(t.id))).toMatchObject({
    phase: 'review',
    run: { status: 'needs_review', cost: { amount: 0.0123 }, outputs: [{ version: 1 }] },
    activity: ['I read.', 'Write .vask/specs/build-plan.json', 'Two phases.'],
    error: null,
    unsaved: false,
    plan: {
      weeks: 3,
      phases: [{ name: 'Sale', features: ['ticket-sales'] }, { startWeek: 3 }],
      unplanned: [],
    },
  })
  expect(t.turns()[0]?.prompt).toMatch(
    /<product>[\s\S]*<features>\n[\s\S]*"id": "ticket-sales"[\s\S]*<stages>/,
  )

  // Three kinds of edit, chosen so that their effects can be told apart: the feature leaves phase
  // 1, one of two assumptions stays open, and phase 1 shrinks from 2 weeks to 1.
  const decisions: PlanDecision[] = [
    move(2),
    confirm('one-club'),
    { kind: 'phase', phase: 1, fields: { weeks: 1 } },
  ]
  // Sent at once, without waiting for one another, so no edit may overwrite another. The answer to
  // the last one already counts 1 + 1 = 2 weeks, and the commit further down names all three in
  // the order in which they were sent.
  const decided = await Promise.all(decisions.map(decision => stage05.decide(t.id, decision)))
  expect(must(decided[2]!)).toMatchObject({
    unsaved: true,
    plan: { weeks: 2, phases: [{ edited: true }, {}] },
  })
  // Each of these is refused with a message of its own: the plan has two phases, so there is no
  // third; the two ids are unknown; and 0 weeks is below the lowest allowed value of 1.
  for (const [decision, message] of [
    [{ ...move(3) }, 'That phase isn’t in the plan anymore.'],
    [{ ...move(1), featureId: 'gone' }, 'That feature isn’t in scope anymore.'],
    [confirm('gone'), 'That assumption isn’t in the plan anymore.'],
    [{ kind: 'phase', phase: 1, fields: { weeks: 0 } }, 'That change couldn’t be read.'],
  ] as const) {
    expect(await stage05.decide(t.id, decision)).toMatchObject({ error: { message } })
  }

  // "own-host" is still open, hence 1 assumption. Only an explicit `acknowledge` gets the plan
  // past this.
  expect(await approve(t)).toMatchObject({
    error: { code: 'assumptions_unconfirmed', message: '1 assumption isn’t confirmed.' },
  })
  // The spy has no implementation of its own, so requests still go out. It only records them, to
  // look at the body that was sent for the phases.
  const asked = vi.spyOn(globalThis, 'fetch')
  const approved = must(await approve(t, { acknowledge: true, note: ' Go ' }))
  // A server that isn't updated yet takes the plan, too.
  const sent = asked.mock.calls.find(
    ([url, request]) => request?.method === 'POST' && /phases$/.test(String(url)),
  )
  expect(JSON.parse(String(sent?.[1]?.body)).phases[0]).not.toHaveProperty('changes')
  asked.mockRestore()
  // Version 1 came from the run. The approval writes version 2, since the edits had made the
  // preview differ from the saved document.
  expect(approved).toMatchObject({ phase: 'approved', unsaved: false, buildPlan: { currentVersion: 2 } })
  expect(must(await getArtifactContent(approved.buildPlan!.id))).toMatch(/\*\*not confirmed\*\*[\s\S]*Go\n$/)
  // What has no features is nothing to build.
  expect(await phasesOf(t)).toEqual(['Polish: Ticket sales'])
  // The approval can answer before the merge has reached the remote, so the branch is polled. Once
  // the document is there, the JSON file and the commit subjects can be read directly.
  await vi.waitFor(() =>
    expect(t.remote.at('main', '.vask/specs/Build-plan.md')).toBe(approved.preview?.trimEnd()),
  )
  // The JSON file on the branch carries the user's edits, not just what the agent wrote: Sale is
  // empty and the feature stands in the second phase.
  expect(JSON.parse(t.remote.at('main', '.vask/specs/build-plan.json'))).toMatchObject({
    phases: [{ features: [] }, { features: [{ name: 'Ticket sales' }] }],
  })
  expect(t.remote.subjects('main')).toEqual(
    expect.arrayContaining([
      'docs(stage-05): plan the build phases (2 phases, 3 weeks)',
      'docs(stage-05): move Ticket sales to phase 2, confirm an assumption, edit phase 1',
      'docs(stage-05): Build-plan.md v2 for approval (2 phases, 2 weeks)',
    ]),
  )
  // The edit of somebody who was offline until now.
  const late = { kind: 'phase', phase: 1, fields: { name: 'Late' } }
  // Goes straight into the run's log, past `decide`, as an edit from another machine would. It
  // arrives after the approval, so a view that is rebuilt from the log must leave it out and equal
  // the approved one.
  must(await appendRunLogs(approved.run!.id, [line.event({ type: 'decision', decision: late })]))
  stage05.forget(t.id)
  expect(must(await stage05.state(t.id))).toEqual(approved)
  // Merging what is merged already must not create the phases a second time.
  await stage05.mergeApproved(t.id)
  expect(await phasesOf(t)).toEqual(['Polish: Ticket sales'])
})

test('a turn without a new plan has failed, and is made again with one click', async () => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  // The only phase names no features, so the feature in scope ends up in `unplanned`. Below,
  // `acknowledge` doesn't help: it covers unconfirmed assumptions, not features that nobody would
  // build.
  t.planTurn(MARK, [writes({ phases: [{ name: 'One' }] })])
  expect(await done(t, stage05.generate(t.id))).toMatchObject({ plan: { unplanned: ['ticket-sales'] } })
  expect(await approve(t, { acknowledge: true })).toMatchObject({
    error: { code: 'unplanned', message: '1 feature isn’t in any phase. Drag it into one first.' },
  })
  // Once there is a plan, generating again needs feedback, and blanks don't count as such.
  expect(await stage05.generate(t.id, ' ')).toMatchObject({
    error: { message: 'Say what should change in the plan.' },
  })
  // The file of the run before doesn't count.
  t.planTurn(MARK, [{ say: 'It is fine as it is.' }])
  const error = 'Claude Code finished without writing .vask/specs/build-plan.json.'
  // The plan from before can still be approved.
  expect(await done(t, stage05.generate(t.id, 'Plan all'))).toMatchObject({
    error,
    failure: 'error',
    phase: 'review',
    stage: { status: 'needs_review' },
    approves: { what: 'The build plan' },
  })

  // After `forget` the error can't come from memory: it has to be found again in what was stored
  // of the run.
  stage05.forget(t.id)
  expect(must(await stage05.state(t.id)).error).toBe(error)
  // This is valid JSON but no plan. The second turn is queued under the text of the complaint,
  // because the agent is told what is wrong with its file and gets another try within the same
  // run. When that brings nothing either, the complaint becomes the run's error.
  t.planTurn(MARK, [writes({ phases: 'none' })])
  const unread = /doesn’t hold a build plan Plovin can read/
  t.planTurn(unread, [{ say: 'I have.' }])
  expect((await done(t, stage05.retry(t.id))).error).toMatch(unread)
  t.planTurn(MARK, [{ hang: true }])
  must(await stage05.retry(t.id))
  // Two generated runs, the unreadable file, the second try at it and now the hanging turn make
  // five. Waiting for the fifth makes sure that the stop hits an agent that is at work.
  await vi.waitFor(() => expect(t.turns()).toHaveLength(5))
  stage05.cancel(t.id)
  expect(await done(t, stage05.state(t.id))).toMatchObject({ error: 'Stopped.', run: { status: 'canceled' } })
  // The pattern asks for the feedback of the run that failed first: `retry` takes no text, and has
  // to carry "Plan all" along through the retries in between.
  t.planTurn(/Feedback from the user for this run:\nPlan all/, [writes(PLAN)])
  expect(await done(t, stage05.retry(t.id))).toMatchObject({ error: null, plan: { unplanned: [] } })
})

test('a new plan keeps what was confirmed word for word, and replaces the phases of the one before', async () => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  t.planTurn(MARK, [writes(PLAN)])
  await done(t, stage05.generate(t.id))
  for (const { id } of ASSUMPTIONS) must(await stage05.decide(t.id, confirm(id)))
  must(await stage05.decide(t.id, move(2)))
  // The first assumption is unchanged, the second keeps its id but says something else. Only the
  // first may stay confirmed, because the user never agreed to the new wording.
  const assumptions = [ASSUMPTIONS[0], { ...ASSUMPTIONS[1], text: 'They host it.' }]
  // The pattern also checks that the agent is shown what was confirmed. The new plan has Sale
  // alone, so the earlier move to phase 2 must not be applied to it: the feature is in phase 1
  // again.
  t.planTurn(/"confirmed": true/, [writes({ ...PLAN, phases: PLAN.phases.slice(0, 1), assumptions })])
  expect(await done(t, stage05.generate(t.id, 'One phase'))).toMatchObject({
    plan: {
      assumptions: [{ confirmed: true }, { confirmed: false }],
      phases: [{ features: ['ticket-sales'] }],
    },
  })
  const seen = stage05.peek(t.id)!
  // A colleague edits it meanwhile.
  const decision = { kind: 'phase', phase: 1, fields: { name: 'Theirs' } }
  // Written to the log directly, so the view held here doesn't know of it, and the mark in `seen`
  // still stands for the plan without it.
  must(await appendRunLogs(seen.run!.id, [line.event({ type: 'decision', decision })]))
  // The mark ties an approval to what its user has looked at. After this refusal the view includes
  // the colleague's edit, and approving with its new mark succeeds.
  expect(await stage05.approve(t.id, { acknowledge: true }, seen.approves!.mark)).toMatchObject({
    error: { code: 'conflict', message: 'The build plan changed. Look at it, then approve.' },
  })
  must(await approve(t, { acknowledge: true }))
  expect(await phasesOf(t)).toEqual(['Theirs: Ticket sales'])
})

test('what somebody has written into Build-plan.md by hand stays in the branch’s history', async () => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  t.planTurn(MARK, [writes(PLAN)])
  await done(t, stage05.generate(t.id))
  // The file is overwritten by hand twice, before a new plan and before the approval, as both
  // replace the document. Each time the handwritten text must get a commit of its own first, hence
  // exactly two of them at the end.
  t.checkout.write('.vask/specs/Build-plan.md', 'Before a new plan\n')
  t.planTurn(MARK, [writes(PLAN)])
  await done(t, stage05.generate(t.id, 'Shorter'))
  t.checkout.write('.vask/specs/Build-plan.md', 'Before the approval\n')
  const { preview } = must(await approve(t, { acknowledge: true }))
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/specs/Build-plan.md')).toBe(preview?.trimEnd()))
  const edits = t.remote.subjects('main').filter(subject => subject.includes('as it was in the checkout'))
  const edit = 'docs(stage-05): .vask/specs/Build-plan.md as it was in the checkout'
  expect(edits).toEqual([edit, edit])
})

test('an approval counts that a proxy has answered for a service that was gone right after', async () => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  t.planTurn(MARK, [writes(PLAN)])
  await done(t, stage05.generate(t.id))
  const { fetch } = globalThis
  // The request is let through first and only its answer is swapped for a 502. The session has
  // therefore approved the stage while the caller sees a failure, and has to find out which of the
  // two holds.
  const gone = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const response = await fetch(url, init)
    return String(url).endsWith('/approve') ? new Response('<h1>Bad Gateway</h1>', { status: 502 }) : response
  })
  const approved = await approve(t, { acknowledge: true })
  gone.mockRestore()
  expect(must(approved)).toMatchObject({ phase: 'approved', error: null })
  expect(await phasesOf(t)).toHaveLength(1)
})

test('of two who approve the plan at once, the second learns that it is approved, and that their note went nowhere', async () => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  t.planTurn(MARK, [writes(PLAN)])
  await done(t, stage05.generate(t.id))
  const { fetch } = globalThis
  const late = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    if (!String(url).endsWith('/approve')) return fetch(url, init)
    // The spy is taken away before anything else, or the colleague's own approval below would be
    // caught by it too. The user's request goes out last, when the stage is approved already with
    // another version of the document.
    late.mockRestore()
    const plan = must(await getArtifacts(t.id)).find(({ fileName }) => fileName === 'Build-plan.md')!
    const theirs = { producedByRunId: null, content: '# Theirs' }
    const { currentVersion } = must(await createArtifactVersion(plan.id, theirs))
    const artifactVersions = [{ artifactId: plan.id, version: currentVersion }]
    must(await approveStage(t.id, 5, { artifactVersions }))
    return fetch(url, init)
  })
  const second = { acknowledge: true, note: 'Sell at the door first.' }
  const told = { error: { message: expect.stringMatching(/approved already: .* note, nobody has had it/) } }
  // Asked twice on purpose: a repeated attempt must not pass for a success either, as the note
  // would be lost without a word.
  expect(await approve(t, second)).toMatchObject(told)
  expect(await approve(t, second)).toMatchObject(told)
})

test('what would come too late for a phase that is built already has to stand in a later one', async () => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  // A phase without features that is approved right away, so it counts as built before there is a
  // plan. PLAN then puts the feature into phase 1, where it would come too late.
  const before = { number: 1, name: 'Sale', weeks: 1, features: [], exitCriteria: [], risks: [] }
  must(await createPhases(t.id, { phases: [before] }))
  const [built] = must(await listPhases(t.id))
  must(await approvePhase(t.id, built!.id))

  await t.approve('features')
  t.planTurn(/- Phase 1 · Sale: no features/, [writes(PLAN)])
  await done(t, stage05.generate(t.id, 'Sell first'))
  // Being acknowledged doesn't get this through. The message names the built phase and the
  // feature, and moving the feature to phase 2 is what resolves it.
  expect(await approve(t, { acknowledge: true })).toMatchObject({
    error: {
      code: 'unplanned',
      message:
        'Phase 1 · Sale is built already, without Ticket sales. Put it into a later phase, or it will never be built.',
    },
  })
  must(await stage05.decide(t.id, move(2)))
  must(await approve(t, { acknowledge: true }))
  expect(await phasesOf(t)).toEqual(['Sale', 'Polish: Ticket sales'])
})

test('what is built stays as it is, whatever a new plan makes of it', async () => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  t.planTurn(MARK, [writes(PLAN)])
  await done(t, stage05.generate(t.id))
  must(await approve(t, { acknowledge: true }))
  const [built] = must(await listPhases(t.id))
  must(await approvePhase(t.id, built!.id))

  await t.approve('features')
  // Neither phase is the one that was built. The result still begins with Sale and its feature,
  // Basics follows, and Tickets disappears, because its only feature is built already.
  const others = [
    { name: 'Basics', features: [] },
    { name: 'Tickets', features: ['ticket-sales'] },
  ]
  t.planTurn(MARK, [writes({ ...PLAN, phases: others })])
  expect(await done(t, stage05.generate(t.id, 'Anew'))).toMatchObject({
    plan: { phases: [{ name: 'Sale', features: ['ticket-sales'] }, { name: 'Basics' }] },
    begun: [{ number: 1, isMerged: true }],
  })
  const stays = { error: { message: 'Phase 1 · Sale is built already, and stays as it is.' } }
  expect(await stage05.decide(t.id, move(2))).toMatchObject(stays)
  expect(await stage05.decide(t.id, { kind: 'phase', phase: 1, fields: { name: 'A' } })).toMatchObject(stays)

  const { fetch } = globalThis
  // Just the requests for phases fail. Without knowing what is built, an approval could replace
  // phases that have to stay, so it is refused and works again as soon as they can be read.
  const away = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation((url, init) =>
      String(url).endsWith('/phases') ? Promise.reject(new TypeError('fetch failed')) : fetch(url, init),
    )
  const refused = await approve(t, { acknowledge: true })
  away.mockRestore()
  expect(refused).toMatchObject({
    error: { message: expect.stringContaining('Couldn’t read which phases are built already') },
  })
  must(await approve(t, { acknowledge: true }))
  expect(must(await listPhases(t.id))).toMatchObject([{ id: built!.id, status: 'merged' }])

  // Changes what the document says of a feature that is built. The feature then comes back into
  // the plan as work of its own, under the id "ticket-sales-change", and the prompt quotes the
  // former description as "before".
  const product = must(await getArtifacts(t.id)).findLast(({ fileName }) => fileName === 'PRODUCT.md')!
  const content = must(await getArtifactContent(product.id)).replace('at the door', 'online')
  must(await createArtifactVersion(product.id, { producedByRunId: null, content }))
  must(await approveStage(t.id, 2, { artifactVersions: [{ artifactId: product.id, version: 2 }] }))
  const online = { name: 'Online', features: ['ticket-sales-change'] }
  t.planTurn(/"before": "Sells tickets at the door\."/, [writes({ phases: [PLAN.phases[0], online] })])
  await done(t, stage05.generate(t.id))
  // No `acknowledge` is needed here, since the plan just written has no assumptions.
  must(await approve(t))
  expect(await phasesOf(t)).toEqual(['Sale: Ticket sales', 'Online: Ticket sales (change)'])
  expect(must(await stage06.state(t.id))).toMatchObject({ phase: 'building', current: 2, paused: true })
})

test('a stopped rework leaves the plan as it was seen, and nothing of it behind its approval', async () => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  t.planTurn(MARK, [writes(PLAN)])
  const seen = await done(t, stage05.generate(t.id))
  // The agent has written its new file by the time it hangs, so the stop leaves a finished plan
  // behind that must not be used.
  t.planTurn(MARK, [writes({ phases: [{ name: 'Other' }] }), { hang: true }])
  must(await stage05.generate(t.id, 'Another'))
  await vi.waitFor(() => expect(t.turns()).toHaveLength(2))
  stage05.cancel(t.id)
  expect(await done(t, stage05.state(t.id))).toMatchObject({
    error: 'Stopped.',
    stage: { status: 'needs_review' },
    plan: seen.plan,
  })
  // The mark from before the rework still has to be accepted, since the plan is the one that was
  // seen. "Polish" in the merged file shows that the phase "Other" didn't get there.
  must(await stage05.approve(t.id, { acknowledge: true }, seen.approves!.mark))
  await vi.waitFor(() =>
    expect(t.remote.at('main', '.vask/specs/Build-plan.md')).toBe(seen.preview?.trimEnd()),
  )
  expect(t.remote.at('main', '.vask/specs/build-plan.json')).toContain('Polish')
})

test('a plan that was approved without a clone of the repository is merged where there is one', async () => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  t.planTurn(MARK, [writes(PLAN)])
  await done(t, stage05.generate(t.id))
  // A second application for another person, who edits and approves. The commit is then left to
  // the first application, which gets to it when `state` is called there.
  const ben = await startApplication(t, { person: await t.colleague() })
  await ben.ask('phase_breakdown.decide', t.id, move(2))
  const { approves } = await ben.view('phase_breakdown')
  await ben.ask('phase_breakdown.approve', t.id, { acknowledge: true }, approves?.mark)
  must(await stage05.state(t.id))
  await vi.waitFor(() =>
    expect(JSON.parse(t.remote.at('main', '.vask/specs/build-plan.json')).phases).toMatchObject([
      { features: [] },
      { features: [{ id: 'ticket-sales' }] },
    ]),
  )
})

test.each([
  ['never arrive', false],
  ['arrive without an answer', true],
])('phases that %s at the approval follow later', async (_, arrive) => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  t.planTurn(MARK, [writes(PLAN)])
  await done(t, stage05.generate(t.id))
  const { fetch } = globalThis
  const broken = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    // Only what changes the phases is lost. Reading them has to keep working, or the approval
    // would be refused before it came to this point.
    const isLost = init?.method !== 'GET' && String(url).endsWith('/phases')
    // With `arrive`, the session does get the phases and just the answer is dropped; otherwise the
    // request never leaves. The caller sees the same TypeError both times and can't tell which it
    // was.
    const response = isLost && !arrive ? null : await fetch(url, init)
    if (isLost || !response) throw new TypeError('fetch failed')
    return response
  })
  expect(must(await approve(t, { acknowledge: true })).phase).toBe('approved')
  broken.mockRestore()
  const first = must(await listPhases(t.id))
  expect(first).toHaveLength(arrive ? 1 : 0)

  // Forgets the view, then merges again, as after a restart. The first call has to send the phases
  // only if they aren't there yet, and the second must change nothing in either case.
  const lookAgain = async () => {
    stage05.forget(t.id)
    await stage05.mergeApproved(t.id)
    return must(await listPhases(t.id))
  }
  const taken = await lookAgain()
  expect(taken.map(({ name }) => name)).toEqual(['Sale'])
  // Sent once more they would be others, without their tasks.
  if (arrive) expect(taken).toEqual(first)
  expect(await lookAgain()).toEqual(taken)
})

test('what an automatic gate has queued while nobody was there begins when somebody looks', async () => {
  const kinds = ['premise', 'features', 'phase_breakdown']
  const stages = kinds.map(kind => {
    // Only the features stage passes without a person. The run below is set to "needs_review"
    // through the session, so nothing in this application has started stage 05 by then.
    const gate = kind === 'features' ? 'auto' : 'approval'
    return { id: kind, kind, name: kind, artifactName: '', tools: [], gate }
  })
  const content = JSON.stringify({ apiVersion: 'plovin/v1', spec: { kind: 'linear', stages } })
  const t = await testStages({ upTo: 'features', pipelineFile: { content } })
  const run = must(await startRun(t.id, 2, { trigger: 'user' }))
  const document = { stageNumber: 2, fileName: 'PRODUCT.md', contentType: 'text/markdown' }
  const text = '# Shop\n\n## Features\n\n#### Ticket sales\n'
  must(await createArtifact(t.id, { ...document, producedByRunId: run.id, content: text }))
  must(await patchRun(run.id, { status: 'needs_review' }))
  t.planTurn(MARK, [writes(PLAN)])
  // Nobody calls `generate`: looking at the stage is enough to begin the queued run. The agent's
  // turn therefore has to be queued before this line.
  expect(must(await stage05.state(t.id)).working).toMatchObject({ regenerating: false })
  expect(await done(t, stage05.state(t.id))).toMatchObject({ phase: 'review', runs: [{ trigger: 'auto' }] })
})

test('an automatic gate waits for a person while a feature stands in no phase', async () => {
  const kinds = ['premise', 'features', 'phase_breakdown']
  const stages = kinds.map(kind => {
    const gate = kind === 'phase_breakdown' ? 'auto' : 'approval'
    return { id: kind, kind, name: kind, artifactName: '', tools: [], gate }
  })
  const content = JSON.stringify({ apiVersion: 'plovin/v1', spec: { kind: 'linear', stages } })
  const t = await testStages({ upTo: 'phase_breakdown', pipelineFile: { content } })
  // The plan leaves the feature out, so the automatic gate stops with that as its reason and no
  // phases are created. The next plan goes through without a call to `approve`, although its two
  // assumptions are unconfirmed.
  t.planTurn(MARK, [writes({ phases: [{ name: 'One' }] })])
  expect(await done(t, stage05.generate(t.id))).toMatchObject({
    phase: 'review',
    stage: { gate: { reasons: ['1 feature isn’t in any phase: Ticket sales'] } },
  })
  expect(await phasesOf(t)).toEqual([])
  t.planTurn(MARK, [writes(PLAN)])
  expect((await done(t, stage05.generate(t.id, 'Plan all'))).phase).toBe('approved')
  expect(await phasesOf(t)).toEqual(['Sale: Ticket sales'])
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/specs/Build-plan.md')).toContain('Sale'))
})

test('after an iteration that was given up, the whole product is still to be planned', async () => {
  const t = await testStages({ ...IN_ROUNDS, upTo: 'phase_breakdown' })
  // Forced, since nothing was released before it. A new iteration alone must not make the prompt
  // speak of a product that is live.
  must(await startIteration(t.id, { force: true }))
  await t.approve('features')
  t.planTurn(MARK, [writes(PLAN)])
  await done(t, stage05.generate(t.id))
  expect(t.turns()[0]?.prompt).toMatch(/Nothing of this product was released yet[\s\S]*2 to 5 phases/)
  expect(t.turns()[0]?.prompt).not.toContain('already live')
  // Nor do the agents that build it take anybody's data into account.
  const project = must(await getProject(t.id))
  const documents = await documentsIn(t.checkout.path, project)
  expect(await productFactsOf(documents, project)).toMatchObject({ isLive: false })
})

test('a feature that is renamed after it was built stays that feature in the next plan', async () => {
  const t = await testStages({ upTo: 'phase_breakdown' })
  // Renames the first feature in the document and approves stage 02 with that name. The
  // `featureId` is "sales" each time: it is what links the two names, as the id in the plan comes
  // from the name and changes from "ticket-sales" to "tickets".
  const choose = async (name: string) => {
    const run = must(await startRun(t.id, 2, { trigger: 'user' }))
    const document = must(await getArtifacts(t.id)).find(({ fileName }) => fileName === 'PRODUCT.md')!
    const content = must(await getArtifactContent(document.id)).replace(/^#### .*$/m, `#### ${name}`)
    const version = { producedByRunId: run.id, content, note: null }
    const { currentVersion } = must(await createArtifactVersion(document.id, version))
    must(await patchRun(run.id, { status: 'needs_review' }))
    const choice = { featureId: 'sales', included: true, movedToBacklog: false, name, description: '' }
    const artifactVersions = [{ artifactId: document.id, version: currentVersion }]
    must(await approveStage(t.id, 2, { artifactVersions, featureSelection: [choice] }))
    stage05.forget(t.id)
  }
  await choose('Ticket sales')
  t.planTurn(MARK, [writes({ phases: [{ name: 'Sale', features: ['ticket-sales'] }] })])
  await done(t, stage05.generate(t.id))
  must(await approve(t))
  const [sale] = must(await listPhases(t.id))
  must(await approvePhase(t.id, sale!.id))

  await choose('Tickets')
  const names = ({ features, plan }: Stage05View) =>
    plan?.phases.map(phase => phase.features.map(id => features.find(each => each.id === id)?.name))
  // This plan was made under the old name. Its phase must already show the new one, and the
  // feature must not turn up as unplanned, as it would if names were merely compared.
  const stale = must(await stage05.state(t.id))
  expect([names(stale), stale.plan?.unplanned]).toEqual([[['Tickets']], []])
  t.planTurn(MARK, [writes({ phases: [{ name: 'Sale', features: ['tickets'] }] })])
  const planned = await done(t, stage05.generate(t.id))
  expect([names(planned), planned.plan?.assumptions]).toEqual([[['Tickets']], []])
  expect(t.turns().at(-1)?.prompt).toContain('"formerName": "Ticket sales"')
  must(await approve(t))
  // Still one phase with the same id: the renamed feature was recognised as built, and the phase
  // took over its new name instead of being followed by a second one.
  expect(must(await listPhases(t.id))).toMatchObject([
    { id: sale!.id, status: 'merged', features: ['Tickets'] },
  ])
})
