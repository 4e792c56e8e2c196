/*
 * Runs detection against real shell scripts, so search order, exit codes and time limits come from
 * actual processes. `copies` writes one script per folder, puts the folders at the front of the
 * PATH and returns a function that detects anew on each call, so a test can change the files in
 * between. Classifying a path needs no files and is checked on strings alone.
 */
import { chmodSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testTools } from '../for-tests'
import { askVersion, binaryPath, classifySource, detectBinaries } from './binaries'

/**
 * The pattern wants a whole line: `tool 2.1.0` gives 2.1.0, a web page gives nothing. The limit of
 * two seconds is well below the 30 that slow scripts sleep.
 */
const findVersion = askVersion(output => /^tool (\d\S*)$/m.exec(output)?.[1], 2000)

/** A folder for each copy, in their order on the PATH. */
function copies(...scripts: string[]) {
  const { folder, env } = testTools()
  const dirs = scripts.map((script, at) => {
    const dir = join(folder, `home/place ${at}`)
    mkdirSync(dir)
    writeFileSync(join(dir, 'tool'), `#!/bin/sh\n${script}\n`)
    chmodSync(join(dir, 'tool'), 0o755)
    return dir
  })
  const detect = () =>
    detectBinaries('tool', { ...env, PATH: [...dirs, env.PATH].join(':') }, {}, findVersion)
  return { dirs, detect }
}

test('uses the first copy that works, and tells what is wrong with the others', async () => {
  const { detect } = copies(
    'echo "native binary not installed" >&2; exit 1',
    'echo "tool 2.1.0"',
    'echo "tool 9.0.0"',
    'echo "<html>Sign in to the network</html>"',
    'echo "tool 3.0.0"; exec sleep 30',
  )
  // PATH order decides, not the highest version, so 2.1.0 wins over the later 9.0.0. The last copy
  // prints a version but counts as slow, because it hasn't exited when the time is up.
  const { binary, others, state } = await detect()
  expect(state).toBe('ready')
  expect(binary).toMatchObject({ path: '~/place 1/tool', version: '2.1.0', ok: true, error: null })
  expect(others.map(({ path, error }) => [path, error])).toEqual([
    ['~/place 0/tool', 'native binary not installed'],
    ['~/place 2/tool', null],
    ['~/place 3/tool', '<html>Sign in to the network</html>'],
    ['~/place 4/tool', 'It did not answer `--version` within 2 s. It may only be slow now: check again.'],
  ])
  expect(binaryPath({ binary, product: 'Tool' })).toMatch(/^\/.*\/home\/place 1\/tool$/)
})

test('a program that is only slow is there', async () => {
  const { detect } = copies('exit 1', 'exec sleep 30')
  // Neither copy is free of errors, so the choice falls to the first with `ok` set, which a
  // timeout leaves true.
  const { state, binary } = await detect()
  expect([state, binary?.path]).toEqual(['ready', '~/place 1/tool'])
  expect(binaryPath({ binary, product: 'Tool' })).toMatch(/place 1\/tool$/)
})

test('a link and what it leads to count once, and a copy that fails alone is broken', async () => {
  const { dirs, detect } = copies('exit 0', 'exit 0')
  const [link, target] = dirs.map(dir => join(dir, 'tool')) as [string, string]
  // A link can't be created where a file exists. Afterwards both paths resolve to one file, and
  // the path found first is kept.
  rmSync(link)
  symlinkSync(target, link)
  const found = await detect()
  expect(found).toMatchObject({
    state: 'broken',
    binary: { path: '~/place 0/tool', error: 'It exited without output.' },
    others: [],
  })
  expect(() => binaryPath({ ...found, product: 'Tool' })).toThrow('Tool is not available.')
  rmSync(link)
  rmSync(target)
  expect(await detect()).toEqual({ state: 'not_installed', binary: null, others: [] })
})

test.each([
  ['/usr/lib/node_modules/@acme/tool/bin/tool.js', 'npm'],
  ['C:\\Users\\ana\\AppData\\Roaming\\npm\\tool.CMD', 'npm'],
  ['/home/ana/.local/share/uv/tools/tool/bin/tool', 'uv'],
  ['/home/ana/.local/pipx/venvs/tool/bin/tool', 'pipx'],
  ['/opt/homebrew/Caskroom/tool/1.0/tool', 'brew'],
  ['/home/ana/.tool/versions/1.0', 'standalone'],
  ['/usr/lib/node_modules/other/bin/tool.js', 'other'],
])('%s came from %s', (path, source) => {
  const markers = { npm: '@acme/tool', uv: 'tool', pipx: 'tool', standalone: ['/.tool/versions/'] }
  expect(classifySource(path, markers)).toBe(source)
})
