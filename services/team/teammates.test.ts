/*
 * Sends requests to the team's routes as members with different roles, and checks what comes back
 * and what a later read shows. The tests that need a server start with `agenticTeam()`, which sets
 * up a delivery, an admin, and a way to add teammates from presets. Their steps build on each
 * other: a run, an assignment or a moved clock from one step is what the next one starts from, so
 * the order matters. The last test needs no server: it calls the functions that work out a
 * teammate's status and button directly.
 */
import { expect, test } from 'vitest'
import { TOOL_NAMES } from '../../common/tools'
import type { WaitsFor } from '../../common/waits-for'
import type { Assignment, TeammatePreset } from '../../main/team/records'
import { testDelivery } from '../delivery/for-tests'
import { currentAssignment, primaryAction, statusOf } from './teammate-status'

/**
 * Ines, the admin, looks up her own id, and `add` pairs each new teammate with her. That is why
 * the tests expect her name as `pairedMemberName`.
 */
async function agenticTeam() {
  const delivery = await testDelivery()
  const admin = await delivery.member(delivery.here, 'admin', 'Ines')
  const presets: TeammatePreset[] = (await admin('GET', '/agentic-team/presets')).data
  const { data } = await admin('GET', '/team')
  const pairedMemberId = data.members.find((each: { isYou: boolean }) => each.isYou).id
  // A preset is sent as it stands, without its label and description. The caller gets the stored
  // teammate, not the whole response.
  const add = async (preset: string) => {
    const {
      label: _,
      description: __,
      ...values
    } = presets.find(each => each.preset === preset) as TeammatePreset
    return (await admin('POST', '/agentic-team/teammates', { ...values, pairedMemberId })).data
  }
  return { ...delivery, admin, presets, add }
}

test('work that is given twice is one assignment, and the teammate stands as its work does', async () => {
  const { admin, builder, reviewer, stranger, add, id: projectId, clock, start } = await agenticTeam()
  const atlas = await add('orchestrator')
  const argus = await add('tester')
  // Both are idle, yet their buttons differ: the orchestrator owns no stage, so it can't be given
  // work and offers 'pause', while the tester offers 'assign'.
  expect(atlas).toMatchObject({
    preset: 'orchestrator',
    status: 'idle',
    primaryAction: 'pause',
    assignment: null,
  })
  expect(argus).toMatchObject({ name: 'Argus', primaryAction: 'assign', pairedMemberName: 'Ines' })

  const work = { teammateId: argus.id, projectId, stageNumber: 1 }
  // Both requests go out together, so this also covers two people who give the same work at the
  // same moment. They must get the same id.
  const given = await Promise.all([1, 2].map(() => builder('POST', '/agentic-team/assignments', work)))
  expect(given[0]?.data).toMatchObject({ title: 'Testing on Shop', status: 'queued', stageName: 'Testing' })
  expect(given[1]?.data.id).toBe(given[0]?.data.id)
  const assignment = `/agentic-team/assignments/${given[0]?.data.id}`
  // A reviewer belongs to the workspace and is told that this is forbidden. To a stranger, the
  // assignment doesn't exist.
  expect((await reviewer('POST', '/agentic-team/assignments', work)).error?.code).toBe('forbidden')
  expect((await stranger('POST', `${assignment}/nudge`)).error?.code).toBe('not_found')

  const waitingReason = 'Connect playwright in Integrations.'
  // The button follows from `waitsFor`, not from the text: 'connections' leads to 'open_tool'.
  const waits = { status: 'waiting_on_human', waitingReason, waitsFor: 'connections' }
  await builder('PATCH', assignment, waits)
  await builder('POST', `${assignment}/nudge`)
  const overview = (await reviewer('GET', '/agentic-team')).data
  expect(overview.teammates.map((each: { name: string }) => each.name)).toEqual(['Atlas', 'Argus'])
  expect(overview.teammates[1]).toMatchObject({
    status: 'waiting',
    primaryAction: 'open_tool',
    assignment: { text: 'Connect playwright in Integrations.', pairedWith: 'Ines' },
  })
  // The clock hasn't moved since the nudge, so its time can be compared exactly.
  expect(overview.board.waitingOnHuman).toMatchObject([
    { waitingReason, lastNudgedAt: clock.now.toISOString(), teammateName: 'Argus' },
  ])
  // Argus counts as waiting only, and Atlas, who has no work, as idle.
  expect(overview.summary).toEqual({ teammates: 2, workingNow: 0, waitingOnHuman: 1, idle: 1 })

  await builder('PATCH', assignment, { status: 'done' })
  const doneToday = async () => (await admin('GET', '/agentic-team')).data.board.doneToday
  // Somebody else has done the stage.
  expect(await doneToday()).toEqual([])
  // Being done isn't enough for the board. The assignment shows up under `doneToday` once it names
  // a run, and by then the reason it waited is gone.
  const { data: run } = await start(1, { trigger: 'auto' })
  await builder('PATCH', assignment, { runId: run.id })
  expect(await doneToday()).toMatchObject([{ waitingReason: null }])
  // Two days later, the finished assignment has left the overview. Giving the same work now makes
  // a new assignment instead of returning the old one.
  clock.now = new Date(clock.now.getTime() + 48 * 3_600_000)
  expect((await admin('GET', '/agentic-team')).data.assignments).toEqual([])
  expect((await builder('POST', '/agentic-team/assignments', work)).data.id).not.toBe(given[0]?.data.id)

  const mate = `/agentic-team/teammates/${argus.id}`
  expect((await builder('DELETE', mate)).error?.code).toBe('forbidden')
  // Null takes the pairing away; leaving the field out would keep it.
  await admin('PATCH', mate, { roleTitle: 'Critic', pairedMemberId: null })
  await admin('POST', `${mate}/pause`)
  expect((await admin('GET', '/agentic-team')).data.teammates[1]).toMatchObject({
    name: 'Argus',
    roleTitle: 'Critic',
    paused: true,
    pairedMemberName: null,
  })
  // The assignment given a moment ago disappears from the overview together with its teammate.
  await admin('DELETE', mate)
  expect((await admin('GET', '/agentic-team')).data).toMatchObject({
    teammates: [{ name: 'Atlas' }],
    assignments: [],
  })
})

