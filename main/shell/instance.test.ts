import { type ChildProcess, spawn } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createInstanceLock, type InstanceLock } from './instance'

let folder: string
const locks: InstanceLock[] = []
const children: ChildProcess[] = []

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'plovin-lock-'))
  vi.stubEnv('XDG_RUNTIME_DIR', folder)
})
afterEach(() => {
  vi.unstubAllEnvs()
  for (const lock of locks.splice(0)) lock.release()
  for (const child of children.splice(0)) child.kill('SIGKILL')
  rmSync(folder, { recursive: true, force: true })
})

function start(data = 'data', heard: string[][] = []) {
  const lock = createInstanceLock(join(folder, data))
  locks.push(lock)
  return (...argv: string[]) => lock.take(later => heard.push(later) > 0, argv)
}

test('the first start hears of every later one, and other folders have their own', async () => {
  const heard: string[][] = []
  expect(await start('data', heard)()).toBe(true)
  expect(await start('other')()).toBe(true)
  expect(await Promise.all([start()('plovin', 'plovin-sdlc://runs/é'), start()('again')])).toEqual([
    false,
    false,
  ])
  expect(heard.sort()).toEqual([['again'], ['plovin', 'plovin-sdlc://runs/é']])
})

test('of several starts over a stale socket exactly one wins', async () => {
  // A process that was killed leaves its socket behind.
  const first = start()
  expect(await first()).toBe(true)
  locks.splice(0)[0]?.release()
  const dead = spawn(process.execPath, [
    '-e',
    `require('net').createServer().listen(${JSON.stringify(address())}, () => console.log('up'))`,
  ])
  children.push(dead)
  await new Promise(resolve => dead.stdout?.once('data', resolve))
  dead.kill('SIGKILL')
  await new Promise(resolve => dead.once('exit', resolve))

  const won = await Promise.all(Array.from({ length: 6 }, () => start()()))
  expect(won.filter(Boolean)).toHaveLength(1)
})

test.each(['not JSON\n', '{"argv":1}\n', '["x", 1]\n', 'x'.repeat(200_000)])(
  'a stranger’s message is no start: %.12s',
  async message => {
    const heard: string[][] = []
    await start('data', heard)()
    const socket = connect(address(), () => socket.write(message))
    await new Promise(resolve => socket.on('error', () => {}).once('close', resolve))
    expect(heard).toEqual([])
    expect(await start()('next')).toBe(false)
  },
)

test('a start waits for an instance that is on its way out, and takes its place', async () => {
  const first = start()
  await first()
  locks.splice(0)[0]?.release()
  const leaving = createServer(socket => {
    socket.once('data', () => {
      leaving.close()
      socket.destroy()
    })
  })
  await new Promise<void>(resolve => void leaving.listen(address(), resolve))
  expect(await start()('next')).toBe(true)
})

test('a start from another session finds it too', async () => {
  const data = `${'a long name '.repeat(10)}/data`
  const heard: string[][] = []
  vi.stubEnv('XDG_RUNTIME_DIR', join(folder, 'session'))
  expect(await start(data, heard)()).toBe(true)
  for (const session of ['', join(folder, 'other session'), '/root/of/somebody/else']) {
    vi.stubEnv('XDG_RUNTIME_DIR', session)
    expect(await start(data)('next')).toBe(false)
  }
  expect(heard).toEqual([['next'], ['next'], ['next']])
})

test.runIf(process.platform === 'linux')('nobody else can keep it from starting', async () => {
  vi.stubEnv('XDG_RUNTIME_DIR', '')
  vi.stubEnv('TMPDIR', folder)
  const shared = join(folder, `plovin-arbenza-${process.getuid?.()}`)
  mkdirSync(shared)
  chmodSync(shared, 0o777)
  expect(await start()()).toBe(true)
})

test.runIf(process.platform !== 'win32')(
  'data on a disk without permissions has its lock elsewhere',
  async () => {
    const inData = join(folder, 'data', 'instance')
    mkdirSync(inData, { recursive: true })
    // A copy made without them is closed again.
    chmodSync(inData, 0o755)
    expect(await start()()).toBe(true)
    expect(statSync(inData).mode & 0o777).toBe(0o700)
    locks.splice(0)[0]?.release()

    // A link is open to everybody, whatever one does, as each folder of such a disk is.
    rmSync(inData, { recursive: true })
    mkdirSync(join(folder, 'real'))
    symlinkSync(join(folder, 'real'), inData)
    expect(await start()()).toBe(true)
    expect(await start()('next')).toBe(false)
  },
)

const address = () => join(folder, 'data', 'instance', 'socket')
