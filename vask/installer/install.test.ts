import { execFileSync, spawnSync } from 'node:child_process'
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { commandText, vaskCommandFile } from '../../main/agents/program/vask-commands'
import { readInstall } from '../../main/integrations/tools/vask/installed'

const SOURCE = dirname(import.meta.dirname)
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'vask-')))
const prefix = join(folder, 'prefix')
const program = join(prefix, 'bin', 'vask')
let home = ''

/** The way in which the application brings the pack onto a machine: from its own files, without a registry. */
beforeAll(() => {
  mkdirSync(prefix)
  const options = { cwd: folder, env: { PATH: process.env.PATH, HOME: folder } }
  execFileSync('npm', ['install', '-g', '--offline', '--install-links', '--prefix', prefix, SOURCE], options)
}, 60_000)
beforeEach(() => {
  home = mkdtempSync(join(folder, 'home-'))
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

function vask(args: string, { file = program, env = {} } = {}) {
  const result = spawnSync(process.execPath, [file, ...args.split(' ')], {
    env: { PATH: process.env.PATH, HOME: home, ...env },
    encoding: 'utf8',
  })
  return { ok: result.status === 0, said: result.stdout.trim(), failure: result.stderr.split('\n')[0] }
}

const at = (path: string) => join(home, path)
const text = (path: string) => readFileSync(at(path), 'utf8')
const files = () =>
  readdirSync(home, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name).slice(home.length + 1))
    .sort()
const manifest = () => JSON.parse(text('.claude/skills/vask/.vask-manifest.json'))

const START = {
  claude: '.claude/commands/vask:start.md',
  opencode: '.config/opencode/commands/vask-start.md',
  codex: '.codex/skills/vask-start/SKILL.md',
}

/** The pack as it may have been: an older text, and a command that has another name by now. */
function earlierRelease() {
  const copy = mkdtempSync(join(folder, 'earlier-'))
  cpSync(SOURCE, copy, { recursive: true })
  const edit = (file: string, from: string, to: string) =>
    writeFileSync(join(copy, file), readFileSync(join(copy, file), 'utf8').replace(from, to))
  edit(
    'package.json',
    /"version": "[^"]*"/.exec(readFileSync(join(copy, 'package.json'), 'utf8'))![0],
    '"version": "0.9.0"',
  )
  edit('installer/pack.js', '  build: {', '  make: {')
  renameSync(join(copy, 'commands/build.md'), join(copy, 'commands/make.md'))
  appendFileSync(join(copy, 'commands/start.md'), 'An older text.\n')
  return join(copy, 'bin', 'vask.js')
}

test('lies where its version is looked for, and says it', () => {
  const { name, version } = JSON.parse(
    readFileSync(join(realpathSync(program), '../../package.json'), 'utf8'),
  )
  expect(name).toBe('@plovin/vask')
  expect(vask('--version').said).toBe(version)
  expect(vask('help')).toMatchObject({ ok: true, said: expect.stringContaining('vask') })
})

test('goes into Claude Code and the agents named, and writes down what lies where', () => {
  expect(vask('install --opencode --quiet')).toMatchObject({ ok: true, said: '' })

  const { version, targets, pkgRoot, installedAt } = manifest()
  expect(version).toBe(vask('--version').said)
  expect(pkgRoot).toBe(join(prefix, 'lib/node_modules/@plovin/vask'))
  expect(Date.parse(installedAt)).toBeGreaterThan(Date.now() - 60_000)
  expect(Object.keys(targets)).toEqual(['claude', 'opencode'])
  expect(targets.claude).toContain(at(START.claude))
  expect(targets.opencode).toContain(at(START.opencode))
  const written = Object.values<string[]>(targets).flat()
  expect(
    [...written.map(path => path.slice(home.length + 1)), '.claude/skills/vask/.vask-manifest.json'].sort(),
  ).toEqual(files())
  for (const references of ['.claude/skills/vask', '.config/opencode/vask']) {
    expect(text(`${references}/references/feature-template.md`)).toContain('Acceptance criteria')
  }
})

