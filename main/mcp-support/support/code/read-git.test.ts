// Git as other computers have it: older, missing, or without an end.

import { execFileSync } from 'node:child_process'
import { expect, test, vi } from 'vitest'
import { liveChildren } from '../../../core/process'
import { exec } from './read-git'
import { sharedProject } from './testing'

test('a git that knows no limit for its search finds the same', async () => {
  const shop = sharedProject()
  const own = execFileSync('sh', ['-c', 'command -v git'], { encoding: 'utf8' }).trim()
  const refuse = `echo "error: unknown option \\\`max-count'" >&2; exit 129`
  const script = `#!/bin/sh\ncase " $* " in *" --max-count "*) ${refuse};; esac\nexec ${own} "$@"\n`
  shop.writeElsewhere('git', script, 0o755)
  vi.stubEnv('PATH', `${shop.elsewhere}:${process.env.PATH}`)
  shop.write('prices.txt', 'price\n'.repeat(9))
  expect(await shop.ask('search', { query: 'price', maxResults: 2 })).toBe(
    '2 hits for text “price” (more not shown: narrow the query or path)\nprices.txt:1: price\nprices.txt:2: price',
  )
})

test('a program ends with the call that it was started for', async () => {
  const stop = new AbortController()
  const run = (script: string, maxBuffer = 1000) =>
    exec(process.execPath, ['-e', script], process.env, stop.signal, maxBuffer)
  expect(await run('console.error("no"); process.exit(3)')).toMatchObject({ code: 3, stderr: 'no\n' })
  expect(await run('for (;;) console.log("more")')).toMatchObject({ code: 0, truncated: true })
  await expect(exec('/nowhere/git', [], {}, stop.signal, 1000)).rejects.toMatchObject({ code: 'not_found' })
  const endless = run('setInterval(() => {}, 1000)')
  expect(liveChildren()).toHaveLength(1)
  stop.abort()
  await expect(endless).rejects.toMatchObject({ code: 'cancelled' })
  await vi.waitFor(() => expect(liveChildren()).toEqual([]))
  await expect(run('')).rejects.toMatchObject({ code: 'cancelled' })
})
