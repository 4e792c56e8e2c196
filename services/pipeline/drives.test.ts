import { expect, test } from 'vitest'
import type { Ask } from '../for-tests'
import type { Caller } from '../http/caller'
import { endSilent } from './drives'
import { testProject } from './for-tests'
import { asDriver } from './store'

const codeOf = ({ status, error }: { status: number; error?: { code: string } }) => error?.code ?? status

/** A run that was queued by itself, behind an automatic gate. */
async function queuedRun() {
  const stages = ['premise', 'features'].map(kind => ({ kind, gate: 'auto' }))
  const content = JSON.stringify({ apiVersion: 'plovin/v1', spec: { stages } })
  const home = await testProject({ pipelineFile: { content } })
  await home.review(1)
  const [, stage] = (await home.project()).stages
  const { data: run } = await home.builder('GET', `/runs/${stage.lastRunId}`)
  const claim = (device: string, takeOver = false, ask: Ask = home.builder) =>
    ask('POST', `/runs/${run.id}/drive`, { device, takeOver })
  const as = (number: number, id = run.id) => ({ 'x-drive': `${id}:${number}` })
  return { ...home, run, claim, as, driven: async () => (await home.builder('GET', `/runs/${run.id}`)).data }
}

test('one computer works on a run, until another takes it over', async () => {
  const { builder, run, claim, as, driven, member, here, project } = await queuedRun()
  expect(run).toMatchObject({ drive: null, triggeredBy: null })
  const claims = await Promise.all(['one', 'two', 'three'].map(device => claim(device)))
  expect(claims.map(codeOf).sort()).toEqual([200, 'conflict', 'conflict'])
  const won = claims.find(({ status }) => status === 200)?.data
  expect(won).toMatchObject({ status: 'queued', drive: { number: 1, quietMs: expect.any(Number) } })
  expect(won.triggeredBy).toBe(won.drive.memberId)
  const lost = claims.find(({ status }) => status !== 200)
  expect(lost?.error?.data?.drive).toMatchObject({ number: 1, device: won.drive.device })
  const again = await claim(won.drive.device)
  expect(again.data.drive.number).toBe(2)

  const ben = await member(here, 'product_builder', 'Ben')
  const before = (await project()).lastActivity
  const taken = await claim('ben', true, ben)
  expect(taken.data.drive).toMatchObject({ number: 3, device: 'ben' })
  expect(taken.data.drive.memberId).not.toBe(won.drive.memberId)
  expect(taken.data.triggeredBy).toBe(won.triggeredBy)
  expect((await project()).lastActivity > before).toBe(true)

  const active = (await project()).lastActivity
  expect(codeOf(await builder('PUT', `/runs/${run.id}/drive`, {}, as(2)))).toBe('taken_over')
  expect(codeOf(await builder('DELETE', `/runs/${run.id}/drive`, undefined, as(2)))).toBe('taken_over')
  expect(codeOf(await builder('PUT', `/runs/${run.id}/drive`))).toBe('validation_failed')
  expect(codeOf(await ben('PUT', `/runs/${run.id}/drive`, {}, as(3)))).toBe(204)
  expect((await project()).lastActivity).toBe(active)
  expect((await ben('DELETE', `/runs/${run.id}/drive`, undefined, as(3))).data.drive).toBeNull()
  expect((await driven()).drive).toBeNull()
  const ended = (await project()).lastActivity
  expect(codeOf(await ben('DELETE', `/runs/${run.id}/drive`, undefined, as(3)))).toBe(200)
  expect((await project()).lastActivity).toBe(ended)
  expect((await claim('one')).data.drive.number).toBe(4)
})

