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
import { watchArrivals } from './arrivals'
import { startBeat } from './beat'
import { watchStages } from './stages'

const SPEC = '.vask/specs/SPEC.md'

test('what was approved without a network is pushed as soon as the line is back', async () => {
  await testServices()
  must(await resolve())
  const shop = gitProject()
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const { id } = must(await createProject({ name: 'Shop', premise: 'Sell things', source }))
  const target = async () => {
    const project = must(await getProject(id))
    return { project, stage: project.stages[0]!, checkout: shop.checkout }
  }
  await commitFiles(await target(), { subject: 'docs: the spec' }, [{ path: SPEC, content: 'a spec\n' }])
  const away = `${shop.remote.path}-away`
  renameSync(shop.remote.path, away)
  const run = must(await startRun(id, 1, { trigger: 'user' }))
  must(await patchRun(run.id, { status: 'running' }))
  must(await patchRun(run.id, { status: 'needs_review' }))
  must(await approveStage(id, 1, {}))
  expect(await mergeStage(await target())).toMatch(/^Couldn’t push main: /)

  const isOnline = vi.spyOn(shell().system, 'isOnline').mockReturnValue(false)
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'], now: Date.now() })
  onTestFinished(() => {
    vi.useRealTimers()
    observeStages(null)
  })
  watchStages()
  must(await listProjects())
  watchArrivals()
  startBeat()
  const pass = async () => {
    await vi.advanceTimersByTimeAsync(10_000)
    return must(await state(id, 1)).unpushed
  }
  renameSync(away, shop.remote.path)
  expect(await pass()).toBeGreaterThan(0)
  isOnline.mockReturnValue(true)
  await expect.poll(pass, { timeout: 10_000 }).toBe(0)
  expect(must(await state(id, 1))).toMatchObject({ merged: true, error: null })
  expect(shop.remote.at('main', SPEC)).toBe('a spec')
})
