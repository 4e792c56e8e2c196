import { mkdirSync, mkdtempSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Suspect } from '../../git'
import { agentsFiles } from './agents-files'

const uses = (name: string, input: object) => ({
  type: 'assistant',
  message: { content: [{ type: 'tool_use', id: name, name, input }] },
})
const ends = (name: string) => ({
  type: 'user',
  message: { content: [{ type: 'tool_result', tool_use_id: name }] },
})

const KEY = `-----BEGIN PRIVATE KEY-----\\n${'MIIE'.repeat(16)}`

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
  write('page.html', 26.5, '<img src="/logo.png">')
  write('logo.png', 27)
  write('passport.png', 27.5)
  write('account.json', 27, `{\n"key": "${KEY}"}`)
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
      'logo.png',
      'passport.png',
      'diary.txt',
      'notes.txt',
    ),
  ).toEqual({
    'library/old.js': 'agent',
    'how.md': 'agent',
    'package-lock.json': 'agent',
    'made/README.md': 'unnamed',
    'made/icon.png': 'agent',
    'made/list.txt': 'unnamed',
    'built.js': 'unnamed',
    'deleted.js': 'unnamed',
    'salaries.txt': 'unsure',
    'account.json': 'unsure',
    'page.html': 'unnamed',
    'logo.png': 'unnamed',
    'passport.png': 'unsure',
    'diary.txt': 'user',
    'notes.txt': 'user',
  })

  // The user goes on with what the agent has written.
  for (const name of ['done.js', 'edited.js', 'edited.md']) {
    files.feed(uses('Write', { file_path: join(folder, name) }))
    write(name, 40)
    files.feed(ends('Write'))
  }
  files.feed(uses('Read', {}))
  write('edited.js', 50)
  write('edited.md', 51)
  expect(suspectsOf('done.js', 'edited.js', 'edited.md')).toEqual({
    'done.js': 'agent',
    'edited.js': 'unnamed',
    'edited.md': 'both',
  })

  files.feed(uses('Bash', { command: 'npm run dev &' }))
  files.feed(ends('Bash'))
  write('page.js', 60)
  expect(suspectsOf('page.js')).toEqual({ 'page.js': 'unnamed' })
})

test.each<[Suspect, string, string?]>([
  ['unnamed', 'public/logo.png'],
  ['unnamed', 'assets/ding.mp3'],
  ['unnamed', 'content/about.md'],
  ['unnamed', 'public/img-1200.webp'],
  ['unnamed', 'LICENSE'],
  ['unnamed', 'ios/Runner.xcodeproj/project.pbxproj'],
  ['unnamed', 'Dockerfile.prod'],
  ['unnamed', '.husky/pre-commit'],
  ['unnamed', 'tests/orders.csv'],
  ['unnamed', '.env.example', 'API_KEY=\nSESSION_SECRET=change-me'],
  ['unnamed', 'src/keys.js', "text.includes('-----BEGIN PRIVATE KEY-----')"],
  ['agent', 'terms.md'],
  ['agent', 'test/fixtures/made.key', KEY],
  ['unnamed', 'src/login.test.ts', KEY],
  ['unsure', 'made.key', KEY],
  ['unsure', 'deploy-test.pem', KEY],
  ['unsure', 'public/made.key', KEY],
  ['unsure', '.npmrc', `//registry.example/:_authToken=${'a1'.repeat(20)}`],
  ['unsure', '.env.example', `API_KEY=${'a1'.repeat(20)}`],
  ['unsure', 'backup.sql'],
  ['unsure', 'IMG_2041.jpg'],
  ['unsure', 'invoices.csv'],
])('counts as “%s” when it changes in the last moment of a command: %s', (suspect, path, text = 'text') => {
  const folder = mkdtempSync(join(tmpdir(), 'agents-files-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const files = agentsFiles(folder)
  const command = 'make site made.key; for page in terms privacy; do cat head > "$page.md"; done'
  files.feed(uses('Bash', { command }))
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), text)
  files.feed(ends('Bash'))
  expect(files.suspects([path])(path)).toBe(suspect)
})

test('papers that are saved together are nobody’s program’s work', () => {
  const folder = mkdtempSync(join(tmpdir(), 'agents-files-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const files = agentsFiles(folder)
  files.feed(uses('Bash', { command: 'npm test' }))
  const papers = ['may.pdf', 'june.pdf', 'july.pdf']
  for (const paper of papers) writeFileSync(join(folder, paper), paper)
  files.feed(ends('Bash'))
  expect(papers.map(files.suspects(papers))).toEqual(['unsure', 'unsure', 'unsure'])
})

test('knows what an agent has written when it writes the path in another way, or the disk has a clock of its own', () => {
  const folder = mkdtempSync(join(tmpdir(), 'agents-files-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, '.git'))
  mkdirSync(join(folder, 'docs'))
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 3_600_000 })
  onTestFinished(() => void vi.useRealTimers())
  const files = agentsFiles(folder)
  writeFileSync(join(folder, 'how.md'), 'how')
  files.feed(uses('Write', { file_path: `${folder}/docs/../how.md` }))
  expect(files.suspects(['how.md'])('how.md')).toBe('agent')
  files.feed(uses('Bash', { command: 'make' }))
  writeFileSync(join(folder, 'made.js'), 'made')
  files.feed(ends('Bash'))
  expect(files.suspects(['made.js'])('made.js')).toBe('unnamed')
})