test('a run that waits for a person says so to everybody, until somebody works on it', async () => {
  const { builder, path, run, claim, as, driven, project } = await queuedRun()
  await claim('one')
  await builder('PATCH', `/runs/${run.id}`, { status: 'running' }, as(1))
  const seen = async () => {
    const [card] = (await builder('GET', '/projects')).data
    const listed = async (status: string) => (await builder('GET', `/runs?status=${status}`)).data.length
    const { stages, state } = await project()
    const team = (await builder('GET', '/team')).data
    return [
      team.projects[0].stages[1].status,
      team.summary.waitingOnHuman,
      (await driven()).waitsFor,
      stages[1].waitsFor,
      state,
      card.state,
      card.activity.waitsFor,
      await listed('running'),
      (await builder('GET', `${path}/stages/2/runs?status=needs_review`)).data.length,
    ]
  }
  const atWork = ['running', 0, undefined, undefined, 'running', 'running', undefined, 1, 0]
  expect(await seen()).toEqual(atWork)
  await builder('DELETE', `/runs/${run.id}/drive?waitsFor=Your%20answers`, undefined, as(1))
  const waiting = [
    'needs_review',
    1,
    'Your answers',
    'Your answers',
    'waiting_approval',
    'waiting_approval',
    'Your answers',
    0,
    1,
  ]
  expect(await seen()).toEqual(waiting)
  await claim('one')
  expect(await seen()).toEqual(atWork)

  // Nor does it wait less while somebody works on an earlier stage once more.
  await builder('DELETE', `/runs/${run.id}/drive?waitsFor=Your%20answers`, undefined, as(2))
  await builder('POST', `${path}/stages/1/runs`, { trigger: 'user', device: 'two' })
  const [{ state, activity, action }] = (await builder('GET', '/projects')).data
  expect([(await project()).state, state]).toEqual(['waiting_approval', 'waiting_approval'])
  expect([activity.stageNumber, activity.waitsFor, action.stageNumber]).toEqual([2, 'Your answers', 2])
})

test('a run that was cut off is told from one that failed, in the lists as well', async () => {
  const { builder, run, claim, as, project } = await queuedRun()
  const endWith = async (code: string, drive: number) => {
    await claim('one')
    await builder('PATCH', `/runs/${run.id}`, { status: 'running' }, as(drive))
    const error = { code, message: 'The application was quit.' }
    await builder('PATCH', `/runs/${run.id}`, { status: 'failed', error }, as(drive))
    const [card] = (await builder('GET', '/projects')).data
    const { stages } = await project()
    const [{ stages: stagesOfTeam }] = (await builder('GET', '/team')).data.projects
    return [
      card.state,
      card.activity.halt,
      ...[stages[1], stagesOfTeam[1]].flatMap(({ status, halt }) => [status, halt]),
    ]
  }
  const cutOff = ['failed', 'interrupted']
  expect(await endWith('interrupted', 1)).toEqual([...cutOff, ...cutOff, ...cutOff])
})

test('what a run needs before it can begin is told once, and forgotten when somebody takes it', async () => {
  const { builder, run, claim, project } = await queuedRun()
  const tell = (waitsFor: string) => builder('PATCH', `/runs/${run.id}`, { waitsFor })
  const seen = async () => {
    const [card] = (await builder('GET', '/projects')).data
    const { stages, state } = await project()
    return [stages[1].waitsFor, state, card.state, card.activity.waitsFor, card.action]
  }
  expect(await seen()).toEqual([undefined, 'running', 'running', undefined, null])
  expect((await tell('Your setup')).data).toMatchObject({ status: 'queued', waitsFor: 'Your setup' })
  expect(await seen()).toEqual([
    'Your setup',
    'waiting_approval',
    'waiting_approval',
    'Your setup',
    { stageNumber: 2 },
  ])
  const waiting = (await builder('GET', '/runs?status=needs_review')).data
  expect(waiting.map(({ id }: { id: string }) => id)).toContain(run.id)
  await claim('one')
  await tell('Your setup')
  expect(await seen()).toEqual([undefined, 'running', 'running', undefined, null])
})

test('what an agent mends after its run is nobody else’s to mend, until its computer is done or falls silent', async () => {
  const { builder, house, path, review, project } = await testProject()
  const run = await review(1)
  const as = (number: number) => ({ 'x-drive': `${run}:${number}` })
  const claim = (device: string) => builder('POST', `/runs/${run}/drive`, { device, mends: true })
  const seen = async () => {
    const [card] = (await builder('GET', '/projects')).data
    const { stages, state } = await project()
    const team = (await builder('GET', '/team')).data.projects[0]
    return [stages[0].device, card.activity.device, state, team.stages[0].status]
  }
  const waits = [undefined, undefined, 'waiting_approval', 'needs_review']
  expect(await seen()).toEqual(waits)
  expect(codeOf(await builder('POST', `/runs/${run}/drive`, { device: 'one' }))).toBe('conflict')
  const first = (await claim('one')).data.drive.number
  expect(await seen()).toEqual(['one', 'one', 'running', 'running'])
  expect((await claim('two')).error?.data).toMatchObject({ drive: { device: 'one' } })
  const other = await builder('POST', `${path}/stages/1/runs`, { trigger: 'user', device: 'two' })
  expect(codeOf(other)).toBe('conflict')
  await builder('DELETE', `/runs/${run}/drive`, undefined, as(first))
  expect(await seen()).toEqual(waits)

  const second = (await claim('two')).data.drive.number
  await endSilent(house)
  expect(await seen()).toEqual(['two', 'two', 'running', 'running'])
  const sign = house.db.updateTable('drive_signs').where('run_id', '=', run)
  await sign.set(row => ({ at: row('at', '-', 61_000) })).execute()
  await endSilent(house)
  expect(await seen()).toEqual(waits)
  expect(codeOf(await builder('PUT', `/runs/${run}/drive`, {}, as(second)))).toBe('taken_over')
  expect(codeOf(await claim('one'))).toBe(200)
})

