// Ends the application around its git commands, over and over: what the user has and what was approved outlive it.

import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { build } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type GitProject, gitProject } from '../for-tests'

const SPEC = '.vask/specs/SPEC.md'
const LINES = ['one', 'two', 'three', 'four', 'five', ''].join('\n')

/** Here lies the program that is killed: `killed.fixture.ts`, built as one file. */
let folder = ''

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'killed-'))
  await build({
    configFile: false,
    logLevel: 'error',
    root: import.meta.dirname,
    ssr: { noExternal: true, external: ['libsql', '@napi-rs/keyring', 'sharp'] },
    build: {
      ssr: join(import.meta.dirname, 'killed.fixture.ts'),
      outDir: folder,
      target: 'node20',
      rolldownOptions: { output: { entryFileNames: 'life.mjs' } },
    },
  })
}, 120_000)

afterAll(() => rmSync(folder, { recursive: true, force: true }))

/**
 * Stands in for git, and counts the commands that change something. At the one with the number DIES it kills the program that has
 * called it: before the command, after it, or while git's lock is there, as HOW says.
 */
const KILLING_GIT = `#!/bin/sh
case " $* " in
  *" add "*|*" branch "*|*" cherry-pick "*|*" commit "*|*" fetch "*|*" merge "*|*" push "*|*" read-tree "*|*" reset "*|*" restore "*|*" stash "*|*" switch "*|*" update-ref "*|*" worktree "*)
    echo "$*" >> "$CALLS" ;;
  *) exec "$REAL" "$@" ;;
esac
[ $(wc -l < "$CALLS") = "$DIES" ] || exec "$REAL" "$@"
case $HOW in
  before) ;;
  locked) touch "$LOCK" ;;
  after) "$REAL" "$@" ;;
esac
asks=$PPID
# On Linux the application has a small process start its programs.
if grep -q 'starts programs' "/proc/$asks/cmdline" 2> /dev/null; then
  asks=$(sed -n 's/^PPid:[^0-9]*//p' "/proc/$asks/status")
fi
kill -9 "$asks"
`

/** Runs the program, which is killed at its git command with this number. Answers whether it has come to its end before. */
function runUntilKilled(shop: GitProject, command: number, how: string): boolean {
  const bin = join(shop.folder, 'bin')
  mkdirSync(bin, { recursive: true })
  writeFileSync(join(bin, 'git'), KILLING_GIT, { mode: 0o755 })

  const calls = join(shop.folder, 'calls')
  writeFileSync(calls, '')

  const { status, stderr } = spawnSync(process.execPath, [join(folder, 'life.mjs'), shop.folder], {
    encoding: 'utf8',
    env: {
      ...process.env,
      PATH: bin + delimiter + process.env.PATH,
      REAL: execFileSync('which', ['git'], { encoding: 'utf8' }).trim(),
      LOCK: join(shop.path, '.git/index.lock'),
      CALLS: calls,
      DIES: String(command),
      HOW: how,
    },
  })
  if (status !== null && status !== 0) throw new Error(stderr)
  return status === 0
}

test('whatever it was about to do, the next start goes on, and nothing is lost', () => {
  const shop = gitProject()
  shop.commit('list.txt', LINES)
  shop.git('push', '--quiet')
  shop.git('switch', '--quiet', '--create', 'stage-01')
  shop.commit('list.txt', LINES.replace('five', 'FIVE'))
  shop.git('switch', '--quiet', 'main')
  shop.write('list.txt', LINES.replace('one', 'ONE'))
  shop.write('notes.txt', 'mine\n')

  // Each start gets a little further than the one before.
  const moments = ['before', 'locked', 'after']
  let kills = 0
  while (!runUntilKilled(shop, 2 + 3 * kills, moments[kills % 3] ?? '')) kills++
  expect(kills).toBeGreaterThan(3)

  expect(readFileSync(join(shop.folder, 'done'), 'utf8')).toBe('')
  expect([shop.remote.at('main', SPEC), shop.remote.at('main', 'fix.ts')]).toEqual(['v2', 'fixed'])
  expect(shop.read('list.txt')).toBe(LINES.replace('one', 'ONE').replace('five', 'FIVE'))
  expect([shop.read('notes.txt'), shop.remote.at('main', 'list.txt')]).toEqual([
    'mine\n',
    LINES.replace('five', 'FIVE').trimEnd(),
  ])
  expect(shop.remote.git('ls-tree', '--name-only', 'main')).not.toContain('notes.txt')
  expect([shop.git('stash', 'list'), shop.git('worktree', 'list').split('\n').length]).toEqual(['', 1])
  expect(existsSync(join(shop.path, '.git/index.lock'))).toBe(false)
})
