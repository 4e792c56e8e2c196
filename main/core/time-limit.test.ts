/*
 * Checks that signals made by `within` fire even while memory is being cleaned up, and that
 * `unlessAborted` passes on the work's outcome or the signal's reason. Real timers are used, so
 * the first test takes some 600 ms.
 */
import { getEventListeners } from 'node:events'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, onTestFinished, test } from 'vitest'
import { unlessAborted, within } from './time-limit'

test('a time limit holds however often memory is cleaned up, and so does the other signal', async () => {
  setFlagsFromString('--expose-gc')
  // The flag shows `gc` only to contexts made after it, so the function is fetched from a new one.
  // At every 20 ms, it runs about ten times before a limit of 200 ms.
  const cleaning = setInterval(runInNewContext('gc'), 20)
  onTestFinished(() => clearInterval(cleaning))
  // Only the promise is handed out. The test itself keeps no hold on the signal, so nothing here
  // hides a signal that gets lost.
  const reason = (make: () => AbortSignal) =>
    new Promise(resolve => {
      const signal = make()
      signal.addEventListener('abort', () => resolve(signal.reason))
    })
  expect(await reason(() => within(200, new AbortController().signal))).toMatchObject({
    name: 'TimeoutError',
  })
  // Whoever is given a limit may join it with one of their own.
  expect(await reason(() => within(60_000, within(200)))).toMatchObject({ name: 'TimeoutError' })
  const canceled = reason(() => {
    const stop = new AbortController()
    setTimeout(() => stop.abort('canceled'), 200)
    return within(60_000, stop.signal, undefined)
  })
  expect(await canceled).toBe('canceled')
})

test('work is waited for until a signal says that it isn’t to be, and nothing stays with the signal', async () => {
  const stop = new AbortController()
  const { signal } = stop
  const endless = new Promise(() => {})
  expect(await unlessAborted(signal, Promise.resolve('done'))).toBe('done')
  await expect(unlessAborted(signal, Promise.reject(new Error('broken')))).rejects.toThrow('broken')
  expect(getEventListeners(signal, 'abort')).toEqual([])
  // The expectation is attached before the abort, so the rejection never goes unhandled.
  const waiting = expect(unlessAborted(signal, endless)).rejects.toBe('canceled')
  stop.abort('canceled')
  await waiting
  // A signal that has already fired sends no second event, so this passes only because `aborted`
  // is looked at first.
  await expect(unlessAborted(signal, endless)).rejects.toBe('canceled')
})