test('a fix that its computer has left behind holds nobody up once the stage is approved', async () => {
  const { builder, house, path, review } = await testProject()
  const run = await review(1)
  expect(codeOf(await builder('POST', `/runs/${run}/drive`, { device: 'one', mends: true }))).toBe(200)
  // The application was quit, and the stage approved within the minute.
  expect(codeOf(await builder('POST', `${path}/stages/1/approve`, {}))).toBe(200)
  const sign = house.db.updateTable('drive_signs').where('run_id', '=', run)
  await sign.set(row => ({ at: row('at', '-', 61_000) })).execute()
  await endSilent(house)
  expect((await builder('GET', `/runs/${run}`)).data.drive).toBeNull()
  const again = await builder('POST', `${path}/stages/1/runs`, { trigger: 'user', device: 'two' })
  expect(codeOf(again)).toBe(201)
})

test('a release that is ready waits for a person, though nobody has said so', async () => {
  const stages = ['premise', 'deploy_production'].map(kind => ({ kind, gate: 'approval' }))
  const content = JSON.stringify({ apiVersion: 'plovin/v1', spec: { stages } })
  const { builder, review, approve, start, project } = await testProject({ pipelineFile: { content } })
  await review(1)
  await approve(1)
  await start(2, { trigger: 'auto' })
  expect((await project()).state).toBe('waiting_approval')
  const [{ state, action, activity }] = (await builder('GET', '/projects')).data
  expect({ state, action }).toEqual({ state: 'waiting_approval', action: { stageNumber: 2 } })
  expect(activity).toMatchObject({ stageKind: 'deploy_production', runStatus: 'queued' })
  const [shown] = (await builder('GET', '/team')).data.projects
  expect(shown.stages[1].status).toBe('needs_review')
})

test('who is removed, or may only look from now on, works on nothing any more', async () => {
  const { run, claim, driven, member, here, project } = await queuedRun()
  const ben = await member(here, 'product_builder', 'Ben')
  const ask = await member(here, 'admin')
  const { data: members } = await ask('GET', '/workspace/members')
  const path = `/workspace/members/${members.find((each: { displayName: string }) => each.displayName === 'Ben').id}`
  for (const [method, change, code] of [
    ['PATCH', { role: 'reviewer' }, 'forbidden'],
    ['DELETE', undefined, 'workspace_access_denied'],
  ] as const) {
    await ask('PATCH', path, { role: 'product_builder' })
    const { drive } = (await claim('ben', false, ben)).data
    const before = (await project()).lastActivity
    await ask(method, path, change)
    expect(await driven()).toMatchObject({ drive: null, status: 'queued' })
    expect((await project()).lastActivity > before).toBe(true)
    const mark = { 'x-drive': `${run.id}:${drive.number}` }
    expect(codeOf(await ben('PUT', `/runs/${run.id}/drive`, {}, mark))).toBe(code)
  }
  expect(await ben('GET', '/me', undefined, { 'x-workspace-id': '' })).toMatchObject({
    error: { code: 'workspace_invitation_required', data: { removedFrom: 'Home' } },
  })
})

