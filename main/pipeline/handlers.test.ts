/*
 * Checks the pipeline channels from the screen's side: a test registers the handlers with
 * testScreens, asks by channel name and compares what comes back. Where success is expected, must
 * takes the data out of the result, while refusals are compared with their error still in place.
 * Runs are started through the session, since stage 1 has no driver here to start it. The last
 * test hands in a driver that only records, and reads the shared log of its calls to see what
 * reached it and in which order.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Result } from '../core/result'
import { workInFlight } from '../core/work-guard'
import { deleteProject, startRun } from '../session'
import { must } from '../session/for-tests'
import type { Stage04View } from '../stages/design/screen-flow/records'
import { shop, testScreens } from './for-tests'
import { registerPipelineHandlers } from './handlers'
import { onPipelineChange } from './pipeline-changes'
import { registerStage, type StageDriver } from './stage-drivers'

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
  for (const [address, facts] of [
    [
      'git@github.com:acme/notes.git',
      { repository: 'acme/notes', repositoryUrl: 'https://github.com/acme/notes' },
    ],
    [
      'https://git.example.com/acme/blog',
      { repository: 'acme/blog', repositoryUrl: 'https://git.example.com/acme/blog' },
    ],
  ] as const) {
    expect(must(await ask('pipeline:move-project', imported.id, address)).facts).toMatchObject(facts)
  }
  // Refused are an empty address, one with a space, one that git would read as an option because
  // of its dashes, and a bare path. The refusal is a result, not an exception.
  for (const wrong of ['', 'my blog', '--upload-pack=sh', '/etc']) {
    expect(await ask('pipeline:move-project', imported.id, wrong)).toMatchObject({ ok: false })
  }

  expect(must(await ask('pipeline:pause-project', id)).paused).toBe(true)
  expect(must(await ask('pipeline:resume-project', id)).paused).toBe(false)
  expect(must(await ask('pipeline:list-repositories', 'blog'))).toMatchObject([{ name: 'acme/blog' }])

  expect(must(await ask('pipeline:delete-project', id))).toBeNull()
  expect(await ask('pipeline:get-project', id)).toMatchObject({ error: { code: 'not_found' } })
  // The length of an array counts for toMatchObject, so this also shows that the deleted project
  // has left the list.
  expect(must(await ask('pipeline:list-projects'))).toMatchObject([{ name: 'Blog' }])
})

test('a stage’s runs are canceled and listed, and one without a driver isn’t started', async () => {
  const { ask } = await testScreens(registerPipelineHandlers)
  const { id } = await shop(ask)
  const first = must(await startRun(id, 1, { trigger: 'user' }))
  expect(must(await ask('pipeline:cancel-run', first.id)).status).toBe('canceled')
  // No driver is registered in this test, so the stage can't begin, and the next check shows that
  // no run was left behind.
  expect(await ask('pipeline:start-stage', id, 5)).toMatchObject({
    error: { code: 'open_stage', message: 'Open the stage to start it.' },
  })
  expect(must(await ask('pipeline:list-stage-runs', id, 5, null))).toEqual([])
  const second = must(await startRun(id, 1, { trigger: 'user' }))
  // Index 0 is stage 1. Its current run is the second one, though the canceled run stays in the
  // stage's list, ahead of it.
  expect(must(await ask('pipeline:get-stages', id))[0]).toMatchObject({ currentRunId: second.id })
  expect(must(await ask('pipeline:list-stage-runs', id, 1, null)).map(run => run.id)).toEqual([
    first.id,
    second.id,
  ])
  // Asking for the second run's status leaves the canceled run out. A null cursor means that there
  // is no further page.
  expect(must(await ask('pipeline:list-runs', { projectId: id, status: [second.status] }))).toMatchObject({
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
  // Runs even when an expectation has failed, so that the mock doesn't go on listening after this
  // test.
  onTestFinished(() => onPipelineChange(() => {}))
  const plan = must(await ask('pipeline:get-template-switch', id, templateId ?? ''))
  const apply = (version: number) => ask('pipeline:apply-template-switch', id, templateId ?? '', version)
  // The version has to be the one that the plan was made for. One higher is refused, and a refused
  // change must not set off the comparison.
  expect(await apply(plan.toVersion + 1)).toMatchObject({ error: { code: 'template_changed' } })
  expect(changed).not.toHaveBeenCalled()
  must(await apply(plan.toVersion))
  // Exactly one call, with the project's id as its only argument.
  expect(changed.mock.calls).toEqual([[id]])
})

test('a driver that has handed itself in answers for its stage, works under guard and is stopped at the end', async () => {
  const calls: [string, ...unknown[]][] = []
  // The handlers hand the driver's answer on without reading it, so any recognizable object will
  // do as a view.
  const view = { ok: true, data: 'view' } as unknown as Result<Stage04View>
  const operation =
    (name: string) =>
    (...args: unknown[]) => {
      calls.push([name, ...args])
      return view
    }
  // Does nothing until onState puts the real listener here. After that, calling it acts as the
  // driver reporting a new state.
  let show = (_: Stage04View) => {}
  const driver: StageDriver<'screen_flow'> = {
    state: operation('state'),
    generate: operation('generate'),
    retry: operation('retry'),
    approve: operation('approve'),
    sync: operation('sync'),
    open: () => ({ ok: true, data: null }),
    thumbnails: () => ({ ok: true, data: {} }),
    cancel: id => void calls.push(['cancel', id]),
    // Logs the window's id instead of the window, which keeps the log easy to compare.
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
    peek: () => null,
    halt: async id => void calls.push(['halt', id]),
    forget: id => void calls.push(['forget', id]),
    leave: () => void calls.push(['leave']),
  }
  const { ask, shell, pushed } = await testScreens(registerPipelineHandlers, () =>
    registerStage('screen_flow', driver),
  )
  // The screen may send a value of another type. The 1 has to reach the driver as true, as the log
  // below shows.
  expect(await ask('pipeline:stage04-state', 'prj_1', 1 as unknown as boolean)).toEqual(view)
  await ask('pipeline:stage04-approve', 'prj_1', true, 'mark')
  await ask('pipeline:stage04-import', 'prj_1', { toolId: 'figma', link: 'x' })
  expect(await ask('pipeline:stage04-cancel', 'prj_1')).toBeUndefined()
  await ask('pipeline:stage04-pick-pen')
  // Compares the whole log, so a call too many would fail as well. The 1 after pickPen is the id
  // of the window, which the screen didn't send.
  expect(calls).toEqual([
    ['state', 'prj_1', true],
    ['approve', 'prj_1', true, 'mark'],
    ['import', 'prj_1', { toolId: 'figma', link: 'x' }],
    ['cancel', 'prj_1'],
    ['pickPen', 1],
  ])
  const shown = { projectId: 'prj_1' } as Stage04View
  show(shown)
  expect(pushed('pipeline:stage04-event')).toEqual([shown])
  // The work guard gets this entry from the driver's running(), without the driver having to
  // report to it.
  expect(workInFlight()).toMatchObject([{ stage: 4, activity: 'Drawing' }])
  const { id } = await shop(ask)
  // As by a try before, whose answer got lost.
  must(await deleteProject(id))
  // Deleting again must succeed although the project is already gone, and must still halt the
  // stage's work.
  must(await ask('pipeline:delete-project', id))
  expect(calls.at(-1)?.[0]).toBe('halt')
  // Quitting sets off will-quit, where the handlers cancel the work of the stages.
  shell.app.quit()
  expect(calls.at(-1)).toEqual(['cancelAll'])
})
