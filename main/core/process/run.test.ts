/*
 * Runs real children through `run`, either Node.js or /bin/sh with a short script, and checks the
 * result together with what the callbacks were told meanwhile. Several scripts print the number of
 * a process that they leave behind, which the test then reads from the output to look at it or end
 * it. Secrets registered with `remember` stay registered for the tests that follow.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { liveChildren, onChildrenChange } from './children'
import { isAlive } from './processes'
import { remember } from './redact'
import { type RunOptions, run } from './run'
import { explainFailure } from './text'

const folder = mkdtempSync(join(tmpdir(), 'run-'))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * Takes the Node.js that runs the tests, so no search along the PATH is involved.
 */
const node = (script: string, options?: RunOptions) => run(process.execPath, ['-e', script], options)
const sh = (script: string, options?: RunOptions) => run('/bin/sh', ['-c', script], options)

test('hands on the lines of both streams, and the whole output at the end', async () => {
  const lines: string[] = []
  const result = await node(
    `process.stdout.write('a\\r\\nb\\rc'); process.stderr.write('\\x1b[31moh\\x1b[0m\\n'); process.exitCode = 3`,
    { onLine: (stream, text) => lines.push(`${stream} ${text}`) },
  )
  // Both \r\n and a lone \r become \n, and the colour codes are gone. The "c" has no line end and
  // still counts as a line.
  expect(result).toEqual({
    code: 3,
    exitSignal: null,
    stdout: 'a\nb\nc',
    stderr: 'oh\n',
    timedOut: false,
    aborted: false,
  })
  // Sorted, because the order between the two streams isn't fixed.
  expect(lines.sort()).toEqual(['stderr oh', 'stdout a', 'stdout b', 'stdout c'])
})

test('gives code what was printed, and people no secret', async () => {
  // Nine characters, just above the minimum of eight below which `remember` ignores a value.
  remember('GUESTBOOK', 'guestbook')
  const lines: string[] = []
  const result = await sh('echo feature/guestbook; echo refs/guestbook >&2; exit 1', {
    onLine: (_, text) => lines.push(text),
    onShown: (_, text) => lines.push(text),
  })
  // The result keeps the real names, since code may go on to use them as a branch or ref. The mark
  // appears in onShown and explainFailure.
  expect(result).toMatchObject({ stdout: 'feature/guestbook\n', stderr: 'refs/guestbook\n' })
  expect(lines.sort()).toEqual([
    'feature/[redacted GUESTBOOK]',
    'feature/guestbook',
    'refs/[redacted GUESTBOOK]',
    'refs/guestbook',
  ])
  expect(explainFailure(result.stderr)).toBe('refs/[redacted GUESTBOOK]')
})

test('answers a prompt as soon as it stands there, and keeps a character whole that arrives in two parts', async () => {
  let answer = (_: string) => {}
  // "Price in " takes 9 bytes and the euro sign 3, so the first write ends inside the sign.
  // Decoded piece by piece it would be garbled, and the prompt would never match. No line end
  // follows the prompt, so it can be seen through onPartial alone.
  const result = await node(
    `const euro = Buffer.from('Price in €? ')
     process.stdout.write(euro.subarray(0, 10))
     setTimeout(() => process.stdout.write(euro.subarray(10)), 50)
     process.stdin.once('data', data => { console.log('got ' + data); process.stdin.destroy() })`,
    {
      onStdin: write => {
        answer = write
      },
      onPartial: (_, text) => text.endsWith('€? ') && answer('7'),
    },
  )
  expect(result.stdout).toBe('Price in €? got 7\n')
})

test('a child that reads nothing of a large input, and one that reads all of it', async () => {
  const input = 'x'.repeat(2_000_000)
  // The input is more than a pipe usually holds, so writing it fails once the child has gone. That
  // must not turn into a failure of the run.
  expect(await sh('exit 0', { input })).toMatchObject({ code: 0 })
  expect((await sh('wc -c', { input })).stdout.trim()).toBe('2000000')
  // Without input, stdin has to be closed, or `cat` would wait for ever.
  expect(await sh('cat')).toMatchObject({ code: 0, stdout: '' })
})

test('says what is missing, the program or the folder', async () => {
  const missing = await run('/no/such/program', [])
  expect(missing).toMatchObject({ code: null, spawnError: 'spawn /no/such/program ENOENT' })
  expect(explainFailure(missing.spawnError ?? '')).toBe('Its native binary is missing (incomplete install).')
  // The system reports ENOENT for a missing folder as well, which by itself would blame the shell.
  const lost = await sh('true', { cwd: '/no/such/folder' })
  expect(lost.spawnError).toBe('The folder /no/such/folder doesn’t exist.')
  // Node.js throws at once for a null byte instead of emitting an error, and this too has to
  // arrive as a result.
  const impossible = await run('/bin/true', ['a\0b'])
  expect(impossible).toMatchObject({ code: null, spawnError: expect.stringContaining('null bytes') })
})

