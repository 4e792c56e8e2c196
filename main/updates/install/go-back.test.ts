/*
 * Puts a small script where `goBack` looks for switch.mjs, and counts the processes it starts by
 * the ids they leave in a log. Two calls at once must share one process, a later call must leave
 * it running, and only once it is killed may another begin.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { isAlive } from '../../core/process'
import { setShell } from '../../core/shell'
import { goBack } from '.'
import { writeCurrentVersion, writePreviousVersion } from './layout'

test.runIf(process.platform === 'linux')(
  'however often it is asked for, one process changes the version',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'go-back-'))
    const [root, userData, log] = ['installation', 'data', 'log'].map(name => join(folder, name)) as [
      string,
      string,
      string,
    ]
    for (const place of [userData, join(root, '0.1.0'), join(root, '0.2.0')]) {
      mkdirSync(place, { recursive: true })
    }
    writeCurrentVersion(root, '0.2.0')
    writePreviousVersion(root, '0.1.0')
    // This is run from the folder of the version being left, here 0.2.0. The timer keeps it alive
    // while the later calls come.
    writeFileSync(
      join(root, '0.2.0', 'switch.mjs'),
      `import { appendFileSync } from 'node:fs'
     appendFileSync(${JSON.stringify(log)}, process.pid + '\\n')
     setTimeout(() => {}, 600_000)`,
    )
    writeFileSync(log, '')
    const begun = () => readFileSync(log, 'utf8').split('\n').filter(Boolean).map(Number)
    // The processes are detached, so they would outlive the test.
    onTestFinished(() => {
      for (const pid of begun().filter(isAlive)) process.kill(pid, 'SIGKILL')
      rmSync(folder, { recursive: true, force: true })
    })
    setShell(fakeShell(userData))

    const click = () => goBack(root, '0.2.0', userData)
    expect(await Promise.all([click(), click()])).toEqual(['ready', 'ready'])
    // 'ready' only means that the process has spawned; its script may not have written the id yet.
    await vi.waitFor(() => expect(begun()).toHaveLength(1), 30_000)
    // The window is still there while the application ends.
    expect(await click()).toBe('ready')
    const [first = 0] = begun()
    process.kill(first, 'SIGKILL')
    await vi.waitFor(() => expect(isAlive(first)).toBe(false), 30_000)

    // It was given up, and is asked for again.
    await click()
    // The killed process's line stays in the log, so one new process makes two.
    await vi.waitFor(() => expect(begun()).toHaveLength(2), 30_000)
  },
)
