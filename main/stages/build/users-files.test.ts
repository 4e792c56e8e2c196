// What people keep in the folder while agents work there, and never commit.

import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { ensureCheckout } from '../../git'
import { createPhases } from '../../session'
import { must } from '../../session/for-tests'
import { type TestStages, testStages } from '../for-tests'
import { type Application, startApplication } from '../whole-applications'

/** Stands in all that nobody but the user may have. */
const PRIVATE = 'nobody else may read this'

/** Puts the user's unfinished work into the folder. Answers how everything lies there, and how to find it elsewhere. */
async function keepFiles({ checkout, remote }: TestStages) {
  const { git, write, read } = checkout
  // Only the library's own people have its newest commit, and one file there isn't committed at all.
  write('library/notes.txt', PRIVATE)
  for (const [name, value] of [
    ['user.name', 'Ines'],
    ['user.email', 'ines@example.com'],
  ]) {
    git('-C', 'library', 'config', name!, value!)
  }
  git('-C', 'library', 'add', '--all')
  git('-C', 'library', 'commit', '--quiet', '--message', PRIVATE)
  write('library/more.txt', PRIVATE)

  write('README.md', `A shop\n\n${PRIVATE}\n`)
  write('salaries.txt', `${PRIVATE}\n`)
  write('deploy_key', `-----BEGIN OPENSSH PRIVATE KEY-----\n${PRIVATE}\n`)
  write('.vask/identity/draft.txt', `${PRIVATE}\n`)
  write('prices.txt', `${PRIVATE}, staged\n`)
  git('add', 'prices.txt')
  write('prices.txt', `${PRIVATE}, and changed since\n`)
  write('.git/info/exclude', 'ignored.txt\n')
  write('ignored.txt', `${PRIVATE}\n`)
  const files = ['README.md', 'salaries.txt', 'deploy_key', '.vask/identity/draft.txt', 'prices.txt']

  const look = () => ({
    status: git('status', '--porcelain', '--ignored').split('\n').toSorted(),
    staged: git('show', ':prices.txt'),
    library: git('-C', 'library', 'log', '-1', '--format=%H'),
    texts: [...files, 'ignored.txt', 'library/more.txt'].map(read),
  })
  const libraryCommit = look().library
  /** The commits of all branches and stashes that have any of it. */
  const leaked = () =>
    [checkout, remote].flatMap(repository => {
      const found = repository.git('log', '--all', '-m', '--format=%s', `-S${PRIVATE}`)
      const linked = repository.git(
        'log',
        '--all',
        '-m',
        '--format=%s',
        '--submodule=short',
        `-G${libraryCommit}`,
      )
      return [found, linked].filter(Boolean)
    })
  return { look, leaked }
}

const untilThere = async (isThere: () => boolean) => {
  while (!isThere()) await sleep(50)
}

test('what the user never committed stays in their folder, and out of every commit and stash', async () => {
  const t = await testStages({ upTo: 'implementation' })
  const features = ['Basket', 'Coupons', 'Orders']
  must(
    await createPhases(t.id, {
      phases: [{ number: 1, name: 'Cart', features, weeks: 1, exitCriteria: [], risks: [] }],
    }),
  )
  t.seed.git('-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', t.remote.path, 'library')
  t.seed.git('commit', '--quiet', '--message', 'Use the library')
  t.seed.git('push', '--quiet')
  must({ ...(await ensureCheckout(t.id, `file://${t.remote.path}`, process.env)), data: null } as never)
  t.checkout.git('-c', 'protocol.file.allow=always', 'submodule', 'update', '--quiet', '--init')
  const { look, leaked } = await keepFiles(t)
  let before = look()
  const isAsBefore = () => {
    expect(look()).toEqual(before)
    expect(leaked()).toEqual([])
  }

  // The application is killed in the middle of the first task.
  t.planTurn(/^Implement VASK task VASK-1 /m, [{ write: 'half.js', content: 'half\n' }, { hang: true }])
  const killed = await startApplication(t)
  await killed.ask('implementation.start', t.id)
  await untilThere(() => t.checkout.status().includes('half.js'))
  killed.end()
  // The user goes on with their own work meanwhile.
  await sleep(2000)
  t.checkout.write('salaries.txt', `${PRIVATE}, and it grows\n`)
  t.checkout.write('diary.txt', `${PRIVATE}\n`)
  before = { ...look(), status: look().status.filter(line => !line.includes('half.js')) }

  // The next attempt is blocked, and the task is left out.
  const app: Application = await startApplication(t)
  t.planTurn(/^Implement VASK task VASK-1 /m, [
    { write: 'basket.js', content: 'half\n' },
    { say: 'BLOCKED: No key.' },
  ])
  const act = async (operation: string, ...args: unknown[]) => {
    await app.ask(`implementation.${operation}`, t.id, ...args)
    return app.idle('implementation')
  }
  await app.view('implementation')
  await app.idle('implementation')
  const blocked = await act('start').catch(() => app.idle('implementation'))
  expect(blocked.error).toContain('VASK-1 is blocked: No key.')
  const built = await act('skip', 1, '1')
  expect(built).toMatchObject({ phase: 'review', error: null })
  isAsBefore()

  // A change that somebody asks for comes to nothing.
  t.planTurn(/Paint it red/, [{ write: 'red.css', content: 'red' }, { say: 'BLOCKED: Which red?' }])
  await act('send', { phase: 1, task: '2', mode: 'change', text: 'Paint it red' })
  isAsBefore()

  const { approves } = await app.view('implementation')
  expect(await act('approvePhase', { phase: 1 }, approves?.mark)).toMatchObject({ phase: 'approved' })
  isAsBefore()
  const onMain = t.remote.git('ls-tree', '-r', '--name-only', 'main')
  expect(onMain).not.toMatch(/half\.js|basket\.js|red\.css/)
  expect(t.remote.subjects('main')).toEqual(
    expect.arrayContaining(['feat(book): coupons', 'feat(book): orders']),
  )
}, 120_000)