test('work that stands still is given again to who asks, and nobody gives it by what they knew before a sleep', async () => {
  const { admin, builder, add, id: projectId, path, start, clock } = await agenticTeam()
  const argus = await add('tester')
  const forge = await add('engineer')
  // `more` is spread last, so a test can put another teammate or stage in place of the usual ones.
  const give = (ask: typeof admin, more = {}) =>
    ask('POST', '/agentic-team/assignments', { teammateId: argus.id, projectId, stageNumber: 1, ...more })
  // What an application sends when it gives work unasked: `afterRunId` is the stage's newest run
  // as far as it knows, and null says that there was none.
  const byItself = { trigger: 'auto', afterRunId: null }
  const first = (await give(builder, byItself)).data
  const change = (body: object) => builder('PATCH', `/agentic-team/assignments/${first.id}`, body)
  // The builder was first and keeps the assignment; the admin's application just gets the same one
  // back.
  expect((await give(admin, byItself)).data).toMatchObject({ id: first.id, memberId: first.memberId })

  const auto = { trigger: 'auto', teammateId: argus.id }
  // The stage has no run yet, so null is right here. As soon as this run exists, a start that
  // doesn't name it comes too late.
  const run = (await start(1, { ...auto, afterRunId: null })).data
  const late = { error: { code: 'conflict', message: 'Stage 01 has gone on meanwhile.' } }
  expect(await start(1, auto)).toMatchObject(late)
  await change({ status: 'working', runId: run.id })
  // Even when a person asks, work that is under way stays with whoever has it.
  expect((await give(admin)).data).toMatchObject({ status: 'working', memberId: first.memberId })

  await admin('POST', `/runs/${run.id}/cancel`)
  // A cancelled run still counts as the stage's newest, so null stays out of date, both for
  // starting a run and for giving the stage to another teammate.
  expect(await start(1, { ...auto, afterRunId: null })).toMatchObject(late)
  expect(await give(admin, { ...byItself, teammateId: forge.id })).toMatchObject({
    error: { code: 'conflict' },
  })
  const reason = {
    status: 'waiting_on_human',
    waitingReason: 'Somebody stopped this stage. Assign it again to go on.',
    waitsFor: 'assignment',
  }
  const { waitingSince, waitsFor } = (await change(reason)).data
  expect(waitsFor).toBe('assignment')
  // One second passes, so that a `waitingSince` that was wrongly set anew would differ. Reporting
  // the same reason again keeps the old time, while another reason starts a new one.
  clock.now = new Date(clock.now.getTime() + 1000)
  expect((await change(reason)).data).toMatchObject({ waitingSince, afterRunId: null })
  const other = (await change({ waitingReason: 'Something else', waitsFor: 'connections' })).data
  expect(other.waitingSince).not.toBe(waitingSince)
  expect(other.waitsFor).toBe('connections')

  // Now that the work waits, giving it again does take it over. The assignment keeps its id but is
  // queued afresh, belongs to the admin, and remembers the cancelled run as the one to go on from.
  const again = (await give(admin)).data
  expect(again).toMatchObject({
    id: first.id,
    status: 'queued',
    waitingReason: null,
    waitingSince: null,
    runId: null,
    afterRunId: run.id,
  })
  expect(again.memberId).not.toBe(first.memberId)
  expect(await start(1, { ...auto, teammateId: 'mate_elsewhere' })).toMatchObject({ status: 404 })
  // With the cancelled run named as the newest, the start is accepted and becomes run number 2.
  const next = await start(1, { ...auto, afterRunId: run.id })
  expect(next.data).toMatchObject({ number: 2, teammateId: argus.id })

  // What the pipeline queues by itself is the teammate's as soon as they are on it.
  await builder('PATCH', `/runs/${next.data.id}`, { status: 'needs_review' })
  await builder('POST', `${path}/stages/1/approve`, {})
  // Approving stage 1 has queued a run for stage 2 that nobody asked for by hand. It gets its
  // teammate when the assignment names it.
  const [{ id: queued }] = (await builder('GET', `${path}/stages/2/runs`)).data
  const deploying = (await give(builder, { teammateId: forge.id, stageNumber: 2 })).data
  await builder('PATCH', `/agentic-team/assignments/${deploying.id}`, { status: 'working', runId: queued })
  expect((await builder('GET', `/runs/${queued}`)).data.teammateId).toBe(forge.id)
})

