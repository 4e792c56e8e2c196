/*
 * Runs the install logic against real folders on disk, from detecting a product to deciding
 * whether its packages are stale and explaining a failed install. testProduct lays out the files,
 * detect turns them into facts, and the functions from install.ts and ready.ts judge those facts.
 * The facts are a snapshot, so a test that changes files has to call detect again before it asks
 * anew. Staleness depends on file times, which the tests set themselves instead of waiting. The
 * remaining tests cover what git sees of installed packages and reports, and which line of a log
 * becomes the reason.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { testProduct } from '../for-tests'
import { REPORTS_DIR } from '../outcome'
import { detect } from './detect'
import {
  ignorePackagesInGit,
  installCommand,
  installEnv,
  installFailure,
  installStale,
  markInstalled,
  staleInstalls,
} from './install'
import { canInstall } from './ready'
import { ensureReportsDir } from './reports'

const PACKAGE = { name: 'shop', dependencies: { react: '19' } }
/**
 * Has to lie in the past: markInstalled dates the marker with the computer's clock, and the test
 * expects that to be no older than this lockfile.
 */
const LOCKED = new Date('2026-05-01T12:00:00Z')
const later = (ms: number) => new Date(LOCKED.getTime() + ms)

test('dependencies are installed until that has ended once, and again after the lockfile changes', async () => {
  const root = testProduct({ 'package.json': PACKAGE, 'package-lock.json': {} })
  utimesSync(join(root, 'package-lock.json'), LOCKED, LOCKED)
  // Detects anew on each call, since isInstalled and hasInstallWork are read from the disk at that
  // moment.
  const stale = async () => installStale(await detect(root))
  expect(await stale()).toBe(true)
  // Stopped halfway, npm leaves folders and no marker.
  mkdirSync(join(root, 'node_modules/react'), { recursive: true })
  expect(await stale()).toBe(true)
  const marker = join(root, 'node_modules/.package-lock.json')
  writeFileSync(marker, '{}')
  // The lockfile is 500 ms newer than the marker, within the 1000 ms that files of one install may
  // differ by. With 1500 ms below, it counts as changed.
  utimesSync(marker, later(-500), later(-500))
  expect(await stale()).toBe(false)
  utimesSync(marker, later(-1500), later(-1500))
  expect(await stale()).toBe(true)
  await markInstalled({ root })
  expect(await stale(), 'Where there was nothing to change, the marker is as old as before').toBe(false)
  // A "test" script isn't one that an install runs, and an empty "dependencies" brings nothing, so
  // hasInstallWork is false. The missing node_modules is then no reason to install.
  writeFileSync(join(root, 'package.json'), '{ "scripts": { "test": "node --test" }, "dependencies": {} }')
  rmSync(join(root, 'node_modules'), { recursive: true })
  expect(await stale(), 'Nothing to install leaves no node_modules either').toBe(false)
  writeFileSync(join(root, 'pnpm-workspace.yaml'), 'packages: [mail]')
  expect(await stale(), 'Parts of a repository have dependencies of their own').toBe(true)
})

test('each package with an install of its own is installed, and again when somebody adds to it', async () => {
  const dependencies = { react: '19' }
  // Only "api", "web" and "web/parts/old" need an install of their own. "ui" matches the workspace
  // of "web" and gets its packages there, while "!parts/old" shuts "old" out of it. "mail" and
  // "docs" have no dependencies, and folders named "examples" are left out altogether.
  const root = testProduct({
    'web/package.json': {
      name: 'web',
      workspaces: ['parts/*', '!parts/old'],
      dependencies: { mail: 'file:../mail' },
    },
    'web/parts/ui/package.json': { name: 'ui', dependencies },
    'web/parts/old/package.json': { dependencies },
    'mail/package.json': {},
    'api/package.json': { dependencies },
    'docs/package.json': { name: 'docs' },
    'examples/a/package.json': { dependencies },
    'api/package-lock.json': {},
  })
  const stale = async () => (await staleInstalls(await detect(root))).map(({ dir }) => dir)
  expect(await stale()).toEqual(['api', 'web', 'web/parts/old'])
  for (const name of ['api', 'web', 'web/parts/old']) {
    mkdirSync(join(root, name, 'node_modules/react'), { recursive: true })
    writeFileSync(join(root, name, 'node_modules/.package-lock.json'), '{}')
  }
  mkdirSync(join(root, 'web/node_modules/mail'))
  expect(await stale()).toEqual([])
  const file = join(root, 'web/parts/ui/package.json')
  writeFileSync(file, JSON.stringify({ dependencies: { ...dependencies, zod: '4' } }))
  const soon = new Date(Date.now() + 5000)
  // Five seconds ahead puts the edit more than a second after the marker of "web"; otherwise the
  // dependencies wouldn't be looked up. "react" is found in web/node_modules, but "zod" is in none
  // of the folders from "ui" up to the root. The answer is "web", because a member is installed
  // from its workspace's root.
  utimesSync(file, soon, soon)
  expect(await stale()).toEqual(['web'])
})