test.each([
  ['ends at SIGTERM', 'echo 0; exec sleep 60', 'SIGTERM'],
  ['ignores SIGTERM', 'trap "" TERM; echo 0; while :; do sleep 0.1; done', 'SIGKILL'],
  ['leaves a program behind that holds its output', 'sleep 60 & echo $!; exec sleep 60', 'SIGTERM'],
])('an abort ends the run soon when the child %s', async (_, script, exitSignal) => {
  const stop = new AbortController()
  // The first line triggers the abort, so the child is surely running and, in the second case, has
  // set its trap before the echo.
  const result = await sh(script, { signal: stop.signal, onLine: () => stop.abort() })
  expect(result).toMatchObject({ code: null, exitSignal, timedOut: false, aborted: true })
  // The first two scripts print 0, which means that there is nothing to clean up.
  if (Number(result.stdout)) process.kill(Number(result.stdout))
})

test('an abort that came before starts nothing', async () => {
  const mark = join(folder, 'started')
  const never = await sh(`echo > ${mark}`, { signal: AbortSignal.abort() })
  expect(never).toEqual({ code: null, stdout: '', stderr: '', timedOut: false, aborted: true })
  expect(existsSync(mark)).toBe(false)
})

test('a time limit also ends the wait for output that outlives its child', async () => {
  expect(await sh('exec sleep 60', { timeoutMs: 100 })).toMatchObject({ code: null, timedOut: true })
  // The shell ends at once with code 0, but the sleep holds its output open. The limit ends that
  // wait, so the code and timedOut are both set.
  const result = await sh('sleep 60 & echo $!', { timeoutMs: 1000 })
  expect(result).toMatchObject({ code: 0, stdout: expect.stringMatching(/^\d+\n$/), timedOut: true })
  process.kill(Number(result.stdout))
})

test('what a program leaves running ends with it when that is asked for, also when it has left its group', async () => {
  // `setsid` gives the sleep a session of its own, so a signal to the shell's group wouldn't reach
  // it.
  const leave = 'setsid sleep 600 & echo $!'
  const { code, stdout, timedOut } = await sh(leave, { endsAll: true, timeoutMs: 60_000 })
  // Had the sleep lived on, its hold on the output would have lasted until the limit and set
  // timedOut.
  expect([code, timedOut]).toEqual([0, false])
  expect(isAlive(Number(stdout))).toBe(false)
  // The order of the redirections matters: stderr goes to the pipe and stdout to the file. The
  // sleep thus still holds the pipe, and the wait lasts until the limit.
  const kept = await sh(`(${leave}) 2>&1 >"${folder}/kept"; cat "${folder}/kept"`, { timeoutMs: 2000 })
  expect(isAlive(Number(kept.stdout))).toBe(true)
  process.kill(Number(kept.stdout))
})

test('a program that has ended isn’t alive while its parent doesn’t ask for it', async () => {
  const stop = new AbortController()
  const seen: boolean[] = []
  // After `exec`, the parent is a `sleep` that never asks for its children. The short one
  // therefore keeps its number after its end, and signal 0 still reaches it.
  await sh('sleep 0.2 & echo $!; exec sleep 60', {
    signal: stop.signal,
    onLine: async (_, pid) => {
      seen.push(isAlive(Number(pid)))
      // Sooner than the parent ends by itself.
      await vi.waitFor(() => expect(isAlive(Number(pid))).toBe(false), 30_000)
      seen.push(false)
      // Comes after the last push, so `seen` is complete when the run ends.
      stop.abort()
    },
    timeoutMs: 10_000,
  })
  expect(seen).toEqual([true, false])
})

test('a program is in no group that Ctrl+C in the application’s terminal would reach', async () => {
  // Signal 0 to the negative number asks whether a group with the shell's own number exists, which
  // is so when the shell leads its own group.
  expect(await sh('kill -0 -$$')).toMatchObject({ code: 0, stderr: '' })
})

test('lists a child while it lives', async () => {
  const seen: string[][] = []
  const off = onChildrenChange(() => seen.push(liveChildren().map(child => child.command)))
  await sh('true')
  off()
  await sh('true')
  // One change at the start and one at the end. The second run adds nothing, because the listener
  // is off.
  expect(seen).toEqual([['sh'], []])
})

test('stands much output, in one line without an end too', async () => {
  remember('FLOOD', 'x-in-the-flood')
  let partials = 0
  const result = await node(
    `const piece = Buffer.alloc(100_000, 'abcdefghij'); for (let i = 0; i < 300; i++) require('fs').writeSync(1, piece)
     require('fs').writeSync(1, 'x-in-the-flood')`,
    { onLine: () => {}, onPartial: () => partials++ },
  )
  // 300 pieces of 100,000 characters, and the secret unredacted: its mark would be two characters
  // longer.
  expect(result.stdout).toHaveLength(30_000_000 + 'x-in-the-flood'.length)
  // Read in chunks of 64 KiB, the output comes in more than 450 parts, so onPartial can't be
  // called for each of them.
  expect(partials).toBeLessThan(50)
})
