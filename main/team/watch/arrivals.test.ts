/*
 * Runs the watcher for approved work against a real git project and test services, with the clock
 * moved by hand. One helper brings a stage to approval without merging it; the other starts the
 * watchers and returns a step that moves time on and reports how many commits are unpushed. The
 * tests then begin from a failed push and from a merge that was never tried.
 */
import { renameSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { shell } from '../../core/shell'
import { commitFiles, mergeStage, state } from '../../git'
import { gitProject } from '../../git/for-tests'
import {
  approveStage,
  createProject,
  getProject,
  listProjects,
  observeStages,
  patchRun,
  startRun,
} from '../../session'
import { must, testServices } from '../../session/for-tests'
import { resolve } from '../../session/workspace/access'
import { registerStages } from '../../stages'
import { watchArrivals } from './arrivals'
import { startBeat } from './beat'
import { watchStages } from './stages'

const SPEC = '.vask/specs/SPEC.md'

/** Stage 01 is approved, and its work on its branch alone. */
async function approvedShop() {
  await testServices()
  must(await resolve())
  const shop = gitProject()
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const { id } = must(await createProject({ name: 'Shop', premise: 'Sell things', source }))
  // Reads the project anew at each call, so that a merge after the approval gets the stage as it
  // is then, not as it was at the commit.
  const target = async () => {
    const project = must(await getProject(id))
    return { project, stage: project.stages[0]!, checkout: shop.checkout }
  }
  await commitFiles(await target(), { subject: 'docs: the spec' }, [{ path: SPEC, content: 'a spec\n' }])
  const run = must(await startRun(id, 1, { trigger: 'user' }))
  must(await patchRun(run.id, { status: 'running' }))
  must(await patchRun(run.id, { status: 'needs_review' }))
  must(await approveStage(id, 1, {}))
  return { shop, id, target }
}

/** The application after its start. Gives the step that lets some time pass, and looks how much waits then. */
async function start(id: string) {
  // This has to come before startBeat, whose interval would otherwise run in real time. setTimeout
  // stays real, so polling still works.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'], now: Date.now() })
  onTestFinished(() => {
    vi.useRealTimers()
    observeStages(null)
  })
  watchStages()
  must(await listProjects())
  watchArrivals()
  startBeat()
  return async () => {
    // Ten beats of one second: the first look, due after 8 seconds, falls into the first step.
    await vi.advanceTimersByTimeAsync(10_000)
    return must(await state(id, 1)).unpushed
  }
}

test('what was approved without a network is pushed as soon as the line is back', async () => {
  const { shop, id, target } = await approvedShop()
  const away = `${shop.remote.path}-away`
  renameSync(shop.remote.path, away)
  // The merge is made locally and only the push fails, which leaves commits waiting.
  expect(await mergeStage(await target())).toMatch(/^Couldn’t push main: /)
  const isOnline = vi.spyOn(shell().system, 'isOnline').mockReturnValue(false)
  const pass = await start(id)
  // The remote is back before the first look, so from here only the mocked isOnline holds the push
  // back.
  renameSync(away, shop.remote.path)
  expect(await pass()).toBeGreaterThan(0)
  isOnline.mockReturnValue(true)
  // The look at 8 seconds found no network and planned the next for 3 seconds later, at 11, which
  // lies in the second step. Git works in real time, so the result may show only some steps later.
  await expect.poll(pass, { timeout: 10_000 }).toBe(0)
  expect(must(await state(id, 1))).toMatchObject({ merged: true, error: null })
  expect(shop.remote.at('main', SPEC)).toBe('a spec')
})

test('what the application had no time to merge arrives after the next start, though nobody opens the stage', async () => {
  const { shop, id } = await approvedShop()
  registerStages()
  const pass = await start(id)
  // Starting the watchers merges nothing by itself; no time has passed yet, so no look was due.
  expect(must(await state(id, 1)).merged).toBe(false)
  const arrived = async () => {
    await pass()
    return must(await state(id, 1)).merged
  }
  // Nothing here calls mergeStage, so the merge can come only from the watcher's look. The push is
  // awaited separately below, since merged says nothing about the remote.
  await expect.poll(arrived, { timeout: 10_000 }).toBe(true)
  await expect.poll(pass, { timeout: 10_000 }).toBe(0)
  expect(shop.remote.at('main', SPEC)).toBe('a spec')
})
