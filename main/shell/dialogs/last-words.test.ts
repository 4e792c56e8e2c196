/*
 * Tries for real that a program which can't be started gives way to the next: the message is a
 * path, and "touch" proves with that file that it got it.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { tellWithoutWindow } from './last-words'

test.runIf(process.platform === 'linux')(
  'where the first program is missing, the next one tells',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'last-words-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const told = join(folder, 'told')
    const programs = [() => [join(folder, 'missing')], (_: string, text: string) => ['touch', text]]
    // Whoever waits for this ends the process next.
    await tellWithoutWindow('Plovin', told, programs)
    // The call resolves when the program has started, which may be before the file exists.
    await vi.waitFor(() => expect(existsSync(told)).toBe(true), 30_000)
  },
)
