import { expect, test, vi } from 'vitest'
import { must, strangeService, testServices } from '../for-tests'
import { call } from './client'
import { activeDrive, driveAs, inDrive } from './drive'
import { createProject, listProjects } from './projects'
import { appendRunLogs, claimDrive, driveMark, endDrive, getRun, keepDrive, startRun } from './runs'

test('work that has lost its run sends nothing more, and what a person does still passes', async () => {
  await testServices()
  const source = { mode: 'create', repositoryName: 'a/b', repositoryUrl: 'https://example.com/a/b' } as const
  const project = must(await createProject({ name: 'Shop', premise: 'Sell things', source }))
  const line = { stream: 'stdout', text: 'Working…', ts: new Date().toISOString() } as const
  const { id } = must(await startRun(project.id, 1, { trigger: 'user' }))
  const lost = vi.fn()
  await inDrive(null, async () => {
    driveAs(driveMark(must(await claimDrive(id, { device: 'one' }))), lost)
    must(await keepDrive(id))
    must(await appendRunLogs(id, [line]))
    expect(activeDrive()).toBe(`${id}:1`)
    expect(await claimDrive(id, { device: 'two' })).toMatchObject({
      error: { code: 'conflict', data: { drive: { number: 1, device: 'one' } } },
    })
    expect(lost).not.toHaveBeenCalled()
    must(await claimDrive(id, { device: 'two', takeOver: true }))
    expect(await appendRunLogs(id, [line])).toMatchObject({ error: { code: 'taken_over' } })
    expect(lost).toHaveBeenCalledOnce()
    must(await listProjects())
  })
  expect(activeDrive()).toBeNull()
  must(await appendRunLogs(id, [line]))

  // What was kept for later goes out under the number of then.
  must(await inDrive(`${id}:2`, () => endDrive(id)))
  expect(must(await getRun(id)).drive).toBeNull()
})

test('only what changes something is sent in the name of the work', async () => {
  const seen = await strangeService(() => ({ body: '{"data":1}' }))
  await inDrive('run_1:4', async () => {
    await call('GET', '/projects')
    await call('POST', '/projects', {})
  })
  await call('POST', '/projects', {})
  expect(seen.map(({ headers }) => headers['x-drive'])).toEqual([undefined, 'run_1:4', undefined])
})