test.each([
  [['package-lock.json'], 'npm ci --no-audit --no-fund'],
  [['npm-shrinkwrap.json'], 'npm ci --no-audit --no-fund'],
  [[], 'npm install --no-audit --no-fund'],
  [['package-lock.json', 'yarn.lock', 'pnpm-lock.yaml'], 'pnpm install --frozen-lockfile'],
  [['yarn.lock'], 'yarn install --frozen-lockfile'],
  [['bun.lockb'], 'bun install --frozen-lockfile'],
])('%j is installed by %s', async (lockfiles, command) => {
  const root = testProduct({
    'package.json': PACKAGE,
    ...Object.fromEntries(lockfiles.map(name => [name, ''])),
  })
  // With three lockfiles present, pnpm's wins, because it comes first in the list of names in
  // detect.ts. The shrinkwrap file begins with no other manager's name, so it falls to npm.
  expect(
    installCommand(await detect(root))
      ?.flat()
      .join(' '),
  ).toBe(command)
  if (!command.startsWith('bun')) return
  mkdirSync(join(root, 'node_modules'))
  expect(await installStale(await detect(root)), 'Bun leaves no marker').toBe(false)
})

test('without the package manager that the product needs, nothing can be checked here', async () => {
  const root = testProduct({ 'package.json': PACKAGE, 'pnpm-lock.yaml': '' })
  const bin = mkdtempSync(join(tmpdir(), 'bin '))
  onTestFinished(() => rmSync(bin, { recursive: true }))
  const missing = { ok: false, error: { message: expect.stringMatching(/^pnpm isn’t installed on /) } }
  // This PATH holds nothing but the empty folder, so a pnpm on the developer's computer can't make
  // the test pass.
  expect(await canInstall(root, { PATH: bin })).toMatchObject(missing)
  writeFileSync(join(bin, 'pnpm'), '', { mode: 0o755 })
  expect(await canInstall(root, { PATH: bin })).toEqual({ ok: true, data: null })
})

test('packages are never taken for the product’s own files', async () => {
  const root = testProduct({ 'node_modules/a/a.js': '', 'mail/node_modules/b/b.js': '' })
  const status = () =>
    execFileSync('git', ['-C', root, 'status', '--porcelain', '-uall'], { encoding: 'utf8' })
  expect(status()).toContain('node_modules')
  // The second round finds node_modules ignored already and returns before it appends, which is
  // why the exclude file has a single entry. Without a slash in front, that entry also covers
  // mail/node_modules.
  for (let times = 0; times < 2; times++) await ignorePackagesInGit({ root }, process.env)
  expect(status()).toBe('')
  expect(readFileSync(join(root, '.git/info/exclude'), 'utf8').match(/node_modules/g)).toHaveLength(1)
})

test('an install brings the development tools, whatever the product’s variables say', () => {
  expect(installEnv({ NODE_ENV: 'production', PATH: '/bin' })).toEqual({ PATH: '/bin' })
  expect(installEnv({ NODE_ENV: 'test' })).toEqual({ NODE_ENV: 'test' })
})