test('is found by the application, which hands Claude Code’s copies to Gemini CLI', async () => {
  vask('install --opencode')
  vi.stubEnv('HOME', home)
  const found = await vaskCommandFile('start')
  const install = await readInstall(null)
  vi.unstubAllEnvs()

  expect(install).toMatchObject({ state: 'signed_in', agents: ['Claude Code', 'OpenCode'] })
  expect(install.detail).not.toContain('from a local checkout')
  expect(commandText(found!.text, 'A tracker for $5')).toContain('<premise>\nA tracker for $5\n</premise>')
})

test('uses the folders that OpenCode and Codex are told to use', () => {
  const env = { OPENCODE_HOME: at('oc'), CODEX_HOME: at('cx') }
  expect(vask('install --opencode --codex', { env }).ok).toBe(true)
  expect(files()).toEqual(
    expect.arrayContaining([
      'oc/commands/vask-spec.md',
      'oc/vask/references/feature-template.md',
      'cx/skills/vask-spec/SKILL.md',
    ]),
  )
})

test('brings every agent that has the commands up to date, and takes out what is no longer part of them', () => {
  const earlier = earlierRelease()
  vask('install --opencode --codex', { file: earlier })
  expect(manifest().version).toBe('0.9.0')
  expect(existsSync(at('.claude/commands/vask:make.md'))).toBe(true)

  expect(vask('install').ok).toBe(true)
  expect(manifest()).toMatchObject({ version: vask('--version').said, targets: { codex: expect.any(Array) } })
  for (const path of Object.values(START)) expect(text(path)).not.toContain('An older text.')
  expect(files().filter(path => path.includes('make'))).toEqual([])
  expect(files().filter(path => path.includes('build'))).toHaveLength(3)
})

test('leaves the commands that their owner has changed', () => {
  vask('install --opencode --codex', { file: earlierRelease() })
  const changed = Object.values(START)
  for (const path of changed) appendFileSync(at(path), 'Always propose something with trains.\n')
  const texts = changed.map(text)
  const named = changed.map(path => expect.stringContaining(`~/${path}`))

  for (const args of ['install', 'install', 'uninstall']) {
    const { ok, said } = vask(args)
    expect([ok, ...said.split('\n').filter(line => line.includes('changes of yours'))]).toEqual([
      true,
      ...named,
    ])
    expect(changed.map(text)).toEqual(texts)
  }
  expect(files()).toEqual(changed.sort())
})

test('takes a file that was there before it for its owner’s', () => {
  mkdirSync(at('.claude/commands'), { recursive: true })
  writeFileSync(at(START.claude), 'My own start')
  vask('install')
  vask('uninstall')
  expect(text(START.claude)).toBe('My own start')
})

test('leaves nothing behind, and nothing of others touched', () => {
  mkdirSync(at('.codex'))
  writeFileSync(at('.codex/config.toml'), 'model = "m"')
  vask('install --opencode --codex')
  expect(vask('uninstall').ok).toBe(true)
  expect(readdirSync(home, { recursive: true }).sort()).toEqual(['.codex', '.codex/config.toml', '.config'])
})

test('names the folder that it can’t write to, and still finds what it has written', () => {
  mkdirSync(at('.config'))
  writeFileSync(at('.config/opencode'), 'a file where the folder should be')
  const { ok, failure } = vask('install --opencode --quiet')
  expect(ok).toBe(false)
  expect(failure).toMatch(/^Can’t write ~\/\.config\/opencode\/commands\/vask-start\.md \(E/)
  expect(existsSync(at(START.claude))).toBe(true)

  vask('uninstall')
  expect(files()).toEqual(['.config/opencode'])
})

test('refuses what it doesn’t know', () => {
  expect(vask('instal')).toMatchObject({
    ok: false,
    failure: 'vask has no command “instal”. See “vask help”.',
  })
  expect(vask('install --gemini')).toMatchObject({ ok: false, failure: expect.stringContaining('--gemini') })
  expect(files()).toEqual([])
})
