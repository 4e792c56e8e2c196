/*
 * Checks that a fix ends either in a pushed merge or in an error with nothing committed, against a
 * git remote that the tests can write to. A test builds a phase, opens its pull request and then
 * makes trouble, such as a conflicting commit or a failing check. The agent's turns are planned
 * beforehand and matched by a pattern on their prompt. A drive returns before its work is over, so
 * results are looked at only after isIdle.
 */
import { expect, test, vi } from 'vitest'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import { must } from '../../../session/for-tests'
import { create } from '../../../session/vault/vault'
import { isIdle } from '../../common/work'
import { testPhases } from '../for-tests'
import { stage06 } from '../operations'
import { ensurePullRequest } from '../pull-request/open'
import { drive, fixDrive } from '.'

test('a pull request is mended, and what an attempt leaves unfinished is in no commit', async () => {
  const t = await testPhases({ phases: ['Cart'] })
  const { record } = t
  const row = record.phases[0]!
  await t.build(row)
  await ensurePullRequest(record, t.run, row)
  const { repository } = t.github!
  // The phase has built this file too, so merging main conflicts. The failing status below is a
  // second reason for a fix, and each attempt records both.
  await repository.commit({ 'src/Cart.ts': 'export const Cart = 2\n' })
  repository.statuses.push({ context: 'lint', state: 'failure', description: 'One error' })
  const fix = async () => {
    fixDrive(record, row)
    expect(await isIdle(record, PATIENCE_MS)).toBe(true)
  }

  // The agent claims to be done, but leaves the conflict in src/Cart.ts and a stray half.js. The
  // state of the folder counts, not its word.
  t.planTurn(/^Fix pull request #/m, [
    { write: 'half.js', content: 'half' },
    { say: 'Done.\n\nCOMMIT: fix: all of it' },
  ])
  await fix()
  expect(record.error?.message).toBe(
    `The fix didn’t work on PR #${row.pr!.number}: Conflicts are still in src/Cart.ts.`,
  )
  expect(record.recovery).toEqual({ kind: 'fix', phase: 1 })
  // What the failed attempt left is cleared from the folder, so that half.js can't slip into the
  // next commit, and is kept in the stash.
  expect(t.checkout.status()).toBe('')
  expect(t.checkout.git('stash', 'list')).toContain(`plovin: PR #${row.pr!.number} fix 1 (not committed)`)

  await fix()
  expect(record.error).toBeNull()
  // Otherwise the user would approve another commit as soon as the report is read again.
  expect(row.report?.headSha).toBe(t.remote.git('rev-parse', row.branch!))
  expect(t.turns().at(-1)?.prompt).toContain(
    'This is attempt 2. The last one stopped: Conflicts are still in',
  )
  expect(row.fixes.map(({ status, conflicts, failing }) => [status, conflicts, failing])).toEqual([
    ['failed', ['src/Cart.ts'], ['lint']],
    ['done', ['src/Cart.ts'], ['lint']],
  ])
  expect(t.remote.subjects(row.branch!)[0]).toBe(`Merge main into ${row.branch}`)
  const merged = t.remote.at(row.branch!, 'src/Cart.ts')
  // With the m flag this looks at the start of every line, where git writes its conflict markers
  // of seven signs.
  expect(merged).not.toMatch(/^[<=>]{7}/m)
  expect(t.remote.git('ls-tree', '-r', '--name-only', row.branch!)).not.toContain('half.js')
})

