/*
 * Plays several launches of the application on one folder, and checks which typed texts the next
 * launch finds. Only `setTimeout` is faked, so the test moves the saving delay on by hand while
 * promises run as usual.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeShell } from '../for-tests/fake-shell'
import { setShell } from '../shell'
import { registerKeptTexts } from './kept-texts'

test('what was typed is on the disk within a second, and there again after whatever ends the application', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'typed-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const start = () => {
    const shell = fakeShell(folder)
    setShell(shell)
    registerKeptTexts()
    return shell
  }
  const kept = () => start().ask('app:kept-texts')

  const first = start()
  expect(await first.ask('app:kept-texts')).toBeNull()
  first.tell('app:keep-text', 'premise', '"A sh"')
  first.tell('app:keep-text', 'note', '"Old"')
  vi.advanceTimersByTime(900)
  // The delay counts from the first change and isn't begun anew: 900 ms and then 100 ms make the
  // full 1000, and the file has the later text.
  first.tell('app:keep-text', 'premise', '"A shop"')
  first.tell('app:keep-text', 'note', null)
  vi.advanceTimersByTime(100)
  expect(await kept()).toEqual({ premise: '"A shop"' })

  first.tell('app:keep-text', 'premise', null)
  first.app.quit()
  // Quitting saves without waiting for the timer. The answer is an empty object, not null, because
  // the file exists by now.
  expect(await kept()).toEqual({})
})
