import { mkdirSync, mkdtempSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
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

test('what changes while a command runs is the agent’s when it is named, or looks like a program’s work', () => {
  const folder = mkdtempSync(join(tmpdir(), 'agents-files-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const start = Date.now()
  /** Writes a file so many seconds after the beginning. */
  const write = (name: string, seconds: number, text = name) => {
    vi.setSystemTime(start + seconds * 1000)
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
    utimesSync(join(folder, name), new Date(), new Date())
  }
  write('lib/old.js', -60)

  vi.setSystemTime(start + 10_000)
  const files = agentsFiles(folder)
  const suspectsOf = (...paths: string[]) => {
    const suspectOf = files.suspects(paths)
    return Object.fromEntries(paths.map(path => [path, suspectOf(path)]))
  }
  files.feed(uses('Write', { file_path: join(folder, 'named.md') }))
  files.feed(uses('Bash', { command: 'cd lib && git status 2>/dev/null | head' }))
  files.feed(ends('Bash'))
  write('named.md', 11)
  write('diary.txt', 12)
  expect(suspectsOf('named.md', 'diary.txt')).toEqual({ 'named.md': 'agent', 'diary.txt': 'user' })

  vi.setSystemTime(start + 20_000)
  files.feed(uses('Bash', { command: 'mv lib library && npm run build 2>&1\ncat > how.md' }))
  renameSync(join(folder, 'lib'), join(folder, 'library'))
  write('how.md', 22)
  write('package-lock.json', 23)
  for (const name of ['README.md', 'icon.png', 'list.txt']) write(`made/${name}`, 24)
  write('built.js', 25)
  write('salaries.txt', 26)
  write('page.html', 26.5, '<img src="/pictures/logo.png">')
  write('pictures/logo.png', 27)
  write('passport.png', 27.5)
  write('account.json', 27, '{\n"key": "-----BEGIN PRIVATE KEY-----"')
  vi.setSystemTime(start + 30_000)
  files.feed(ends('Bash'))
  write('notes.txt', 35)
  expect(
    suspectsOf(
      'library/old.js',
      'how.md',
      'package-lock.json',
      'made/README.md',
      'made/icon.png',
      'made/list.txt',
      'built.js',
      'deleted.js',
      'salaries.txt',
      'account.json',
      'page.html',
      'pictures/logo.png',
      'passport.png',
      'diary.txt',
      'notes.txt',
    ),
  ).toEqual({
    'library/old.js': 'agent',
    'how.md': 'agent',
    'package-lock.json': 'agent',
    'made/README.md': 'agent',
    'made/icon.png': 'agent',
    'made/list.txt': 'agent',
    'built.js': 'unnamed',
    'deleted.js': 'unnamed',
    'salaries.txt': 'unsure',
    'account.json': 'unsure',
    'page.html': 'unnamed',
    'pictures/logo.png': 'unnamed',
    'passport.png': 'unsure',
    'diary.txt': 'user',
    'notes.txt': 'user',
  })

  files.feed(uses('Bash', { command: 'npm run dev &' }))
  files.feed(ends('Bash'))
  write('page.js', 60)
  expect(suspectsOf('page.js')).toEqual({ 'page.js': 'unnamed' })
})
