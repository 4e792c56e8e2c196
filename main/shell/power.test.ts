/*
 * Feeds the power events a faked clock and hand-made page reports.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createPower } from './power'
import type { PageReport } from './window/page'

afterEach(() => void vi.useRealTimers())

test('a timer that comes late tells that the computer slept', () => {
  vi.useFakeTimers()
  const power = createPower({ hasWindow: () => true, onReport() {} })
  const resumed = vi.fn()
  power.on('resume', resumed)
  vi.advanceTimersByTime(60_000)
  expect(resumed).not.toHaveBeenCalled()
  // Moves the clock by an hour without running timers. The next tick finds a gap above the limit
  // of 35 seconds, and the later ones measure 5 seconds again, so twelve ticks give one event.
  vi.setSystemTime(Date.now() + 3_600_000)
  vi.advanceTimersByTime(60_000)
  expect(resumed).toHaveBeenCalledOnce()
})

test('the page tells whether the person is there, and without one nobody knows', () => {
  let report = (_: PageReport) => {}
  let open = true
  const power = createPower({
    hasWindow: () => open,
    onReport(run) {
      report = run
    },
  })
  const heard: string[] = []
  power.on('lock-screen', () => heard.push('locked'))
  power.on('unlock-screen', () => heard.push('unlocked'))
  expect(power.isIdle()).toBeNull()
  // Four reports hold two changes: the first equals the starting state, and the third repeats the
  // second.
  for (const locked of [false, true, true, false]) report({ idle: locked, locked })
  expect([power.isIdle(), heard]).toEqual([false, ['locked', 'unlocked']])
  open = false
  expect(power.isIdle()).toBeNull()
})
