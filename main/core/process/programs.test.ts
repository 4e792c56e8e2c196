/*
 * Checks how programs of the machine are found, given their environment and listed, mostly with
 * real shells, npm and processes, while the Windows rules are tried on plain values. The scripts
 * for this go into one temporary folder that the tests share. Before each test the configuration
 * is loaded from an empty environment, and after it stubbed variables are put back. What was read
 * from a login shell outlives a test, so a new SHELL needs a call of invalidateShellEnv.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { loadConfig, setConfig } from '../config'
import { batchCommand, escapeArg } from './batch'
import { childStarted, liveChildren, trackTransport } from './children'
import { takeNpmAway } from './npm-env'
import { ownSecrets, takeOwnSecrets } from './own-secrets'
import { pathDirs, withPath } from './path'
import { listProcesses, parseProcesses, processTree } from './processes'
import { redact } from './redact'
import { run } from './run'
import { getShellEnv, invalidateShellEnv } from './shell-env'
import { explainFailure, tildify } from './text'
import { executableNames, which } from './which'

const folder = mkdtempSync(join(tmpdir(), 'programs-'))
afterAll(() => rmSync(folder, { recursive: true }))
beforeEach(() => setConfig(loadConfig({})))
afterEach(() => vi.unstubAllEnvs())

/**
 * The name may hold folders, as "project/package.json" does. The mode is set in a step of its own,
 * since the umask would cut the one given on creation.
 */
function program(name: string, text: string): string {
  const file = join(folder, name)
  mkdirSync(join(file, '..'), { recursive: true })
  writeFileSync(file, text)
  chmodSync(file, 0o755)
  return file
}

/** A login shell whose profile does what is given before it runs the command. */
function loginShell(profile: string): void {
  // The command is the second argument. Eval runs it in the same shell, so the profile's exports
  // reach it, and "bye" puts output behind the answer that must be ignored too.
  vi.stubEnv('SHELL', program('shell', `#!/bin/sh\n${profile}\neval "$2"\necho bye\n`))
  invalidateShellEnv()
}

test('reads the environment of the login shell once, whatever its profile prints or leaves running', async () => {
  const starts = join(folder, 'starts')
  const left = join(folder, 'left')
  // TWO has a line break in its value, so the answer can't be split at line ends. The sleep
  // inherits the shell's output and holds it open for 30 seconds after the shell has ended.
  loginShell(`echo hello; echo x >> ${starts}; export PATH=/from/profile:$PATH; export TWO='a=1
b'; sleep 30 & echo $! > ${left}`)
  // The second call comes before the first has its answer. Both must share one start of the shell,
  // which leaves a single "x" in the file.
  const [first, second] = await Promise.all([getShellEnv(), getShellEnv()])
  process.kill(Number(readFileSync(left, 'utf8')))
  expect(second).toBe(first)
  expect(first).toMatchObject({ TWO: 'a=1\nb', PATH: expect.stringMatching(/^\/from\/profile:/) })
  expect(readFileSync(starts, 'utf8')).toBe('x\n')
})

test('programs find Node.js and each other, also where the login shell’s PATH leads to neither', async () => {
  loginShell('export PATH=/of/shell:/usr/bin')
  const dirs = pathDirs(await getShellEnv(), 'linux')
  // The folders between the third and the last differ between macOS and Linux, so they are left
  // out of the comparison.
  expect([...dirs.slice(0, 3), dirs.at(-1)]).toEqual([
    '/of/shell',
    '/usr/bin',
    join(homedir(), '.local/bin'),
    dirname(process.execPath),
  ])
})

test('keeps the operator’s own key from every other program', async () => {
  const key = 'model-key-of-the-operator'
  vi.stubEnv('PLOVIN_MODELS_KEY', key)
  takeOwnSecrets()
  expect(ownSecrets()).toEqual({ PLOVIN_MODELS_KEY: key })
  const { stdout } = await run('env', [])
  // Shows that `env` printed something at all: on empty output, the check for the missing key
  // would pass without proving anything.
  expect(stdout).toContain('PATH=')
  expect(stdout).not.toContain(key)
  // A profile may export the key again, so it also has to be taken out of what the shell answers.
  loginShell(`export PLOVIN_MODELS_KEY=${key}`)
  expect(JSON.stringify(await getShellEnv())).not.toContain(key)
  expect(redact(`Refused: ${key}`)).toBe('Refused: [redacted PLOVIN_MODELS_KEY]')
})

