/*
 * Tests the project calls against two services. The first three tests use a scripted one that
 * knows two paths and answers 404 to all others, the last one uses the service that `testServices`
 * starts. State that is kept between calls matters here: the modes read from a template, the
 * iteration last seen in a project, the listeners and the observer. Listeners and the observer
 * would outlive their test, so they are taken away in `onTestFinished`.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { must, strangeService, testServices } from '../for-tests'
import type { Project, Stage } from '../records'
import { approvePhase, createPhases, createTask, listPhases, updateTask } from './build-plan'
import { createBacklogItem, listBacklog, listIterations, startIteration } from './iterations'
import { observeStages, type StageObservation } from './observations'
import { onIterationChange } from './project-results'
import {
  applyTemplateSync,
  createProject,
  getProject,
  getStages,
  getTemplateSwitch,
  getTemplateSync,
  listProjects,
  pauseProject,
} from './projects'

const stage = (kind: Stage['kind'], mode?: Stage['mode']) => ({ kind, ...(mode !== undefined && { mode }) })

/** A service that doesn't send the stages' modes yet, and knows no loops. */
async function olderService() {
  const project = {
    id: 'prj_old',
    templateId: 'tpl_1',
    iteration: 1,
    stages: [stage('premise'), stage('screen_flow'), stage('screen_flow'), stage('testing', null)],
  }
  const template = {
    id: 'tpl_1',
    stages: [
      { id: 'stg_1--landing', kind: 'premise' },
      { id: 'stg_2', kind: 'screen_flow', mode: 'single_page' },
      { id: 'stg_3--quick', kind: 'screen_flow' },
      { id: 'stg_4--quick', kind: 'testing' },
    ],
  }
  // Only the path counts, not the method. `project` is turned into JSON anew for each request, so
  // a test can change it between two calls.
  const asked = await strangeService(({ path }) => {
    const data = { '/projects/prj_old': project, '/templates/tpl_1': template }[path]
    return data
      ? { body: JSON.stringify({ data }) }
      : {
          status: 404,
          body: JSON.stringify({ error: { code: 'not_found', message: `Route ${path} not found` } }),
        }
  })
  return { project, reads: () => asked.filter(({ path }) => path === '/templates/tpl_1').length }
}

test('stages get their modes from the template, which is read once for all who ask', async () => {
  const { reads } = await olderService()
  // Only the clock is faked: timers go on in real time, so that requests can finish.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const [project] = await Promise.all([getProject('prj_old'), getProject('prj_old')])
  // In order: `landing` comes from the end of the template stage's id, `single_page` from its
  // `mode`. The second `screen_flow` gets null although its id ends in `--quick`, and `testing`
  // keeps the null that the project itself sent.
  expect(must(project).stages.map(({ mode }) => mode)).toEqual(['landing', 'single_page', null, null])
  expect(reads()).toBe(1)
  vi.setSystemTime(Date.now() + 61_000)
  await getProject('prj_old')
  expect(reads()).toBe(2)
})

test('what an older service can’t do is said in plain words or left out', async () => {
  await olderService()
  expect(await listIterations('prj_old')).toEqual({
    ok: false,
    error: { code: 'loop_unsupported', message: 'The Pipeline API doesn’t run loop pipelines yet.' },
  })
  expect(await getTemplateSwitch('prj_old', null)).toMatchObject({
    error: { code: 'template_switch_unsupported' },
  })
  // Both routes are missing. For reading, that means there is nothing to compare, so null.
  // Applying passes `not_found` on, because nothing was changed.
  expect(await getTemplateSync('prj_old')).toEqual({ ok: true, data: null })
  expect(await applyTemplateSync('prj_old', 2)).toMatchObject({ error: { code: 'not_found' } })
})

test('a new iteration is told once, to everybody', async () => {
  const { project } = await olderService()
  const told = vi.fn()
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const broken = onIterationChange(() => {
    throw new Error('No.')
  })
  const off = onIterationChange(told)
  onTestFinished(() => {
    broken()
    off()
    logged.mockRestore()
  })
  // The first 3 is only remembered, the second is no change, 4 is told, its repetition isn't, and
  // the lower 2 is ignored. The path stays `prj_old`, but the answer carries an id that no earlier
  // test has used: otherwise a remembered iteration 1 could make the first 3 a change.
  for (const iteration of [3, 3, 4, 4, 2]) {
    project.iteration = iteration
    project.id = 'prj_loop'
    must(await getProject('prj_old'))
  }
  expect(told.mock.calls).toEqual([['prj_loop', 4]])
})

test('a project, its build plan and its backlog go to the real service and back, seen by the observer', async () => {
  await testServices()
  const seen: StageObservation[] = []
  // Throws after noting each observation: the calls below have to succeed all the same.
  observeStages(observation => {
    seen.push(observation)
    throw new Error('The observer’s own trouble.')
  })
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => {
    observeStages(null)
    logged.mockRestore()
  })
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const { id }: Project = must(await createProject({ name: 'Shop', premise: 'Sell things', source }))
  expect(must(await pauseProject(id)).paused).toBe(true)
  expect(must(await listProjects())).toMatchObject([{ id, name: 'Shop' }])
  expect(must(await getStages(id))).toHaveLength(10)
  // Creating and pausing both answer with a project, hence `project` twice.
  expect(seen.map(({ kind }) => kind)).toEqual(['project', 'project', 'cards', 'stages'])

  const plan = { name: 'Cart', weeks: 1, features: ['Cart'], exitCriteria: [], risks: [] }
  const [phase] = must(await createPhases(id, { phases: [{ number: 1, ...plan }] }))
  const task = must(await createTask(phase!.id, { externalId: 'T1', name: 'Add', status: 'pending' }))
  must(await updateTask(task.id, { status: 'done', filesChanged: ['cart.ts'] }))
  must(await approvePhase(id, phase!.id))
  expect(must(await listPhases(id))).toMatchObject([{ status: 'merged', tasks: [{ status: 'done' }] }])

  must(await createBacklogItem(id, { title: '  Wish list ' }))
  expect(must(await listBacklog(id))).toMatchObject([{ title: 'Wish list', kind: 'feature' }])
  expect(must(await listIterations(id))).toEqual([])
  expect(await startIteration(id)).toMatchObject({ ok: false })
})
