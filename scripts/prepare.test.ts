/*
 * Runs the start scripts in processes of their own, because they end their process when something
 * is missing. Three of the tests put a small shell script named npm, apt-get or git into a
 * temporary folder that goes first in PATH, so it runs in place of the real program. Noted calls,
 * printed text or the exit status then show which way the code went. The tables at the end call
 * the version checks directly.
 */
import { spawnSync } from 'node:child_process'
import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { gitTooOld } from '../common/node/git-version.mjs'
import { engines } from '../package.json'
import { isInRange } from './node-version.mjs'

test('says which Node.js to install where there is none of the database’s programs for this one', () => {
  // With --import this runs before start.mjs, whose first check then sees Windows on ARM64 and
  // ends with 1 before it looks for git or a browser.
  const pretendOtherComputer = `for (const [name, value] of [['platform', 'win32'], ['arch', 'arm64']])
    Object.defineProperty(process, name, { value })`
  const imported = `data:text/javascript,${encodeURIComponent(pretendOtherComputer)}`
  const args = ['--import', imported, join(import.meta.dirname, 'start.mjs')]
  const { status, stderr } = spawnSync(process.execPath, args, { encoding: 'utf8' })
  expect([status, stderr]).toEqual([1, expect.stringContaining('Install Node.js for x64')])
})

// isDebianRoot looks for /usr/bin/apt-get by its full path, while the calls go through PATH to the
// script below. So the real one must exist, but isn't run.
test.runIf(existsSync('/usr/bin/apt-get'))(
  'gives up at once, and in one line, when Debian’s packages can’t be reached',
  () => {
    const folder = mkdtempSync(join(tmpdir(), 'apt-'))
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }))

    // An apt-get that notes each call, and reaches nothing.
    const calls = join(folder, 'calls')
    const failure = 'Failed to fetch http://deb.example  Temporary failure resolving'
    writeFileSync(
      join(folder, 'apt-get'),
      `#!/bin/sh\necho "$1" >>'${calls}'\necho 'Err:1 http://deb.example'\necho 'W: ${failure}' >&2\n`,
      { mode: 0o755 },
    )

    // Both calls share one process, because the module remembers the failure in a variable. The
    // first tries twice, with 10 and 30 seconds of patience; the second answers false before it
    // prints anything, hence two updates and no line about zip.
    const installTwice = `process.getuid = () => 0
      const { installDebianPackages } = await import(${JSON.stringify(join(import.meta.dirname, 'prepare.mjs'))})
      console.log(installDebianPackages('chromium'), installDebianPackages('zip'))`
    const { stdout } = spawnSync(process.execPath, ['--input-type=module', '-e', installTwice], {
      encoding: 'utf8',
      env: { ...process.env, PATH: `${folder}:${process.env.PATH}` },
    })
    expect(stdout.trim().split('\n')).toEqual([
      'Installing chromium …',
      `No Debian package can be had now. W: ${failure}`,
      'false false',
    ])
    expect(readFileSync(calls, 'utf8')).toBe('update\nupdate\n')
  },
)

