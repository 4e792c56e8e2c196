/*
 * Runs `retry` against work whose outcome depends on the number of the try. The callbacks decide
 * after each outcome whether another try follows, and the signal overrules them. The waits are
 * real, so they are tiny or cut short.
 */
import { expect, test } from 'vitest'
import { retry } from './retry'

test('tries again as long as it is told how long to wait', async () => {
  const answers = ['busy', 'busy', 'done', 'never asked for']
  const work = async (attempt: number) => answers[attempt - 1]
  expect(await retry(work, { afterAnswer: answer => (answer === 'busy' ? 1 : null) })).toBe('done')

  // Try 1 waits 0 ms, which is still a wait: only null and undefined end the tries. Try 2 waits 1
  // ms. For try 3, `waits[2]` is undefined, so its error comes out.
  const waits = [0, 1]
  const fails = async (attempt: number) => Promise.reject(new Error(`try ${attempt}`))
  await expect(retry(fails, { afterError: (_, attempt) => waits[attempt - 1] })).rejects.toThrow('try 3')
  await expect(retry(fails, {})).rejects.toThrow('try 1')
})

test('a stop ends the wait, and the last outcome stands', async () => {
  const stop = new AbortController()
  const afterError = () => {
    setTimeout(() => stop.abort(), 10)
    return 600_000
  }
  const fails = async (attempt: number) => Promise.reject(new Error(`try ${attempt}`))
  await expect(retry(fails, { afterError, signal: stop.signal })).rejects.toThrow('try 1')
  // The signal has already fired, so `retry` must return the answer without asking this callback.
  const afterAnswer = () => expect.unreachable()
  expect(await retry(async () => 'answer', { afterAnswer, signal: stop.signal })).toBe('answer')
})