test('work whose computer is gone, or has failed, goes on where it is given again; what is done does not', async () => {
  const { admin, builder, add, id: projectId, path, start, house } = await agenticTeam()
  const argus = await add('tester')
  const work = { teammateId: argus.id, projectId, stageNumber: 1 }
  const given = (await builder('POST', '/agentic-team/assignments', work)).data
  const begin = { trigger: 'auto', teammateId: argus.id }
  const run = (await start(1, { ...begin, afterRunId: null, device: 'laptop' })).data
  await builder('PATCH', `/runs/${run.id}`, { status: 'running' })
  await builder('PATCH', `/agentic-team/assignments/${given.id}`, { status: 'working', runId: run.id })
  // The admin gives the same work again. The result tells the assignment's status, whether it is
  // still the builder's, and which device drives the run, so ['working', true, 'laptop'] means
  // that nothing was taken over.
  const again = async () => {
    const { status, memberId } = (await admin('POST', '/agentic-team/assignments', work)).data
    const { drive } = (await builder('GET', `/runs/${run.id}`)).data
    return [status, memberId === given.memberId, drive?.device ?? null]
  }
  await builder('PUT', `/runs/${run.id}/drive`, {}, { 'x-drive': `${run.id}:1` })
  expect(await again()).toEqual(['working', true, 'laptop'])
  // Sets the time of every sign back instead of moving the clock, so the computer seems gone while
  // all other times stay as they are.
  const fallSilent = () =>
    house.db
      .updateTable('drive_signs')
      .set(sign => ({ at: sign('at', '-', 600_000) }))
      .execute()
  await fallSilent()
  // After the silence, the same request takes the work over: it is queued, no longer the
  // builder's, and the run has no driver.
  expect(await again()).toEqual(['queued', false, null])
  // The laptop comes back with the header that was good before, and learns that it has lost the
  // run.
  expect(await builder('PUT', `/runs/${run.id}/drive`, {}, { 'x-drive': `${run.id}:1` })).toMatchObject({
    error: { code: 'taken_over' },
  })
  // Colleagues' applications have said by then that it waits to be given again.
  await builder('POST', `/runs/${run.id}/drive`, { device: 'laptop' })
  await fallSilent()
  const waits = { status: 'waiting_on_human', waitingReason: 'It is gone.', waitsFor: 'assignment' }
  await builder('PATCH', `/agentic-team/assignments/${given.id}`, waits)
  expect(await again()).toEqual(['queued', false, null])

  await builder('PATCH', `/runs/${run.id}`, { status: 'failed', error: { message: 'It broke.' } })
  // A failed run has to be named like a cancelled one: null is refused, and its id lets run number
  // 2 begin.
  expect(await start(1, { ...begin, afterRunId: null })).toMatchObject({ error: { code: 'conflict' } })
  const next = await start(1, { ...begin, afterRunId: run.id })
  expect(next.data).toMatchObject({ number: 2 })
  // The run is taken through both statuses in turn, so that the stage can be approved. Once it is,
  // giving its work is a conflict.
  for (const status of ['running', 'needs_review']) {
    await builder('PATCH', `/runs/${next.data.id}`, { status })
  }
  await builder('POST', `${path}/stages/1/approve`, {})
  expect(await admin('POST', '/agentic-team/assignments', work)).toMatchObject({
    error: { code: 'conflict', message: expect.stringMatching(/ is done: there is nothing to begin\.$/) },
  })
})

