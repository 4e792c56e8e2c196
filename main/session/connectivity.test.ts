/*
 * Runs the connectivity monitor on a clock that moves only when a test moves it, and asks it
 * through the same channels as a window would. One test stops and restarts a real server on this
 * computer; the other replaces `fetch` and switches the system's network on and off.
 * `startWatching` loads the modules anew, so belief, failure count and timers don't pass from one
 * test to the next.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ConnectivityState } from '../core/bridge/connectivity'
import { fakeShell } from '../core/for-tests/fake-shell'

beforeEach(() => {
  // Only these are faked. Sockets and promises go on as usual, so real requests finish while the
  // clock stands still, and times can be compared exactly.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** The monitor of a new process, watching this address. */
async function startWatching(healthUrl: string, hasNetwork = true) {
  // The monitor keeps its state in module variables. The imports have to follow the reset, so that
  // they share one new set of modules.
  vi.resetModules()
  const { loadConfig, setConfig } = await import('../core/config')
  const { setShell } = await import('../core/shell')
  const { registerConnectivityHandlers, startMonitor } = await import('./connectivity')
  const { reportNetworkError, reportReachable } = await import('./reachability')
  const shell = fakeShell('/nowhere')
  const network = { up: hasNetwork }
  shell.system.isOnline = () => network.up
  setShell(shell)
  setConfig(loadConfig({ PLOVIN_HEALTH_URL: healthUrl }))
  // The shell, configuration and window come before `startMonitor`, which reads the network at
  // once and, without one, already pushes a state.
  const window = shell.windows.create()
  registerConnectivityHandlers()
  startMonitor()
  return {
    shell,
    network,
    reportNetworkError,
    reportReachable,
    get: () => shell.ask('connectivity:get') as Promise<ConnectivityState>,
    check: () => shell.ask('connectivity:check') as Promise<ConnectivityState>,
    lastPushed: () => window.pushed.at(-1),
  }
}

test('services that go away are asked for again, less and less often, until any answer comes', async () => {
  // Even a 503 counts as reachable: the probe looks for an answer, not for success.
  const server = createServer((_, response) => response.writeHead(503).end())
  onTestFinished(() => void server.close())
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  // Services on this computer need no network.
  const watch = await startWatching(`http://127.0.0.1:${port}/health`, false)
  expect(await watch.check()).toMatchObject({ online: true, nextCheckAt: null })

  server.close()
  // A connection kept open could still carry the next probe, so closing the listener alone isn't
  // enough.
  server.closeAllConnections()
  // A failed request only starts a probe. Until that ends, the state stays online with `checking`
  // set.
  watch.reportNetworkError()
  expect(await watch.get()).toMatchObject({ online: true, checking: true })
  const since = Date.now()
  // `check` joins the probe already running. Its failure sets the next wait, and moving the clock
  // by that wait starts another probe: 5, 10, 20, then 30 seconds repeated. `since` stays at the
  // first failure.
  for (const wait of [5, 10, 20, 30, 30]) {
    const nextCheckAt = Date.now() + wait * 1000
    expect(await watch.check()).toEqual({
      online: false,
      silentServer: `127.0.0.1:${port}`,
      since,
      nextCheckAt,
      checking: false,
    })
    vi.advanceTimersByTime(wait * 1000)
    expect(await watch.get()).toMatchObject({ checking: true })
  }
  // The loop leaves a probe running. It has to fail before the server returns, or the checks below
  // would join it.
  await watch.check()

  await once(server.listen(port, '127.0.0.1'), 'listening')
  const [one, other] = await Promise.all([watch.check(), watch.check()])
  expect(one).toMatchObject({ online: true, silentServer: null, since: Date.now(), nextCheckAt: null })
  // The same object, not just an equal one: both calls shared one probe.
  expect(other).toBe(one)
  expect(watch.lastPushed()).toEqual(['connectivity:changed', one])
})

test('without a network nothing is asked, and its return or a client’s answer is news at once', async () => {
  const request = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response())
  const watch = await startWatching('https://services.example/health', false)
  expect(await watch.get()).toMatchObject({
    online: false,
    silentServer: null,
    nextCheckAt: Date.now() + 5000,
  })
  // Without a network the probe ends before `fetch`, yet counts as a failure.
  expect(await watch.check()).toMatchObject({ online: false })
  expect(request).not.toHaveBeenCalled()

  // A client's answer outweighs the system's word that there is no network.
  watch.reportReachable()
  expect(await watch.get()).toMatchObject({ online: true, nextCheckAt: null })

  watch.network.up = true
  // One network poll is due after 3000 ms. It sees the change and starts the probe that `check`
  // then joins.
  vi.advanceTimersByTime(3000)
  expect(await watch.check()).toMatchObject({ online: true })
  watch.network.up = false
  vi.advanceTimersByTime(3000)
  expect(await watch.get()).toMatchObject({ online: false })
  // Losing the network settles the state without a request, so the one call is from its return.
  expect(request).toHaveBeenCalledTimes(1)
  watch.shell.emit('resume')
  expect(await watch.check()).toMatchObject({ online: false })
})
