/*
 * Checks that programs started through a separate small process give the same results as ones
 * started directly, and that neither process leaves the other in trouble when it ends. Before each
 * test a probe runs programs until one reports a parent other than this process, because until
 * then everything is started from here. The tests share that small process, a temporary folder and
 * the list of live children, so a program left running by one test would upset the counts in the
 * next.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { liveChildren } from './children'
import { isAlive } from './processes'
import { type RunOptions, run } from './run'

const folder = mkdtempSync(join(tmpdir(), 'spawner-'))
afterAll(() => rmSync(folder, { recursive: true }))

const sh = (script: string, options?: RunOptions) => run('/bin/sh', ['-c', script], options)

/** The small process, which is there when it has started something. */
async function spawner(): Promise<number> {
  let parent = process.pid
  await vi.waitFor(async () => {
    // $PPID is whoever started the shell. The first eight requests are started directly, and so
    // are later ones until the small process has reported that it is ready, hence the repeated
    // tries.
    parent = Number((await sh('echo $PPID')).stdout)
    expect(parent).not.toBe(process.pid)
  })
  return parent
}

beforeEach(async () => void (await spawner()))

/**
 * Three bytes each in UTF-8, so 300,000 bytes: more than a pipe usually holds, and pieces may
 * split a character.
 */
const euros = '€'.repeat(100_000)

test.each<[string, string, string[], RunOptions?]>([
  ['both streams and the code', '/bin/sh', ['-c', 'printf "a\\r\\nb"; echo oh >&2; exit 3']],
  ['the folder', 'pwd', [], { cwd: folder }],
  ['the environment', 'env', [], { env: { PATH: process.env.PATH, TWO: 'a=1\nb', NONE: undefined, é: '€' } }],
  ['an input', 'cat', [], { input: euros }],
  ['no input', 'cat', []],
  ['an input that nobody reads', 'true', [], { input: euros }],
  ['much output', 'head', ['-c', '20000000', '/dev/zero']],
  ['a signal', '/bin/sh', ['-c', 'echo 1; kill -SEGV $$']],
  ['a time limit', 'sleep', ['60'], { timeoutMs: 300 }],
  ['no such program', 'no-such-program', []],
  ['no such program at its place', '/no/such/program', []],
  ['no such folder', 'true', [], { cwd: '/no/such/folder' }],
  ['a file that is no program', join(folder, 'plain'), []],
  ['an impossible argument', 'true', ['a\0b']],
])('it answers as this process would: %s', async (_, file, args, options) => {
  writeFileSync(join(folder, 'plain'), '')
  const elsewhere = run(file, args, options)
  // Whoever follows a program has it started here.
  const here = run(file, args, { ...options, onLine: () => {} })
  expect(await elsewhere).toEqual(await here)
})

test('an abort ends what ignores SIGTERM', async () => {
  const stop = new AbortController()
  const running = sh('trap "" TERM; echo here; while :; do sleep 0.1; done', { signal: stop.signal })
  await vi.waitFor(() => expect(liveChildren()).toHaveLength(1))
  // The shell is listed as soon as it runs, perhaps before its trap is set. An abort that early
  // would end it with SIGTERM instead.
  setTimeout(() => stop.abort(), 500)
  expect(await running).toMatchObject({ code: null, exitSignal: 'SIGKILL', stdout: 'here\n', aborted: true })
})

test('it ends with the application, which it doesn’t keep from ending', async () => {
  const script = join(folder, 'application.mjs')
  // The script lies in the temporary folder, where a bare import of vite would find nothing, so it
  // gets the resolved address.
  const vite = import.meta.resolve('vite')
  writeFileSync(
    script,
    `import { runnerImport } from ${JSON.stringify(vite)}
     const file = ${JSON.stringify(join(import.meta.dirname, 'run.ts'))}
     const { module: { run } } = await runnerImport(file, { configFile: false, logLevel: 'error' })
     let parent = process.pid
     while (parent === process.pid) parent = Number((await run('/bin/sh', ['-c', 'echo $PPID'])).stdout)
     console.log(parent)`,
  )
  // Returns only if the inner application ends by itself. A small process that still held it would
  // keep this waiting.
  const { code, stdout } = await run(process.execPath, [script])
  expect(code).toBe(0)
  expect(Number(stdout)).toBeGreaterThan(0)
  await vi.waitFor(() => expect(isAlive(Number(stdout))).toBe(false))
})

test('it starts nothing any more for an application that has died', async () => {
  const [script, sign] = ['dying.mjs', 'sign'].map(name => join(folder, name)) as [string, string]
  const program = JSON.stringify(join(import.meta.dirname, 'spawner-program.js'))
  writeFileSync(
    script,
    `import { spawn } from 'node:child_process'
     import { readFileSync } from 'node:fs'
     const stdio = ['pipe', 'ignore', 'ignore', 'ipc']
     const small = spawn(process.execPath, ['-'], { detached: true, stdio, serialization: 'advanced' })
     small.stdin.end(readFileSync(${program}))
     small.on('message', () => {
       process.kill(small.pid, 'SIGSTOP')
       console.log(small.pid)
       small.send(['start', 1, '/usr/bin/touch', [${JSON.stringify(sign)}], {}], () => process.kill(process.pid, 'SIGKILL'))
     })`,
  )
  const { stdout, exitSignal } = await run(process.execPath, [script])
  expect(exitSignal).toBe('SIGKILL')
  // The small process was frozen before the request was sent, so it reads it only now, when its
  // parent is no longer the one it began with.
  process.kill(Number(stdout), 'SIGCONT')
  await vi.waitFor(() => expect(isAlive(Number(stdout))).toBe(false))
  expect(existsSync(sign)).toBe(false)
})

test('what holds the output longer than its program is waited for, and let go at the time limit', async () => {
  expect((await sh('(sleep 0.5; echo late) & echo soon')).stdout).toBe('soon\nlate\n')
  // The shell ends at once with code 0, but its sleep keeps the output open until the limit. The
  // code stays 0, and the sleep lives on, so the test has to end it.
  const { code, stdout, timedOut } = await sh('sleep 60 & echo $!', { timeoutMs: 1000 })
  expect([code, timedOut, isAlive(Number(stdout))]).toEqual([0, true, true])
  process.kill(Number(stdout))
  expect(liveChildren()).toEqual([])
})

test('if it is killed, what it has started ends and answers so, and the next programs run', async () => {
  const first = await spawner()
  const running = [sh('echo here; exec sleep 600'), sh('exec sleep 600')]
  await vi.waitFor(() => expect(liveChildren()).toHaveLength(2))
  const pids = liveChildren().map(({ pid }) => pid)
  process.kill(first, 'SIGKILL')
  for (const result of await Promise.all(running)) {
    expect(result).toMatchObject({ code: null, exitSignal: 'SIGTERM', timedOut: false, aborted: false })
  }
  // The results report SIGTERM without waiting for the programs to end, so their real end is
  // checked separately.
  await vi.waitFor(() => expect(pids.filter(isAlive)).toEqual([]))
  expect(await sh('echo on')).toMatchObject({ code: 0, stdout: 'on\n' })
  expect(await spawner()).not.toBe(first)
})