test.skipIf(process.platform === 'win32')('packages come whole after a kill, and once for two starts', () => {
  const folder = mkdtempSync(join(tmpdir(), 'install-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  // prepare.mjs takes the folder above its own as root, so this copy installs here and leaves the
  // real node_modules alone.
  for (const part of ['scripts', 'common/node', 'main/shell/browser', 'package.json']) {
    cpSync(join(import.meta.dirname, '..', part), join(folder, part), { recursive: true })
  }
  // An npm that notes each command. END says how it ends: it kills the start that runs it, fails, or installs. On a full
  // disk, the real one also ends as if it had installed.
  const npm = `#!/bin/sh
    [ "$1" = view ] && exit
    echo "$1" >>calls; mkdir -p node_modules
    [ "$END" = "half written" ] && echo 'npm warn tar TAR_ENTRY_ERROR ENOSPC: no space left on device, write' >&2
    case $END in killed) kill -9 $PPID;; failed) exit 1;; *) sleep 0.2; echo {} >node_modules/.package-lock.json;; esac`
  // `npm view`, which only asks whether the registry answers, goes unnoted. The sleep keeps an
  // installation going while a second start arrives.
  writeFileSync(join(folder, 'npm'), npm, { mode: 0o755 })

  interface Start {
    /** What package-lock.json holds, which decides whether the packages are up to date. */
    lock: string
    end?: 'killed' | 'failed' | 'disk full' | 'half written'
    /** Starts a second time while the first still installs. */
    twice?: boolean
  }
  const start = ({ lock, end, twice = false }: Start) => {
    writeFileSync(join(folder, 'package-lock.json'), lock)
    const script = `(await import(${JSON.stringify(join(folder, 'scripts/prepare.mjs'))})).ensureDependencies()`
    const env = { ...process.env, PATH: `${folder}:${process.env.PATH}`, END: end ?? '' }
    const one = `'${process.execPath}' --input-type=module -e '${script}'`
    const starts = twice ? `${one} & ${one}; wait` : one
    // With this limit, a file can be made, but nothing can be written into it.
    const limit = end === 'disk full' ? 'ulimit -f 0; ' : ''
    return spawnSync('sh', ['-c', limit + starts], { env, encoding: 'utf8' }).stderr
  }

  // Fails while writing its process id into dist/.installing, before npm is reached, so it adds no
  // call. Were the empty file left there, the next start would wait for it.
  start({ lock: 'first', end: 'disk full' })
  start({ lock: 'first', end: 'killed' })
  start({ lock: 'first' })
  // Now everything is there, and npm has nothing to do.
  start({ lock: 'first' })
  // After this failure npm's list is put back, so the next start runs install again. The kill then
  // leaves the list missing, which leads to ci.
  start({ lock: 'second', end: 'failed' })
  start({ lock: 'second', end: 'killed' })
  start({ lock: 'second' })
  // Adds one install, not two: when the second start gets its turn, it finds the hash that the
  // first has written.
  start({ lock: 'third', twice: true })
  // npm ends with 0 here, and only ENOSPC in its stderr tells. The list is removed again, so the
  // last start runs ci.
  expect(start({ lock: 'fourth', end: 'half written' })).toMatch(/^The disk is too full.*\nMake room.*\n$/)
  start({ lock: 'fourth' })
  expect(readFileSync(join(folder, 'calls'), 'utf8').split('\n')).toEqual([
    'ci',
    'ci',
    'install',
    'install',
    'ci',
    'install',
    'install',
    'ci',
    '',
  ])
})

test('says which git it takes where there is an older one', () => {
  const folder = mkdtempSync(join(tmpdir(), 'git-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  writeFileSync(join(folder, 'git'), '#!/bin/sh\necho "git version 2.25.1"\n', { mode: 0o755 })
  // With a user id other than 0, ensureGit installs nothing, even when root runs the tests.
  const script = `process.getuid = () => 1000
    const { ensureGit } = await import(${JSON.stringify(join(import.meta.dirname, 'prepare.mjs'))})
    ensureGit()`
  const { status, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', script], {
    encoding: 'utf8',
    env: { ...process.env, PATH: `${folder}:${process.env.PATH}` },
  })
  expect([status, stderr.split('\n')[0]]).toEqual([
    1,
    'Plovin Arbenza takes git 2.34 or newer, and this is 2.25.1.',
  ])
})

// The parts count as numbers: 2.9 is older than 2.34.
test.each([
  ['git version 2.33.8', false],
  ['git version 2.34.1', true],
  ['git version 2.39.5 (Apple Git-154)', true],
  ['git version 2.9.0.windows.1', false],
  ['git version 3.0.0', true],
])('%s will do: %s', (version, isNewEnough) => expect(gitTooOld(version) === null).toBe(isNewEnough))

test.each([
  ['18.20.4', false],
  ['20.18.3', false],
  ['20.19.0', true],
  ['21.7.3', false],
  ['22.11.0', false],
  ['22.12.0', true],
  // The packages that the tests need can't be installed on this one.
  ['23.11.0', false],
  ['24.0.0', true],
  ['26.1.0', true],
])('Node.js %s will do: %s', (version, isSupported) =>
  expect(isInRange(version, engines.node)).toBe(isSupported),
)
