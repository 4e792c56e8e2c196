import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Machine } from '../platform'
import { run } from '../process'
import {
  appCandidates,
  FIGMA,
  fileVersionQuery,
  isRunning,
  nativePath,
  newestVersionDir,
  OBSIDIAN,
  PEN,
  resourcesDir,
  shortVersion,
} from '.'
import { chromeCandidates } from './chrome'
import { runningQuery } from './queries'

const mac: Machine = { family: 'mac', env: {}, home: '/Users/ana' }
const windows: Machine = { family: 'windows', env: {}, home: 'C:\\Users\\ana' }
const linux: Machine = { family: 'linux', env: { PATH: '/a:bin:/b:/a' }, home: '/home/ana' }
const system = (appsDir: string) => ({ appsDir, systemApps: true })
const own = (appsDir: string) => ({ appsDir, systemApps: false })

test.each([
  [
    'macOS',
    OBSIDIAN,
    mac,
    system('/Applications'),
    ['/Applications/Obsidian.app', '/Users/ana/Applications/Obsidian.app'],
  ],
  ['macOS, own folder', OBSIDIAN, mac, own('/apps'), ['/apps/Obsidian.app']],
  [
    'Windows',
    PEN,
    windows,
    system('C:\\Program Files'),
    [
      'C:\\Program Files\\Pen\\Pen.exe',
      'C:\\Program Files (x86)\\Pen\\Pen.exe',
      'C:\\Users\\ana\\AppData\\Local\\Programs\\Pen\\Pen.exe',
      'C:\\Users\\ana\\AppData\\Local\\Pen\\Pen.exe',
    ],
  ],
  ['Windows, own folder', PEN, windows, own('D:\\apps'), ['D:\\apps\\Pen\\Pen.exe']],
  ['Linux, own folder', OBSIDIAN, linux, own('/apps'), ['/apps/Obsidian/obsidian']],
  ['Linux without such an application', FIGMA, linux, system('/opt'), []],
])('places of an application on %s', (_, app, machine, folders, paths) => {
  expect(appCandidates(app, machine, folders)).toEqual(paths)
})

test('Linux also has programs and desktop entries', () => {
  const paths = appCandidates(OBSIDIAN, linux, system('/opt'))
  expect(paths).toHaveLength(1 + 6 * 2 + 4 * 2)
  expect(paths.slice(0, 3)).toEqual([
    '/opt/Obsidian/obsidian',
    '/usr/bin/obsidian',
    '/usr/bin/md.obsidian.Obsidian',
  ])
})

test('Chrome is looked for in the absolute folders of the PATH, each once', () => {
  expect(chromeCandidates(linux).map(({ bin }) => bin)).toEqual([
    '/opt/google/chrome/chrome',
    '/a/google-chrome',
    '/a/google-chrome-stable',
    '/b/google-chrome',
    '/b/google-chrome-stable',
  ])
})

test('a program of the own folder is found running, and no other of its name', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'apps (1) '))
  const runs = (name: string, appsDir: string) => isRunning(name, linux, own(appsDir))
  try {
    const program = join(folder, 'Obsidian/obsidian')
    mkdirSync(join(program, '..'))
    copyFileSync('/bin/sleep', program)
    const stop = new AbortController()
    const app = run(program, ['60'], { signal: stop.signal })
    await expect.poll(() => runs('obsidian', folder)).toBe(true)
    expect(await runs('obsidia', folder)).toBe(false)
    expect(await runs('obsidian', `${folder}/other`)).toBe(false)
    stop.abort()
    await app
    expect(await runs('obsidian', folder)).toBe(false)
  } finally {
    rmSync(folder, { recursive: true })
  }
})

test('Windows lists a running program by its quoted name only', () => {
  const { running } = runningQuery('ollama app.exe', windows, system('C:\\Program Files'))
  expect(running({ code: 0, stdout: '\n"Ollama App.exe","812","Console"\n' })).toBe(true)
  expect(running({ code: 0, stdout: 'INFO: no task for ollama app.exe\n' })).toBe(false)
})

test('no quote in a path ends the text that PowerShell reads', () => {
  expect(fileVersionQuery("C:\\it's\\’; x", windows).args.at(-1)).toContain("'C:\\it''s\\’’; x'")
  expect(runningQuery('Pen.exe', windows, own("D:\\it's")).args.at(-1)).toContain("'D:\\it''s\\'")
})

test('versions and paths', () => {
  expect(newestVersionDir(['99.0.4844.51', '120.0.6099.109', '120.0.6099.71', 'Temp'])).toBe('120.0.6099.109')
  expect(newestVersionDir(['1.2.3'])).toBeNull()
  expect([' 1.2.3.0\n', '1.2.0', '1.2.3.4', 'v1'].map(shortVersion)).toEqual([
    '1.2.3',
    '1.2.0',
    '1.2.3.4',
    null,
  ])
  expect(nativePath('/C:/x/y', 'windows')).toBe('C:\\x\\y')
  expect(nativePath('/C:/x/y', 'linux')).toBe('/C:/x/y')
  expect(resourcesDir('C:\\Pen\\Pen.exe', 'windows')).toBe('C:\\Pen\\resources')
  expect(resourcesDir('/Applications/Pen.app', 'mac')).toBe('/Applications/Pen.app/Contents/Resources')
})
