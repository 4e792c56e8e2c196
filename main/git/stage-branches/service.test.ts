/*
 * Drives the stage work from outside, with a repository and its remote from `gitProject` and a
 * project in the session's store. The tests compare what git did with what the log, the listeners
 * and `state` tell about it. One test takes the remote or the checkout away to see what `retry`
 * makes of that. The last one needs no git: it checks only when delayed commits run, and in which
 * workspace.
 */
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { remember } from '../../core/process'
import { activeWorkspaceId, createProject, getProject, getRunLogsWhere, startRun } from '../../session'
import { must, testServices } from '../../session/for-tests'
import { holdWorkspace } from '../../session/workspace/active'
import { hold } from '../checkout/hold'
import { setRepositories } from '../checkout-types'
import { gitProject } from '../for-tests'
import { commitStage } from './commit'
import { enterStage } from './enter'
import { commitLater, commitNow } from './later'
import { onBaseWork, onState } from './listeners'
import { mergeStage } from './merge'
import { running } from './notes'
import type { StageGitState } from './records'
import { retry } from './retry'
import { state } from './state'

const PRODUCT = {
  name: 'Shop',
  premise: 'Sell things',
  source: { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' },
} as const

test('the run’s log, the screens and the work guard follow what git does, whatever the secrets', async () => {
  await testServices()
  // A part of the branch’s name, which everything here has to find again.
  remember('WORD', 'stage-01')
  const shop = gitProject()
  const project = must(await createProject(PRODUCT))
  const run = must(await startRun(project.id, 1, { trigger: 'user' }))
  const [stage] = project.stages
  if (!stage) throw new Error('The project has no stages.')
  const target = { project, stage, checkout: shop.checkout }

  const states: StageGitState[] = []
  const activities = new Set<string | undefined>()
  // The listeners have to be there before the first git work, since `announce` returns without
  // reading anything while nobody listens.
  onState(state => states.push(state))
  const onBaseMoved = vi.fn()
  onBaseWork(onBaseMoved)

  const branch = await enterStage(target, { runId: run.id })
  shop.write('.vask/specs/SPEC.md', 'A spec')
  // An activity is there only while its work runs, so it is polled every millisecond. The set may
  // also pick up other activities, which is why the check below asks only for these three.
  const watch = setInterval(() => {
    for (const { activity } of running()) activities.add(activity)
  }, 1)
  await commitStage(target, { subject: 'docs: the spec', run })
  // The stage isn't approved here, so the commit to merge is given: HEAD, the one just made on the
  // stage's branch.
  await mergeStage(target, { run, commit: shop.git('rev-parse', 'HEAD') })
  clearInterval(watch)

  const lines = must(await getRunLogsWhere(run.id, { stream: 'system' }))
  // The prefix "plovin:git " has 11 characters, and the JSON follows it. Other system lines give
  // an empty array and so drop out.
  const entries = lines.flatMap(({ text }) =>
    text.startsWith('plovin:git ') ? [JSON.parse(text.slice(11))] : [],
  )
  const sha = expect.stringMatching(/^[0-9a-f]{40}$/)
  expect(entries).toEqual([
    { action: 'branch', branch, base: 'main', sha },
    { action: 'commit', branch, sha, subject: 'docs: the spec', pushed: true, error: null },
    { action: 'merge', branch, base: 'main', sha },
    { action: 'push', branch: 'main' },
  ])
  expect([...activities]).toEqual(expect.arrayContaining(['Committing…', 'Pushing…', 'Merging into main…']))
  expect(running()).toEqual([])
  // The last state sent has to equal a fresh reading, so it must not still show work in progress.
  expect(states.at(-1)).toEqual(must(await state(project.id, 1)))
  expect(onBaseMoved.mock.calls).toEqual([[project.id], [project.id]])
})

test('the user can have git try again', async () => {
  await testServices()
  const shop = gitProject()
  const { id } = must(await createProject(PRODUCT))
  const away = join(shop.folder, 'away.git')
  renameSync(shop.remote.path, away)
  shop.write('.vask/specs/SPEC.md', 'A spec')

  // `retry` succeeds as a call though the push fails: the failure is in the state's `error`.
  expect(must(await retry(id, 1))).toMatchObject({
    error: expect.stringMatching(/^Couldn’t push plovin\/stage-01-/),
    atAddress: true,
  })
  renameSync(away, shop.remote.path)
  // There is still one commit: the second try pushes the one from the first instead of making
  // another.
  expect(must(await retry(id, 1))).toMatchObject({ error: null, busy: null, unpushed: 0, commits: 1 })

  // While an agent works on the stage, nothing of it is committed.
  const project = must(await getProject(id))
  await hold({ project, stage: project.stages[0]!, checkout: shop.checkout }, {}, async () => {
    shop.write('.vask/specs/SPEC.md', 'Half')
    expect(must(await retry(id, 1))).toMatchObject({ error: null, busy: null, commits: 1 })
  })
  // An M in the second column means changed in the folder but not staged.
  expect(shop.status()).toBe(' M .vask/specs/SPEC.md')

  // A stage without documents has none to commit, and what lies in the folder is the user's.
  const validation = { project, stage: project.stages[8]!, checkout: shop.checkout }
  await enterStage(validation)
  shop.write('notes.txt', 'half written')
  // `stages[8]` is stage 9, as the numbers begin at 1.
  expect(must(await retry(id, 9))).toMatchObject({ error: null, commits: 0 })

  expect(await retry(id, 99)).toMatchObject({
    error: { code: 'not_found', message: 'This project has no such stage.' },
  })
  // From here on the project has no checkout: `retry` refuses, while `state` still answers with
  // its defaults.
  setRepositories({ ...shop.repositories, findCheckout: async () => null })
  expect(await retry(id, 1)).toMatchObject({ error: { code: 'invalid_state' } })
  expect(must(await state(id, 1))).toMatchObject({ checkout: null, exists: false })
})

test('quick edits make one commit, in the workspace in which they were made', async () => {
  holdWorkspace('home')
  const commits: (string | null)[] = []
  // The workspace is read when the commit runs, not when it is planned.
  const commit = (name: string) => async () => void commits.push(`${name} in ${activeWorkspaceId()}`)
  commitLater('p1:3', commit('first'), 20)
  commitLater('p1:3', commit('second'), 20)
  // A minute is longer than the test takes, so only `commitNow` can set this one off.
  commitLater('p1:4', commit('other'), 60_000)
  holdWorkspace('elsewhere')
  await vi.waitFor(() => expect(commits).toEqual(['second in home']))
  await commitNow('p1:4')
  // The second call finds nothing waiting, and must not commit again.
  await commitNow('p1:4')
  expect(commits).toEqual(['second in home', 'other in home'])
})