test('failing checks aren’t mended by an agent that only says so', async () => {
  const t = await testPhases({ phases: ['Cart'] })
  const { record } = t
  const row = record.phases[0]!
  await t.build(row)
  await ensurePullRequest(record, t.run, row)
  t.github!.repository.statuses.push({ context: 'lint', state: 'failure', description: 'One error' })
  // The turn writes no file, and nothing conflicts here, so there is no change to commit under the
  // message that it names.
  t.planTurn(/^Fix pull request #/m, [{ say: 'Done.\n\nCOMMIT: fix: all of it' }])
  fixDrive(record, row)
  expect(await isIdle(record, PATIENCE_MS)).toBe(true)
  expect(record.error?.message).toBe(
    `The fix didn’t work on PR #${row.pr!.number}: The agent says that it’s done, and changed nothing.`,
  )
  expect(row.fixes.map(({ status }) => status)).toEqual(['failed'])
})

test('a secret’s value that an agent writes while it merges is in no commit', async () => {
  const t = await testPhases({ phases: ['Cart'] })
  const { record } = t
  const value = 'sk_live_51H8x9Qz'
  must(await create({ scope: 'workspace', projectId: null, stages: [6], name: 'STRIPE_KEY', value }))
  const row = record.phases[0]!
  await t.build(row)
  await ensurePullRequest(record, t.run, row)
  // The value also comes in from main, with known.js. The error has to name ci.yml, which the
  // agent wrote, and not the file that the merge brought.
  await t.github!.repository.commit({ 'src/Cart.ts': 'export const Cart = 2\n', 'known.js': value })
  t.planTurn(/^Fix pull request #/m, [
    { write: 'src/Cart.ts', content: 'export const Cart = 3\n' },
    { write: 'ci.yml', content: `KEY: ${value}\n` },
    { say: 'COMMIT: fix: the checks' },
  ])
  fixDrive(record, row)
  expect(await isIdle(record, PATIENCE_MS)).toBe(true)
  expect(record.error?.message).toBe(
    `The fix didn’t work on PR #${row.pr!.number}: ci.yml:1 has the value of STRIPE_KEY. Nothing is committed until the code reads it from the environment.`,
  )
  expect(t.remote.git('log', '--all', '--format=%h', '--', 'ci.yml')).toBe('')
})

test('a secret’s value that the user has in the folder goes along with no merge, also without an agent', async () => {
  const t = await testPhases({ phases: ['Cart'] })
  const { record } = t
  const value = 'sk_live_51H8x9Qz'
  must(await create({ scope: 'workspace', projectId: null, stages: [6], name: 'STRIPE_KEY', value }))
  const row = record.phases[0]!
  await t.build(row)
  await ensurePullRequest(record, t.run, row)
  // This conflicts with nothing and no check fails, so the merge needs no agent and no turn is
  // planned. The user's file has to stay out all the same.
  await t.github!.repository.commit({ 'other.js': 'other()\n' })
  t.checkout.write('mine.js', value)
  fixDrive(record, row)
  expect(await isIdle(record, PATIENCE_MS)).toBe(true)
  expect(record.error).toBeNull()
  expect(t.remote.git('log', '--all', '--format=%h', '--', 'mine.js')).toBe('')
  expect(t.checkout.read('mine.js')).toBe(value)
})

test.each([
  ['in its pull request', true],
  ['where there is no pull request', false],
])(
  'what a colleague has pushed is merged with the build’s own work, %s, and the build goes on',
  async (_, github) => {
    const t = await testPhases({ phases: ['Cart'], github })
    const { record } = t
    const row = record.phases[0]!
    await t.build(row)
    await ensurePullRequest(record, t.run, row)
    t.seed.git('fetch', '--quiet')
    t.seed.git('switch', '--quiet', row.branch!)
    t.seed.commit('src/Cart.ts', 'export const Cart = 2\n')
    t.seed.git('push', '--quiet')
    // The colleague's commit is at the remote already, so this one stays local with a push error.
    // The build then meets an ApartError, which drive turns into a recovery of kind fix.
    expect((await t.commit(row, 'src/Cart.ts', 'export const Cart = 3\n')).pushError).toContain('conflicts')
    drive(record)
    expect(await isIdle(record, PATIENCE_MS)).toBe(true)
    expect(record.error?.message).toContain(
      `What others have pushed to ${row.branch} conflicts with the work here`,
    )
    expect(record.recovery).toEqual({ kind: 'fix', phase: 1 })

    must(await stage06.retry(t.id))
    // After mending a conflict, fixDrive starts the build again. finishedAt belongs to that second
    // drive, so it is awaited before idleness is checked.
    await vi.waitFor(() => expect(row.finishedAt).not.toBeNull())
    expect(await isIdle(record, PATIENCE_MS)).toBe(true)
    expect([record.error, record.gitError]).toEqual([null, null])
    expect(t.remote.subjects(row.branch!)[0]).toBe(`Merge origin/${row.branch} into ${row.branch}`)
    const merged = t.remote.at(row.branch!, 'src/Cart.ts')
    expect(merged).toContain('Cart = 2')
    expect(merged).toContain('Cart = 3')
  },
)