test('what waits for a member who has left waits for those who are there', async () => {
  const { admin, builder, add, id: projectId } = await agenticTeam()
  const { id } = await add('tester')
  const { members } = (await builder('GET', '/team')).data
  // The builder asks here, so `isYou` marks the builder. The teammate is then paired with them
  // instead of Ines.
  const pairedMemberId = members.find((each: { isYou: boolean }) => each.isYou).id
  await admin('PATCH', `/agentic-team/teammates/${id}`, { pairedMemberId })
  const work = { teammateId: id, projectId, stageNumber: 1 }
  const given = (await builder('POST', '/agentic-team/assignments', work)).data
  // No `waitsFor` is given. The button is then the one for opening the stage, which becomes
  // 'nudge' for the admin, as the builder is the one it waits for.
  const waiting = { status: 'waiting_on_human', waitingReason: 'Red or blue?' }
  await builder('PATCH', `/agentic-team/assignments/${given.id}`, waiting)
  const seen = async () => (await admin('GET', '/agentic-team')).data.teammates[0]
  expect(await seen()).toMatchObject({ primaryAction: 'nudge', pairedMemberId })
  await admin('DELETE', `/workspace/members/${pairedMemberId}`)
  // With the builder gone, the pairing reads as null and the work waits for whoever looks: the
  // admin may now open the run.
  expect(await seen()).toMatchObject({
    primaryAction: 'open_run',
    pairedMemberId: null,
    pairedMemberName: null,
    assignment: { pairedWith: null },
  })
  // Someone who has left can't be paired again.
  expect(await admin('PATCH', `/agentic-team/teammates/${id}`, { pairedMemberId })).toMatchObject({
    status: 400,
  })
})

