/*
 * Runs work inside `inDrive` against a test service, and checks which requests carry its claim and
 * when its `lost` callback fires. `driveAs` sets the claim in the scope, `request` reads it there
 * for the `x-drive` header, and a refusal comes back to the same scope through `driveLost`. Code
 * outside the scope sends no claim.
 */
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
    // `driveAs` changes the scope that `inDrive(null, …)` has opened. Outside one it would do
    // nothing, and `lost` could never be called.
    driveAs(driveMark(must(await claimDrive(id, { device: 'one' }))), lost)
    must(await keepDrive(id))
    must(await appendRunLogs(id, [line]))
    expect(activeDrive()).toBe(`${id}:1`)
    expect(await claimDrive(id, { device: 'two' })).toMatchObject({
      error: { code: 'conflict', data: { drive: { number: 1, device: 'one' } } },
    })
    expect(lost).not.toHaveBeenCalled()
    // The takeover counts the claim up to 2, but this scope still holds `:1`, so the next log line
    // is refused and `refusal` calls `lost`.
    must(await claimDrive(id, { device: 'two', takeOver: true }))
    expect(await appendRunLogs(id, [line])).toMatchObject({ error: { code: 'taken_over' } })
    expect(lost).toHaveBeenCalledOnce()
    // A GET carries no claim, so it passes even after the loss.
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

// The last column says whether `lost` is called. Without a JSON envelope, `refusal` falls back to
// `internal_error`, so a bare 403 or 404 doesn't end the work.
test.each([
  ['a proxy’s refusal', 403, '<html>Blocked</html>', false],
  ['a proxy whose service restarts', 404, '404 page not found', false],
  ['a member who may only look', 403, '{"error":{"code":"forbidden","message":"No."}}', true],
  ['a deleted project', 404, '{"error":{"code":"not_found","message":"No run."}}', true],
])('work ends only when the service itself has said so: %s', async (_, status, body, ends) => {
  await strangeService(() => ({ status, body }))
  const lost = vi.fn()
  await inDrive(null, async () => {
    driveAs('run_1:1', lost)
    await keepDrive('run_1')
  })
  expect(lost.mock.calls.length > 0).toBe(ends)
})
