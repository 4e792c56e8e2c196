// However a run is stopped, from here or from another computer, by a person or by the application's death: nothing works on
// it any more, and nobody is told that something does.

import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { ProjectChannels } from '../../core/bridge/pipeline'
import { isAlive } from '../../core/process'
import { cancelRun, deleteProject, getArtifacts, getIdToken, getRun, listStageRuns } from '../../session'
import { must } from '../../session/for-tests'
import { type TestStages, testStages } from '../for-tests'
import { type Application, Died, startApplication } from '../whole-applications'

/** The number of a process, once it stands there: a shell makes the file first, and then writes it. */
const pidIn = (file: string) =>
  vi.waitFor(
    () => {
      const pid = Number(readFileSync(file, 'utf8'))
      expect(pid).toBeGreaterThan(0)
      return pid
    },
    { interval: 5 },
  )

/** An agent that works until somebody ends it; gives its number once it is there. */
function planAgent(t: TestStages) {
  const file = join(t.folder, 'agent')
  t.planTurn(/vask:start/, [{ run: `echo $PPID > '${file}'` }, { hang: true }])
  return () => pidIn(file)
}

const { cancelRun: cancelHere, deleteProject: deleteHere } = ProjectChannels

test.each<[string, (app: Application, projectId: string, runId: string) => Promise<unknown>]>([
  ['“Cancel run”', (app, _, run) => app.ask(cancelHere, run)],
  ['“Cancel run” on another computer', async (_, __, run) => must(await cancelRun(run))],
  ['deleting the project', (app, id) => app.ask(deleteHere, id)],
  ['deleting the project on another computer', async (_, id) => must(await deleteProject(id))],
])('%s ends the agent', async (_, stop) => {
  const t = await testStages()
  const agent = planAgent(t)
  const app = await startApplication(t)
  await app.ask('premise.start', t.id)
  const pid = await agent()
  const [run] = must(await listStageRuns(t.id, 1))
  await stop(app, t.id, run!.id)
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false))
  const now = await getRun(run!.id)
  if (!now.ok) {
    // Nothing of a deleted project stays on this computer, however it came to hear of that.
    const left = () => readdirSync(t.userData, { recursive: true }).filter(name => `${name}`.includes(t.id))
    await vi.waitFor(async () => {
      await app.ask(ProjectChannels.listProjects)
      expect(left()).toEqual([])
    })
    return
  }
  expect(now.data.status).toBe('canceled')
  expect((await app.idle('premise')).run).toMatchObject({ id: run!.id, status: 'canceled' })
  expect(must(await getArtifacts(t.id)).filter(({ currentVersion }) => currentVersion)).toEqual([])
})

test('a run that had only just begun when the application died is closed at the next start', async () => {
  const t = await testStages()
  const begins = { requests: /^POST .*\/stages\/1\/runs$/ }
  const app = await startApplication(t, { diesBy: begins, diesAt: 2 })
  await app.ask('premise.start', t.id).catch(() => {})
  await expect(app.idle('premise')).rejects.toThrow(Died)
  expect(must(await listStageRuns(t.id, 1))).toMatchObject([{ status: 'queued' }])

  // Nobody has opened the stage.
  await startApplication(t)
  expect(must(await listStageRuns(t.id, 1))).toMatchObject([
    { status: 'failed', error: { code: 'interrupted' } },
  ])
})

test('an agent that had only just begun when the application died works beside no other', async () => {
  const t = await testStages()
  const agent = planAgent(t)
  const app = await startApplication(t)
  await app.ask('premise.start', t.id)
  const pid = await agent()
  app.end()
  expect(isAlive(pid)).toBe(true)
  const next = await startApplication(t)
  expect(isAlive(pid)).toBe(false)
  expect(await next.view('premise')).toMatchObject({ working: null, run: { status: 'failed' } })
})

test('the work goes on when its user signs in again, and ends when somebody else does', async () => {
  const t = await testStages()
  const ben = await t.colleague()
  const ines = await getIdToken()
  const go = join(t.folder, 'go')
  t.planTurn(/vask:start/, [
    { run: `touch '${go}-on'; while [ ! -e '${go}' ]; do sleep 0.1; done` },
    { write: '.vask/specs/brainstorm.md', content: '# Tickets\n' },
    { say: 'Read it.' },
  ])
  const app = await startApplication(t)
  await app.ask('premise.start', t.id)
  await vi.waitFor(() => expect(existsSync(`${go}-on`)).toBe(true))
  await app.ask('sign in', null)
  await app.ask('sign in', ines)
  writeFileSync(go, '')
  expect(await app.idle('premise')).toMatchObject({ phase: 'brainstorm_review', error: null })

  const file = join(t.folder, 'agent')
  t.planTurn(/Shorter/, [{ run: `echo $PPID > '${file}'` }, { hang: true }])
  await app.ask('premise.reply', t.id, 'Shorter, please.')
  const pid = await pidIn(file)
  await app.ask('sign in', ben.token)
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false))
  const run = { status: 'failed', error: { code: 'interrupted' } }
  expect(await app.view('premise')).toMatchObject({ working: null, run })
  await app.ask('sign in', ines)
  // What she had asked for is hers to go on with.
  t.planTurn(/Shorter/, [{ say: 'It is shorter.' }])
  await app.ask('premise.retry', t.id)
  expect(await app.idle('premise')).toMatchObject({ phase: 'brainstorm_review', error: null })
})
