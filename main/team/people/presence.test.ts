/*
 * Checks what the service hears about the user's presence, and when. The module under test keeps
 * its report, heartbeat and mute in variables that outlive a single test, so each test ends by
 * reporting null. Time is moved by hand to set off the heartbeat, and the power events are emitted
 * on the test shell. `listening` swaps in a service that records requests, while other tests ask
 * the usual test service what the members see.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { onWorkspaceSwitch } from '../../session'
import { must, strangeService, testServices } from '../../session/for-tests'
import { resolve, select } from '../../session/workspace/access'
import { overview } from './conversations'
import { cleanReport, goOffline, leaveWorkspace, report, watchPower } from './presence'

const MINUTE = 60_000

// Timeouts stay real; only intervals and the clock are moved by hand.
beforeEach(() => vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'], now: Date.now() }))
afterEach(async () => {
  // Has to come before the real timers return, because the heartbeat was started with the fake
  // ones.
  await report(null)
  vi.useRealTimers()
})

const HERE = { projectId: 'prj_1', stageNumber: 2, activity: 'Reviewing SPEC.md' }

test('the others see where somebody is, until they go', async () => {
  await testServices()
  await report(HERE)
  const [ines] = must(await overview()).members
  expect(ines).toMatchObject({ presence: { status: 'active' } })
  await report(null)
  expect(must(await overview()).members[0]?.presence.status).toBe('offline')
})

/** What a service hears that notes it. */
async function listening(missing = false) {
  const { shell } = await testServices()
  const refusal = { error: { code: 'not_found', message: 'Route PUT /team/presence doesn’t exist.' } }
  const asked = await strangeService(() =>
    missing ? { status: 404, body: JSON.stringify(refusal) } : { body: '{}' },
  )
  watchPower()
  const heard = async () => {
    // Power events and `goOffline` don't wait for their requests, so these may arrive later.
    // Taking them out of the list leaves the next call only what is new.
    await vi.waitFor(() => expect(asked.length).toBeGreaterThan(0))
    return asked.splice(0).map(({ body }) => JSON.parse(body))
  }
  return { shell, asked, heard }
}

test('a change is told at once, and the same again every minute', async () => {
  const { shell, asked, heard } = await listening()
  await report(HERE)
  // A new object with the same content: the state is compared as JSON, so nothing is sent.
  await report({ ...HERE })
  expect(await heard()).toEqual([{ state: 'active', ...HERE }])
  // The heartbeat skips that comparison, or the service would hear nothing while the user stays in
  // one place.
  vi.advanceTimersByTime(MINUTE)
  expect(await heard()).toHaveLength(1)

  shell.emit('lock-screen')
  expect(await heard()).toMatchObject([{ state: 'idle' }])
  shell.emit('unlock-screen')
  expect(await heard()).toMatchObject([{ state: 'active' }])
  shell.emit('suspend')
  expect(await heard()).toMatchObject([{ state: 'offline', ...HERE }])
  shell.emit('resume')
  expect(await heard()).toMatchObject([{ state: 'active' }])

  goOffline()
  expect(await heard()).toMatchObject([{ state: 'offline' }])
  // The heartbeat has stopped, so neither this call nor the minute after it sends anything. The
  // report is still held, though, so the first null sends one last message with empty fields, and
  // the second finds nothing left to end.
  goOffline()
  vi.advanceTimersByTime(MINUTE)
  await report(null)
  await report(null)
  expect(await heard()).toEqual([{ state: 'offline', projectId: null, stageNumber: null, activity: null }])
  expect(asked).toEqual([])
})

test('who switches workspace has left the old one, and is back there when the switch fails', async () => {
  await testServices()
  must(await resolve())
  onWorkspaceSwitch(leaveWorkspace)
  await report(HERE)
  const states: string[] = []
  const real = globalThis.fetch
  const spy = vi.spyOn(globalThis, 'fetch').mockImplementation((url, init) => {
    if (String(url).endsWith('/presence')) states.push(JSON.parse(String(init?.body)).state)
    return real(url, init)
  })
  // Leaving is told before the switch is tried. When that fails, the function from
  // `leaveWorkspace` restores the report, hence "offline" and then "active".
  expect(await select('wks_gone')).toMatchObject({ ok: false })
  await vi.waitFor(() => expect(states).toEqual(['offline', 'active']))
  await vi.waitFor(async () => expect(must(await overview()).members[0]?.presence.status).toBe('active'))
  spy.mockRestore()
})

// A stage counts only with a valid project, so the 2 is lost beside "a/b". 3.5 isn't whole, 51 is
// beyond the last stage, and 200 characters are cut to 160.
test.each([
  [{ projectId: 'a/b', stageNumber: 2, activity: '  Going   on ' }, [null, null, 'Going on']],
  [{ projectId: 'prj_1', stageNumber: 3.5, activity: ' ' }, ['prj_1', null, null]],
  [{ projectId: 'prj_1', stageNumber: 51, activity: 'a'.repeat(200) }, ['prj_1', null, 'a'.repeat(160)]],
  ['anything', [null, null, null]],
])('of the report %j counts what makes sense', (seen, [projectId, stageNumber, activity]) =>
  expect(cleanReport(seen)).toEqual({ projectId, stageNumber, activity }),
)

/** The last one: the silence outlives it. */
test('a service without presence is left alone for half an hour', async () => {
  const { asked, heard } = await listening(true)
  await report(HERE)
  expect(await heard()).toHaveLength(1)
  // The 29 heartbeats in this time are swallowed, and so is the farewell. Two more minutes make
  // 31, which is past the 30 of the mute, so the next report is sent.
  vi.advanceTimersByTime(29 * MINUTE)
  await report(null)
  expect(asked).toEqual([])
  vi.advanceTimersByTime(2 * MINUTE)
  await report(HERE)
  expect(await heard()).toHaveLength(1)
})
