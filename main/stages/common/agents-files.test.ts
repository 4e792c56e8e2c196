import { mkdirSync, mkdtempSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { agentsFiles } from './agents-files'

const uses = (name: string, input: object) => ({
  type: 'assistant',
  message: { content: [{ type: 'tool_use', id: name, name, input }] },
})
const ends = (name: string) => ({
  type: 'user',
  message: { content: [{ type: 'tool_result', tool_use_id: name }] },
})

test('an agent may have written the files that it names, and all that changes while a command of it runs', () => {
  const folder = mkdtempSync(join(tmpdir(), 'agents-files-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const start = Date.now()
  /** Writes a file so many seconds after the beginning. */
  const write = (name: string, seconds: number) => {
    vi.setSystemTime(start + seconds * 1000)
    writeFileSync(join(folder, name), name)
    utimesSync(join(folder, name), new Date(), new Date())
  }
  mkdirSync(join(folder, 'lib'))
  write('lib/old.js', -60)

  vi.setSystemTime(start + 10_000)
  const files = agentsFiles(folder)
  files.feed(uses('Write', { file_path: join(folder, 'named.js') }))
  write('named.js', 11)
  write('diary.txt', 12)
  expect(['named.js', 'diary.txt', 'deleted.txt'].map(files.mayHaveWritten)).toEqual([true, false, false])

  vi.setSystemTime(start + 20_000)
  files.feed(uses('Bash', { command: 'mv lib library && npm run build 2>&1' }))
  renameSync(join(folder, 'lib'), join(folder, 'library'))
  write('built.js', 25)
  vi.setSystemTime(start + 30_000)
  files.feed(ends('Bash'))
  write('notes.txt', 35)
  const all = ['named.js', 'library/old.js', 'built.js', 'deleted.txt', 'diary.txt', 'notes.txt']
  expect(all.filter(files.mayHaveWritten)).toEqual(all.slice(0, 4))

  files.feed(uses('Bash', { command: 'npm run dev &' }))
  files.feed(ends('Bash'))
  write('page.js', 60)
  expect(files.mayHaveWritten('page.js')).toBe(true)
})
