import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, onTestFinished, test } from 'vitest'
import { within } from './time-limit'

test('a time limit holds however often memory is cleaned up, and so does the other signal', async () => {
  setFlagsFromString('--expose-gc')
  const cleaning = setInterval(runInNewContext('gc'), 20)
  onTestFinished(() => clearInterval(cleaning))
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