test('hands on nothing that npm has added for the repository that it was started in', async () => {
  // These tests may have been started by npm themselves.
  const around = { ...process.env }
  // Otherwise the PATH in `own` would hold npm's folders, which the later call removes from the
  // child's environment, and the two wouldn't match.
  takeNpmAway(around)
  // NPM_TOKEN and the folder /own/node_modules/.bin look like npm's additions but belong to the
  // user, so both must survive.
  const own = { HOME: folder, PATH: `/own/node_modules/.bin:${around.PATH}`, NPM_TOKEN: 'own' }
  const print = 'node -e "console.log(JSON.stringify(process.env))"'
  const project = join(folder, 'project')
  program('project/package.json', JSON.stringify({ scripts: { start: print, twice: 'npm start --silent' } }))
  program('project/.npmrc', 'engine-strict=true')
  for (const script of ['start', 'twice']) {
    const { stdout } = await run('npm', ['run', script, '--silent'], { cwd: project, env: own })
    const env = JSON.parse(stdout)
    // First makes sure that npm has added its variables; "twice" runs npm inside npm, so they are
    // added on two levels.
    expect(env).toMatchObject({ npm_config_engine_strict: 'true', INIT_CWD: project })
    takeNpmAway(env)
    expect(env).toMatchObject(own)
    expect(
      Object.keys(env)
        .filter(name => !(name in own))
        .sort(),
    ).toEqual(['EDITOR', 'PWD'])
  }

  const windows = {
    Path: 'C:\\a\\node_modules\\.bin;C:\\npm\\node-gyp-bin;C:\\git',
    npm_lifecycle_event: 'start',
  }
  // Here the node_modules folder stands before node-gyp-bin, as npm puts them, and both go. The
  // key keeps its spelling "Path".
  takeNpmAway(windows, 'windows')
  expect(windows).toEqual({ Path: 'C:\\git' })
})

// With "exit 0" the shell ends before it reaches the command. Null stands for a shell whose file
// doesn't exist.
test.each([
  ['prints nothing', 'exit 0'],
  ['has no PATH', 'unset PATH'],
  ['is not there', null],
])('a login shell that %s leaves the own environment with the usual folders', async (_, profile) => {
  if (profile) {
    loginShell(profile)
  } else {
    vi.stubEnv('SHELL', '/no/such/shell')
    invalidateShellEnv()
  }
  const env = await getShellEnv()
  expect(env.PATH?.startsWith(`${process.env.PATH}${delimiter}${homedir()}`)).toBe(true)
})

test('takes the own environment as it is when told so', async () => {
  setConfig(loadConfig({ PLOVIN_SHELL_ENV: 'inherit' }))
  // Equal to the whole environment, so no fallback folders are added to the PATH either.
  expect(await getShellEnv()).toEqual({ ...process.env })
})

test('finds the first program of a name, and no folder or plain file', async () => {
  mkdirSync(join(folder, 'one/tool'), { recursive: true })
  mkdirSync(join(folder, 'two'))
  writeFileSync(join(folder, 'two/tool'), '')
  const tool = program('three/tool', '')
  program('four/tool', '')
  // The first folder doesn't exist, the second has a folder called "tool", and the third a file
  // without the right to execute. So "three" wins, and "four" shows that the search stops at the
  // first match.
  const PATH = ['none', 'one', 'two', 'three', 'four'].map(dir => join(folder, dir)).join(delimiter)
  expect(await which('tool', { PATH })).toBe(tool)
  expect(await which('no-such-tool', { PATH })).toBeNull()
})

// Spaces around an extension are dropped, and .VBS is passed over. A name that has its extension
// stays as it is, even if PATHEXT lacks it, and without a usable extension a fixed list applies.
test.each([
  ['git', '.COM;.EXE; .BAT;.CMD;.VBS', ['git.com', 'git.exe', 'git.bat', 'git.cmd']],
  ['npm.CMD', '.EXE', ['npm.CMD']],
  ['git', '.VBS', ['git.exe', 'git.cmd', 'git.bat', 'git.com']],
])('Windows looks for %s with PATHEXT %s as %j', (name, PATHEXT, names) => {
  expect(executableNames(name, 'windows', { PATHEXT })).toEqual(names)
})

test('a Windows environment ends with a single PATH, whose folders may be quoted', () => {
  const env = withPath({ Path: 'a', PATH: 'b', HOME: 'c' }, '"C:\\a b" ;; C:\\c', 'windows')
  expect(Object.keys(env).sort()).toEqual(['HOME', 'PATH'])
  // Split at the semicolons, the value gives a quoted folder with a space behind it, an empty
  // entry and " C:\c". Trimming has to come before the quotes are taken off, as they are matched
  // at both ends.
  expect(pathDirs(env, 'windows')).toEqual(['C:\\a b', 'C:\\c'])
})

test('arguments reach a batch file unharmed', () => {
  // Carets are added twice: a quote becomes ^" and then ^^^". Backslashes before a quote are
  // doubled first, so two at the end of an argument become four.
  expect(escapeArg(' ')).toBe('^^^"^^^ ^^^"')
  expect(escapeArg('a\\\\')).toBe('^^^"a\\\\\\\\^^^"')
  expect(escapeArg('\\"^')).toBe('^^^"\\\\\\^^^"^^^^^^^"')
  // The program's path gets one round of carets and its arguments two. With /s, cmd.exe strips the
  // outermost quotes and keeps the rest.
  expect(batchCommand('C:/Program Files/x/../npm.cmd', ['i'])).toEqual([
    '/d',
    '/s',
    '/c',
    '"C:\\Program^ Files\\npm.cmd ^^^"i^^^""',
  ])
  // For cmd.exe a line break ends the command, so "--safe" would be lost silently. It has to throw
  // instead.
  expect(() => batchCommand('C:\\bin\\npm.cmd', ['a\nb', '--safe'])).toThrow('npm.cmd can’t be given')
})

