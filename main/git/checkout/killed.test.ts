// Ends the application around its git commands, over and over: what the user has and what was approved outlive it.

import { spawnSync } from 'node:child_process'
import { chmodSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { type GitProject, gitProject } from '../for-tests'
import { builtProgram, killedAt, type Moment } from '../killed-for-tests'
import { usersFiles } from './users-files'

const SPEC = '.vask/specs/SPEC.md'
/**
 * The changes to "one" and "five" lie far enough apart for git to merge them without a conflict.
 */
const LINES = ['one', 'two', 'three', 'four', 'five', ''].join('\n')

const program = builtProgram(join(import.meta.dirname, 'killed.fixture.ts'))

/** Runs the program, which is killed at its git command with this number. Answers whether it has come to its end before. */
function runUntilKilled(shop: GitProject, command: number, how: Moment): boolean {
  const { status, stderr } = spawnSync(process.execPath, [program(), shop.folder], {
    encoding: 'utf8',
    env: { ...process.env, ...killedAt(command, how, { folder: shop.folder, checkout: shop.path }) },
  })
  // A status of null means that a signal has ended the program, which is the kill. Any other
  // failure is thrown, or the loop below would count it as one more kill.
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
  const moments: Moment[] = ['before', 'locked', 'after']
  let kills = 0
  // The kills come at command 2 "before", 5 "locked", 8 "after", 11 "before" and so on, until a
  // run ends without reaching its number.
  while (!runUntilKilled(shop, 2 + 3 * kills, moments[kills % 3]!)) kills++
  // With four kills or more, each of the three moments has had its turn.
  expect(kills).toBeGreaterThan(3)

  expect(readFileSync(join(shop.folder, 'done'), 'utf8')).toBe('')
  expect([shop.remote.at('main', SPEC), shop.remote.at('main', 'fix.ts')]).toEqual(['v2', 'fixed'])
  expect(shop.read('list.txt')).toBe(LINES.replace('one', 'ONE').replace('five', 'FIVE'))
  // The user's own "ONE" was never committed, so the remote has only the line of the stage.
  expect([shop.read('notes.txt'), shop.remote.at('main', 'list.txt')]).toEqual([
    'mine\n',
    LINES.replace('five', 'FIVE').trimEnd(),
  ])
  expect(shop.remote.git('ls-tree', '--name-only', 'main')).not.toContain('notes.txt')
  // The one work tree left is the checkout itself.
  expect([shop.git('stash', 'list'), shop.git('worktree', 'list').split('\n').length]).toEqual(['', 1])
  expect(existsSync(join(shop.path, '.git/index.lock'))).toBe(false)
})

test.each<Moment>(['after', 'during'])(
  'a commit is whole, and isn’t staged to be undone, when it was killed %s that',
  async how => {
    const whole = gitProject()
    // No command has this number, so the run ends by itself, and its list of calls shows where the
    // commit comes.
    runUntilKilled(whole, Number.POSITIVE_INFINITY, 'before')
    const commands = readFileSync(join(whole.folder, 'calls'), 'utf8').split('\n')
    const last = commands.findLastIndex(command => command.includes('commit --quiet --file -'))

    const shop = gitProject()
    // The hook holds the commit up for half a second, so that a kill can come while it runs.
    shop.write('.git/hooks/pre-commit', '#!/bin/sh\nsleep 0.5\n')
    chmodSync(join(shop.path, '.git/hooks/pre-commit'), 0o755)
    // The index counts from 0 and the commands from 1: a commit at index 6 is command 7.
    runUntilKilled(shop, last + 1, how)
    // Whatever the next start does first.
    await usersFiles(shop.checkout)
    // A git command can outlive the program that started it, so the commit may arrive a little
    // later.
    await vi.waitFor(() => expect(shop.git('log', '-1', '--name-only', '--format=')).toBe('fix.ts'), 5000)
    await usersFiles(shop.checkout)
    expect(shop.status()).toBe('')
  },
)
