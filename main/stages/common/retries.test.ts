/*
 * Runs `withRetries` on turns with scripted outcomes, and checks its result along with the notes
 * that `retryNote` makes of the notices.
 */
import { expect, test } from 'vitest'
import { retryNote, withRetries } from './retries'

const BUSY = 'API Error: 503 Service Unavailable'

/** Runs a turn that ends with the given errors, one for each attempt. Null stands for success. */
async function runTurn(errors: (string | null)[], code = 'error', signal = new AbortController().signal) {
  const notes: string[] = []
  // Attempts count from 1, so attempt 1 takes `errors[0]`. One beyond the list gets undefined and
  // isn't ok, so a needless retry shows up as `attempts: 2`.
  const turn = async (attempt: number) => ({
    ok: errors[attempt - 1] === null,
    error: errors[attempt - 1]!,
    code,
  })
  const result = await withRetries(turn, {
    signal,
    baseMs: 4,
    onRetry: notice => void notes.push(retryNote(notice)),
  })
  return { ...result, waits: notes.map(note => note.slice(0, 17)) }
}

// The last three rows must end after one attempt: the codes `canceled` and `exit` rule out a retry
// despite the 503 in the text, and a number like 5000 doesn't make an error a passing one.
test.each<[(string | null)[], object, string?]>([
  [[BUSY, null], { ok: true, attempts: 2, waits: ['Attempt 1 of 3 fa'] }],
  [[BUSY, BUSY, BUSY], { ok: false, attempts: 3, error: `${BUSY} (failed 3 times)` }],
  [[BUSY], { attempts: 1, error: BUSY }, 'canceled'],
  [['It exited with code 1: 503'], { attempts: 1 }, 'exit'],
  [['It took 5000 steps'], { attempts: 1 }],
])('%j', async (errors, expected, code) => expect(await runTurn(errors, code)).toMatchObject(expected))

test('what the agent has tried for minutes is not tried again', async () => {
  const turn = async () => ({ ok: false, error: BUSY, code: 'error', exhausted: true })
  const onRetry = () => expect.unreachable()
  expect(await withRetries(turn, { signal: new AbortController().signal, onRetry })).toMatchObject({
    error: BUSY,
    attempts: 1,
  })
})

test('says once that it tries again', () => {
  const notice = { attempt: 1, max: 3, delayMs: 5000, error: 'Overloaded. Please try again..' }
  expect(retryNote(notice)).toBe('Attempt 1 of 3 failed: Overloaded. Trying again in 5 s.')
})

test('a stop ends the wait', async () => {
  const stop = new AbortController()
  const turn = async () => ({ ok: false, error: BUSY, code: 'error' })
  const onRetry = () => stop.abort()
  // The stop comes within `onRetry`, before the wait of this long base begins. Attempt 1 is below
  // the maximum, so the error comes back without “(failed 3 times)”.
  const result = await withRetries(turn, { signal: stop.signal, baseMs: 60_000, onRetry })
  expect(result).toEqual({ ok: false, error: BUSY, code: 'error', attempts: 1 })
})