test('what comes from work that has lost its run is refused, but for what the work has cost', async () => {
  const { builder, path, run, claim, as, driven } = await queuedRun()
  const { data: phases } = await builder('POST', `${path}/phases`, { phases: [{ number: 1, name: 'Build' }] })
  const { data: task } = await builder('POST', `/phases/${phases[0].id}/tasks`, { name: 'Sign in' })
  const { data: check } = await builder('POST', `/runs/${run.id}/checks`, { toolId: 'semgrep', name: 'S' })
  await claim('laptop')
  expect((await builder('PATCH', `/runs/${run.id}`, { status: 'running' }, as(1))).status).toBe(200)

  const document = { stageNumber: 2, fileName: 'PRODUCT.md', contentType: 'text/markdown', content: '# Shop' }
  const line = { stream: 'stdout', text: 'Working…', ts: '2030-01-07T09:00:00Z' }
  const { data: artifact } = await builder('POST', `${path}/artifacts`, document, as(1))
  const writes: [method: string, path: string, body?: unknown][] = [
    ['POST', `/runs/${run.id}/logs`, { chunks: [line] }],
    ['POST', `${path}/artifacts`, document],
    ['POST', `/artifacts/${artifact.id}/versions`, { content: '# Late' }],
    ['PATCH', `/tasks/${task.id}`, { status: 'failed' }],
    ['POST', `/phases/${phases[0].id}/tasks`, { name: 'Late' }],
    ['PATCH', `/phases/${phases[0].id}`, { status: 'in_progress' }],
    ['POST', `/runs/${run.id}/checks`, { toolId: 'semgrep', name: 'Late' }],
    ['PATCH', `/checks/${check.id}`, { status: 'failed' }],
    ['POST', `/checks/${check.id}/findings`, { findings: [{ severity: 'low', title: 'Late' }] }],
    ['POST', `/runs/${run.id}/scenarios`, { scenarios: [] }],
    ['POST', `/runs/${run.id}/requirement-checks`, { requirementChecks: [] }],
    ['POST', `${path}/deployments`, { environment: 'test', imageTag: 'late' }],
    ['PATCH', `/runs/${run.id}`, { status: 'failed' }],
    ['POST', `${path}/stages/2/runs`, { trigger: 'user' }],
    ['POST', `${path}/stages/2/approve`, {}],
  ]
  const turn = { agent: 'claude_code', finishedAt: line.ts, durationMs: 1, status: 'canceled' }
  await builder('POST', `/runs/${run.id}/cancel`)
  expect((await driven()).drive).toBeNull()
  for (const [method, path, body] of writes) {
    expect(codeOf(await builder(method, path, body, as(1))), `${method} ${path}`).toBe('taken_over')
  }
  expect(codeOf(await builder('POST', `/runs/${run.id}/agent-turns`, turn, as(1)))).toBe(204)
  expect(codeOf(await builder('POST', `/runs/${run.id}/logs`, { chunks: [line] }))).toBe(201)
})

test('a run that is driven from its start can’t be replaced from elsewhere', async () => {
  const { builder, path, start } = await testProject()
  const { data: run } = await start(1, { trigger: 'user', device: 'one' })
  expect(run).toMatchObject({ status: 'queued', drive: { number: 1, device: 'one' } })
  expect((await start(1, { trigger: 'user', device: 'two' })).error).toMatchObject({
    code: 'conflict',
    data: { drive: { device: 'one' } },
  })
  expect((await start(1, { trigger: 'user', device: 'one' })).data).toMatchObject({ number: 2 })
  expect((await builder('GET', `/runs/${run.id}`)).data).toMatchObject({ status: 'canceled', drive: null })

  const { data: last } = await builder('GET', `${path}/stages/1/runs`)
  await builder('DELETE', path)
  const mark = { 'x-drive': `${last[0].id}:1` }
  expect(codeOf(await builder('PUT', `/runs/${last[0].id}/drive`, {}, mark))).toBe('taken_over')
})

test('nobody takes a run over in the middle of a write, and the next write is refused', async () => {
  const { builder, house, run, claim, as } = await queuedRun()
  await claim('one')
  let finish = () => {}
  const begun = new Promise<void>(resolve => {
    const caller = { drive: { run: run.id, number: 1 } } as Caller
    void asDriver(house, caller, () => {
      resolve()
      return new Promise<void>(done => (finish = done))
    })
  })
  await begun
  const answered: string[] = []
  const takeover = claim('two', true).then(({ data }) => answered.push(`drive ${data.drive.number}`))
  const line = { stream: 'stdout', text: 'Late', ts: '2030-01-07T09:00:00Z' }
  await new Promise(resolve => setTimeout(resolve, 300))
  expect(answered).toEqual([])
  finish()
  await takeover
  expect(answered).toEqual(['drive 2'])
  expect(codeOf(await builder('POST', `/runs/${run.id}/logs`, { chunks: [line] }, as(1)))).toBe('taken_over')
})
