// Git as other computers have it: missing, or without an end.

import { expect, test, vi } from 'vitest'
import { liveChildren } from '../../../core/process'
import { exec } from './read-git'

test('a program ends with the call that it was started for', async () => {
  const stop = new AbortController()
  const run = (script: string, maxBuffer = 1000) =>
    exec(process.execPath, ['-e', script], process.env, stop.signal, maxBuffer)
  expect(await run('console.error("no"); process.exit(3)')).toMatchObject({ code: 3, stderr: 'no\n' })
  // The endless output passes 1000 characters, so execFile kills the program, and exec resolves
  // with code 0 instead of rejecting.
  expect(await run('for (;;) console.log("more")')).toMatchObject({ code: 0, truncated: true })
  await expect(exec('/nowhere/git', [], {}, stop.signal, 1000)).rejects.toMatchObject({ code: 'not_found' })
  const endless = run('setInterval(() => {}, 1000)')
  // No await is needed first: exec runs up to trackChild before it returns its promise.
  expect(liveChildren()).toHaveLength(1)
  stop.abort()
  await expect(endless).rejects.toMatchObject({ code: 'cancelled' })
  // The rejection can arrive before the killed process has exited, hence the polling.
  await vi.waitFor(() => expect(liveChildren()).toEqual([]))
  // The signal stays aborted, so checkAborted throws before execFile is reached.
  await expect(run('')).rejects.toMatchObject({ code: 'cancelled' })
})