test('a transport’s process is listed from its connection until it closes', () => {
  const closed: string[] = []
  const transport = { pid: null as number | null, onclose: () => void closed.push('before') }
  const connected = trackTransport(transport, '/bin/server')
  transport.pid = 4_000_001
  connected()
  childStarted(undefined, 'never started')
  expect(liveChildren().map(({ pid, command }) => [pid, command])).toEqual([[4_000_001, 'server']])
  // The pid is gone before onclose runs, so the entry must be found without it. The handler that
  // was set earlier still has to be called.
  transport.pid = null
  transport.onclose()
  expect(liveChildren()).toEqual([])
  expect(closed).toEqual(['before'])
})

test('words for people', () => {
  // The first line with text counts, trimmed and cut to 157 characters plus the ellipsis.
  expect(explainFailure(`\n  ${'x'.repeat(200)}\nmore`)).toBe(`${'x'.repeat(157)}…`)
  expect(explainFailure(' \n ')).toBe('It exited without output.')
  const ofOldNode = `file:///opt/tool/tool.js:31
    id => before[id]?.some(exists)
                     ^

SyntaxError: Unexpected token '.'
    at Loader.moduleStrategy (internal/modules/esm/translators.js:140:18)`
  expect(explainFailure(ofOldNode)).toMatch(/^It needs a newer Node.js than yours/)
  // The last path merely begins with the same letters as the home folder and must stay whole.
  expect([homedir(), `${homedir()}/a`, `${homedir()}er/a`].map(tildify)).toEqual([
    '~',
    '~/a',
    `${homedir()}er/a`,
  ])
})

test('a process tree has the children first, and none that only inherited its parent’s number', () => {
  const now = Date.parse('2026-01-02T00:00:00Z')
  const running = parseProcesses(
    [
      '   10     1 1-02:03:04 /bin/zsh -l',
      '   11    10      05:00 node agent.js --flag "a b"',
      '   12    11      04:59 git fetch',
      '   13    10      04:00 sleep 1',
      '   14    13   01:00:00 older than its parent',
      '   15    10      05:00 [node] <defunct>',
      `${process.pid}    10      05:00 this process`,
      'PID PPID',
    ].join('\n'),
    now,
  )
  expect(running[0]).toEqual({
    pid: 10,
    parent: 1,
    startedAt: now - 1000 * (((24 + 2) * 60 + 3) * 60 + 4),
    command: '/bin/zsh -l',
  })
  // 11 brings 12 ahead of itself, then comes 13, then 10. 14 started an hour ago and 13 four
  // minutes ago, so 14 can't be its child. 12 isn't listed twice, and 99 is kept although the list
  // lacks it.
  expect(processTree([10, 12, 99], running)).toEqual([12, 11, 13, 10, 99])

  // Windows gives plain seconds and ends its lines with \r\n; the \r must not end up in the
  // command.
  const windows = parseProcesses('4 0 900 \r\n20 10 300 claude.exe -p\r\n21 20 300\r\n22 20 9 node\r\n', now)
  expect(windows.map(({ pid, command }) => [pid, command])).toEqual([
    [4, ''],
    [20, 'claude.exe -p'],
    [21, ''],
    [22, 'node'],
  ])
})

test.runIf(process.platform === 'linux')('Linux tells of its processes by itself', async () => {
  // Searching for the first bracket would read the state as "Z", an ended process. The "ä" takes
  // two bytes and checks that the command line is decoded as UTF-8.
  const file = join(folder, 'schläft) Z (1')
  copyFileSync('/bin/sleep', file)
  const child = spawn(file, ['60'])
  onTestFinished(() => void child.kill())
  // Some versions of ps are wrong about a process that is younger than a hundredth of a second.
  const ps = `#!/bin/sh\necho '${child.pid} ${process.pid} 441077234-00:18:40 ${file} 60'\n`
  // This `ps` is the one that the PATH leads to, and it claims an age of 441077234 days. If it
  // were asked, the check of the start time would fail.
  writeFileSync(join(folder, 'ps'), ps, { mode: 0o755 })
  vi.stubEnv('PATH', folder)
  const find = async () => (await listProcesses()).find(({ pid }) => pid === child.pid)
  await expect.poll(find).toMatchObject({ parent: process.pid, command: `${file} 60` })
  expect(Math.abs(Date.now() - (await find())!.startedAt)).toBeLessThan(60_000)
  child.kill()
  // Kill just sends the signal; the process may still be listed until its exit is reported.
  await once(child, 'exit')
  expect(await find()).toBeUndefined()
})
