import { expect, test } from 'vitest'
import type { Assignment, TeammatePreset } from '../../main/team/records'
import { testDelivery } from '../delivery/testing'
import { currentAssignment, primaryAction, statusOf } from './standing'
import { TOOL_NAMES } from './tools'

async function agenticTeam() {
  const delivery = await testDelivery()
  const admin = await delivery.member(delivery.here, 'admin', 'Ines')
  const presets: TeammatePreset[] = (await admin('GET', '/agentic-team/presets')).data
  const { data } = await admin('GET', '/team')
  const pairedMemberId = data.members.find((each: { isYou: boolean }) => each.isYou).id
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
  const { admin, builder, reviewer, stranger, add, id: projectId, clock } = await agenticTeam()
  const atlas = await add('orchestrator')
  const argus = await add('tester')
  expect(atlas).toMatchObject({
    preset: 'orchestrator',
    status: 'idle',
    primaryAction: 'pause',
    assignment: null,
  })
  expect(argus).toMatchObject({ name: 'Argus', primaryAction: 'assign', pairedMemberName: 'Ines' })

  const work = { teammateId: argus.id, projectId, stageNumber: 1 }
  const given = await Promise.all([1, 2].map(() => builder('POST', '/agentic-team/assignments', work)))
  expect(given[0]?.data).toMatchObject({ title: 'Testing on Shop', status: 'queued', stageName: 'Testing' })
  expect(given[1]?.data.id).toBe(given[0]?.data.id)
  const assignment = `/agentic-team/assignments/${given[0]?.data.id}`
  expect((await reviewer('POST', '/agentic-team/assignments', work)).error?.code).toBe('forbidden')
  expect((await stranger('POST', `${assignment}/nudge`)).error?.code).toBe('not_found')

  const waitingReason = 'Connect playwright in Integrations.'
  await builder('PATCH', assignment, { status: 'waiting_on_human', waitingReason })
  await builder('POST', `${assignment}/nudge`)
  const overview = (await reviewer('GET', '/agentic-team')).data
  expect(overview.teammates.map((each: { name: string }) => each.name)).toEqual(['Atlas', 'Argus'])
  expect(overview.teammates[1]).toMatchObject({
    status: 'waiting',
    primaryAction: 'open_tool',
    assignment: { text: 'Connect playwright in Integrations.', pairedWith: 'Ines' },
  })
  expect(overview.board.waitingOnHuman).toMatchObject([
    { waitingReason, lastNudgedAt: clock.now.toISOString(), teammateName: 'Argus' },
  ])
  expect(overview.summary).toEqual({ teammates: 2, workingNow: 0, waitingOnHuman: 1, idle: 1 })

  await builder('PATCH', assignment, { status: 'done' })
  expect((await admin('GET', '/agentic-team')).data.board.doneToday).toMatchObject([{ waitingReason: null }])
  clock.now = new Date(clock.now.getTime() + 48 * 3_600_000)
  expect((await admin('GET', '/agentic-team')).data.assignments).toEqual([])
  expect((await builder('POST', '/agentic-team/assignments', work)).data.id).not.toBe(given[0]?.data.id)

  const mate = `/agentic-team/teammates/${argus.id}`
  expect((await builder('DELETE', mate)).error?.code).toBe('forbidden')
  await admin('PATCH', mate, { roleTitle: 'Critic', pairedMemberId: null })
  await admin('POST', `${mate}/pause`)
  expect((await admin('GET', '/agentic-team')).data.teammates[1]).toMatchObject({
    name: 'Argus',
    roleTitle: 'Critic',
    paused: true,
    pairedMemberName: null,
  })
  await admin('DELETE', mate)
  expect((await admin('GET', '/agentic-team')).data).toMatchObject({
    teammates: [{ name: 'Atlas' }],
    assignments: [],
  })
})

test('a teammate has one thread, which can begin anew', async () => {
  const { admin, reviewer, add } = await agenticTeam()
  const { id } = await add('engineer')
  const thread = `/agentic-team/teammates/${id}/thread`
  await reviewer('POST', `${thread}/messages`, { author: 'user', text: 'How is it going?' })
  await reviewer('POST', `${thread}/messages`, { author: 'teammate', text: 'Two tasks left.' })
  expect((await admin('GET', thread)).data.messages).toMatchObject([
    { author: 'user', text: 'How is it going?', threadId: id },
    { author: 'teammate', text: 'Two tasks left.', authorId: id },
  ])
  expect((await admin('POST', `${thread}/reset`)).data).toEqual({ messages: [] })
  expect((await admin('GET', thread)).data).toEqual({ messages: [] })
})

test('every preset can be added as it is, and together they own each stage once', async () => {
  const { presets, add } = await agenticTeam()
  for (const { preset, tools } of presets) {
    expect(await add(preset)).toMatchObject({ preset })
    expect(tools.filter(tool => !Object.hasOwn(TOOL_NAMES, tool))).toEqual([])
  }
  const owned = presets.flatMap(({ owns }) => (owns === 'all' ? [] : owns))
  expect(owned.sort((a, b) => a - b)).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10])
})

const assignment = (status: Assignment['status'], more: Partial<Assignment> = {}) =>
  ({ status, runId: null, waitingReason: null, ...more }) as Assignment
test.each([
  ['nothing', [], 'idle', 'assign'],
  ['something queued', [assignment('queued')], 'idle', 'assign'],
  ['work without a run', [assignment('queued'), assignment('working')], 'working', 'pause'],
  ['work in a run', [assignment('working', { runId: 'run_1' })], 'working', 'open_run'],
  ['work beside a decision', [assignment('working'), assignment('waiting_on_human')], 'waiting', 'nudge'],
])('with %s to do a teammate shows it', (_, assignments, status, action) => {
  const current = currentAssignment(assignments)
  expect([statusOf(current), primaryAction('all', current)]).toEqual([status, action])
})