test('nothing in the reports folder is committed, and no link leads its files elsewhere', async () => {
  // The repository's own .gitignore would let everything in, so it has to be replaced rather than
  // kept. The "*" written instead covers the .gitignore itself, too.
  const root = testProduct({ [`${REPORTS_DIR}/.gitignore`]: '!*\n' })
  const reports = await ensureReportsDir(root, '~/shop')
  expect(reports).toEqual({ ok: true, data: join(root, REPORTS_DIR) })
  writeFileSync(join(root, REPORTS_DIR, 'trace.zip'), 'token')
  expect(execFileSync('git', ['-C', root, 'status', '--porcelain', '-uall'], { encoding: 'utf8' })).toBe('')

  const outside = mkdtempSync(join(tmpdir(), 'outside '))
  onTestFinished(() => rmSync(outside, { recursive: true }))
  writeFileSync(join(outside, 'notes'), 'mine')
  const ignore = join(root, REPORTS_DIR, '.gitignore')
  rmSync(ignore)
  // Writing through this link would overwrite the notes outside. writeReportsFile removes the link
  // first, not its target, and then creates a new file.
  symlinkSync(join(outside, 'notes'), ignore)
  expect((await ensureReportsDir(root, '~/shop')).ok).toBe(true)
  expect([readFileSync(ignore, 'utf8'), readFileSync(join(outside, 'notes'), 'utf8')]).toEqual([
    '*\n',
    'mine',
  ])
  rmSync(join(root, '.vask/testing'), { recursive: true })
  // Now a folder above the reports is the link, which replacing the file can't help against. The
  // call has to fail before it makes anything in the other folder.
  symlinkSync(outside, join(root, '.vask/testing'))
  expect((await ensureReportsDir(root, '~/shop')).ok).toBe(false)
  expect(existsSync(join(outside, 'reports'))).toBe(false)
})

const npmLog = 'npm error A complete log of this run can be found in: /home/ana/.npm/_logs/2026-debug-0.log'

// In the third npm case, the lines with "code", "path" and "command failed" are passed over, so
// the command itself is the reason. In the first Yarn 2 log, YN0082 wins over the earlier warning
// YN0002, and YN0000 never counts. The last log has nothing but YN0000, so the output itself is
// used, and its 20,000 lines would reveal a pattern that has become slow.
test.each([
  [
    'No matching version found',
    `npm error code ETARGET\nnpm error notarget No matching version found for zod@99.\n${npmLog}`,
  ],
  [
    'ENOENT: no such file',
    `npm error code ENOENT\nnpm error enoent ENOENT: no such file, open '/a.tgz'\n${npmLog}`,
  ],
  [
    'command sh -c node build.js',
    `npm error code 1\nnpm error path /shop/node_modules/zod\nnpm error command failed\nnpm error command sh -c node build.js\n${npmLog}`,
  ],
  [
    'Cannot install with',
    'Error: ERR_PNPM_OUTDATED_LOCKFILE\n\n  × installing dependencies\n  ╰─▶ Cannot install with "frozen-lockfile"\n\n        Failure reason:',
  ],
  [
    'Cannot install with',
    'Progress: resolved 1\n ERR_PNPM_OUTDATED_LOCKFILE  Cannot install with "frozen-lockfile"\n\nNote that',
  ],
  ['Couldn’t find', 'warning shop: No license field\nerror Couldn’t find any versions for "zod"'],
  ['lockfile had changes', 'bun install v1.5.0\nerror: lockfile had changes, but lockfile is frozen'],
  [
    'zod@npm:99: No candidates',
    '➤ YN0000: ┌ Resolution step\n➤ YN0002: │ shop doesn’t provide react\n➤ YN0082: │ zod@npm:99: No candidates\n➤ YN0000: · Failed with errors in 0s',
  ],
  ['a line of a build', '➤ YN0000: │ a line of a build\n'.repeat(20_000)],
])('an install that fails says why in one line: %s', (why, stderr) => {
  const reason = installFailure({ stdout: 'up to date', stderr })
  expect(reason).toContain(why)
  // npm's own "enoent" and "notarget" before the message are dropped.
  expect(reason).not.toMatch(/^(?:enoent|notarget) /)
  expect(reason).not.toContain('\n')
})

test('a package manager that isn’t there is named', () => {
  // The system's message names the full path; people get the program's name alone. This is
  // answered before any log is searched.
  const spawnError = 'spawn /usr/bin/pnpm ENOENT'
  expect(installFailure({ stdout: '', stderr: '', spawnError })).toMatch(/^pnpm isn’t installed on this /)
})
