import { expect, onTestFinished, test, vi } from 'vitest'
import { answerUnbuiltChannels } from '../core/bridge/unbuilt'
import { workInFlight } from '../core/work-guard'
import { must } from '../session/testing'
import { registerPipelineHandlers } from './handlers'
import { onPipelineChange } from './pipeline-changes'
import { registerStageDriver, type StageDriver } from './stage-drivers'
import { shop, testScreens } from './testing'

test('a project is made, imported, renamed, paused, taken up again and deleted', async () => {
  const { ask } = await testScreens(registerPipelineHandlers)
  const { id, stages } = await shop(ask)
  expect(stages).toHaveLength(10)
  const imported = must(
    await ask('pipeline:create-project', {
      name: 'Blog',
      premise: 'Write things',
      template: 'standard',
      source: { mode: 'import', repositoryName: 'acme/blog', repositoryUrl: 'https://example.com/acme/blog' },
    }),
  )
  expect(must(await ask('pipeline:update-project', imported.id, { branch: 'trunk' })).facts).toMatchObject({
    repository: 'acme/blog',
    branch: 'trunk',
  })

  expect(must(await ask('pipeline:pause-project', id)).paused).toBe(true)
  expect(await ask('pipeline:start-stage', id, 1)).toMatchObject({ error: { code: 'invalid_state' } })
  expect(must(await ask('pipeline:resume-project', id)).paused).toBe(false)
  expect(must(await ask('pipeline:list-repositories', 'blog'))).toMatchObject([{ name: 'acme/blog' }])

  expect(must(await ask('pipeline:delete-project', id))).toBeNull()
  expect(await ask('pipeline:get-project', id)).toMatchObject({ error: { code: 'not_found' } })
  expect(must(await ask('pipeline:list-projects'))).toMatchObject([{ name: 'Blog' }])
})

test('a stage’s runs are started, canceled and listed', async () => {
  const { ask } = await testScreens(registerPipelineHandlers)
  const { id } = await shop(ask)
  const first = must(await ask('pipeline:start-stage', id, 1))
  expect(must(await ask('pipeline:cancel-run', first.id)).status).toBe('canceled')
  const second = must(await ask('pipeline:start-stage', id, 1))
  expect(must(await ask('pipeline:get-stages', id))[0]).toMatchObject({
    status: 'queued',
    currentRunId: second.id,
  })
  expect(must(await ask('pipeline:list-stage-runs', id, 1, null)).map(run => run.id)).toEqual([
    first.id,
    second.id,
  ])
  expect(must(await ask('pipeline:list-runs', { projectId: id, status: ['queued'] }))).toMatchObject({
    runs: [{ id: second.id }],
    nextCursor: null,
  })
  expect(must(await ask('pipeline:get-run-logs', second.id))).toEqual({ lines: [], truncated: false })
})

test('the pipeline file is compared after a project’s pipeline has changed, and only then', async () => {
  const { ask } = await testScreens(registerPipelineHandlers)
  const { id, templateId } = await shop(ask)
  const changed = vi.fn()
  onPipelineChange(changed)
  onTestFinished(() => onPipelineChange(() => {}))
  const plan = must(await ask('pipeline:get-template-switch', id, templateId ?? ''))
  const apply = (version: number) => ask('pipeline:apply-template-switch', id, templateId ?? '', version)
  expect(await apply(plan.toVersion + 1)).toMatchObject({ error: { code: 'template_changed' } })
  expect(changed).not.toHaveBeenCalled()
  must(await apply(plan.toVersion))
  expect(changed.mock.calls).toEqual([[id]])
})

test('a driver that has handed itself in answers for its stage, works under guard and is stopped at the end', async () => {
  const calls: [string, ...unknown[]][] = []
  const view = { ok: true, data: 'view' } as const
  const operation =
    (name: string) =>
    (...args: unknown[]) => {
      calls.push([name, ...args])
      return view
    }
  let show = (_: unknown) => {}
  const driver: StageDriver<'stage04'> = {
    state: operation('state'),
    generate: operation('generate'),
    retry: operation('retry'),
    approve: operation('approve'),
    sync: operation('sync'),
    open: () => ({ ok: true, data: null }),
    thumbnails: () => ({ ok: true, data: {} }),
    cancel: id => void calls.push(['cancel', id]),
    pickPen: over => {
      calls.push(['pickPen', over.id])
      return { ok: true, data: null }
    },
    import: operation('import'),
    onState: listener => {
      show = listener
    },
    running: () => [{ projectId: 'prj_1', project: 'Shop', stage: 4, activity: 'Drawing' }],
    cancelAll: () => void calls.push(['cancelAll']),
  }
  const { ask, shell, pushed } = await testScreens(
    registerPipelineHandlers,
    () => registerStageDriver('stage04', driver),
    answerUnbuiltChannels,
  )
  expect(await ask('pipeline:stage04-state', 'prj_1', 1 as unknown as boolean)).toEqual(view)
  await ask('pipeline:stage04-approve', 'prj_1', 1 as unknown as boolean)
  await ask('pipeline:stage04-import', 'prj_1', { link: 'x' })
  expect(await ask('pipeline:stage04-cancel', 'prj_1')).toBeUndefined()
  await ask('pipeline:stage04-pick-pen')
  expect(calls).toEqual([
    ['state', 'prj_1', true],
    ['approve', 'prj_1', false],
    ['import', 'prj_1', { link: 'x' }],
    ['cancel', 'prj_1'],
    ['pickPen', 1],
  ])
  show('a new view')
  expect(pushed('pipeline:stage04-event')).toEqual(['a new view'])
  expect(workInFlight()).toMatchObject([{ stage: 4, activity: 'Drawing' }])
  expect(await ask('pipeline:stage05-state', 'prj_1')).toMatchObject({ error: { code: 'not_available' } })
  shell.app.quit()
  expect(calls.at(-1)).toEqual(['cancelAll'])
})