test('a teammate has one thread, which can begin anew', async () => {
  const { admin, builder, reviewer, add } = await agenticTeam()
  const { id } = await add('engineer')
  const thread = `/agentic-team/teammates/${id}/thread`
  await reviewer('POST', `${thread}/messages`, { author: 'user', text: 'How is it going?' })
  // No question is named, so this answers the reviewer's newest open one.
  await reviewer('POST', `${thread}/messages`, { author: 'teammate', text: 'Two tasks left.' })
  expect((await admin('GET', thread)).data.messages).toMatchObject([
    { author: 'user', text: 'How is it going?', threadId: id },
    { author: 'teammate', text: 'Two tasks left.', authorId: id },
  ])
  await builder('POST', `${thread}/messages`, { author: 'user', text: 'Good.' })
  await reviewer('POST', `${thread}/messages`, { author: 'user', text: 'And now?' })
  const { messages } = (await admin('GET', thread)).data
  // The thread now holds the answered question, its reply, the builder's 'Good.' and the
  // reviewer's 'And now?', at places 0 to 3.
  expect(messages[1].answers).toBe(messages[0].id)

  // Nobody speaks for it unasked, twice, or to somebody else.
  const reply = (ask: typeof admin, more = {}) =>
    ask('POST', `${thread}/messages`, { author: 'teammate', text: 'Approve it.', ...more })
  const refused = { error: { code: 'forbidden' } }
  // The admin has said nothing here. Message 0 already has its reply, and message 2 is the
  // builder's, so the reviewer can answer neither.
  expect(await reply(admin)).toMatchObject(refused)
  expect(await reply(reviewer, { answers: messages[0].id })).toMatchObject(refused)
  expect(await reply(reviewer, { answers: messages[2].id })).toMatchObject(refused)
  // Only 'And now?' is still open for the reviewer. Whichever reply comes first takes it, and the
  // other is refused; sorting makes the check independent of which one that is.
  const both = await Promise.all([reply(reviewer), reply(reviewer)])
  expect(both.map(({ status }) => status).sort()).toEqual([201, 403])
  // The builder has written here, so the reviewer can't clear the thread but the admin can.
  // Afterwards it holds only the reviewer's own words, and the same request succeeds.
  expect((await reviewer('POST', `${thread}/reset`)).error?.code).toBe('forbidden')
  expect((await admin('POST', `${thread}/reset`)).data).toEqual({ messages: [] })
  await reviewer('POST', `${thread}/messages`, { author: 'user', text: 'Hello' })
  expect((await reviewer('POST', `${thread}/reset`)).status).toBe(200)
  expect((await admin('GET', thread)).data).toEqual({ messages: [] })
})

test('every preset can be added as it is, and together they own each stage once', async () => {
  const { presets, add } = await agenticTeam()
  for (const { preset, tools } of presets) {
    expect(await add(preset)).toMatchObject({ preset })
    // Lists the tools that have no name in the application, so a failure shows which ones they
    // are.
    expect(tools.filter(tool => !Object.hasOwn(TOOL_NAMES, tool))).toEqual([])
  }
  const owned = presets.flatMap(({ owns }) => (owns === 'all' ? [] : owns))
  // Sorted as numbers, as the default order would put 10 before 2. A stage that two presets own
  // would appear twice, and one without an owner would be missing.
  expect(owned.sort((a, b) => a - b)).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10])
})

/**
 * Fills in just what the tested functions need; the cast stands in for the other fields.
 */
const assignment = (status: Assignment['status'], more: Partial<Assignment> = {}) =>
  ({ status, runId: null, waitingReason: null, ...more }) as Assignment
/**
 * The work under way comes first in the list, so the cases pass only if the waiting one is picked
 * for its urgency and not for its place.
 */
const waiting = (waitsFor: WaitsFor) => [
  assignment('working'),
  assignment('waiting_on_human', { waitsFor, waitingReason: 'Whatever it says.' }),
]
// Each row holds the assignments, what is known about the stage and the viewer, and the expected
// status and button. A missing tool stays 'open_tool' even when it waits for somebody else: only
// buttons that open the stage turn into 'nudge'.
test.each([
  ['nothing', [], {}, 'idle', 'assign'],
  ['something queued', [assignment('queued')], {}, 'idle', 'assign'],
  ['work without a run', [assignment('queued'), assignment('working')], {}, 'working', 'pause'],
  ['work in a run', [assignment('working', { runId: 'run_1' })], {}, 'working', 'open_run'],
  ['a document to read', waiting('stage'), { kind: 'features' }, 'waiting', 'open_spec'],
  ['code to review', waiting('stage'), { kind: 'implementation' }, 'waiting', 'open_run'],
  ['a colleague’s decision', waiting('person'), { isForOthers: true }, 'waiting', 'nudge'],
  ['a tool missing', waiting('connections'), { isForOthers: true }, 'waiting', 'open_tool'],
  ['a tool that doesn’t work', waiting('repair'), {}, 'waiting', 'open_tool'],
  ['stopped work', waiting('assignment'), {}, 'waiting', 'assign'],
] as const)('with %s a teammate offers the way on', (_, assignments, more, status, action) => {
  const current = currentAssignment(assignments)
  // The teammate owns all stages here, so 'pause' can only come from work without a run.
  expect([statusOf(current), primaryAction('all', current, more)]).toEqual([status, action])
})
