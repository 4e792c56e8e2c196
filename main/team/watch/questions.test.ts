// A stage at work on this computer, and a user who has left it alone.

import { expect, onTestFinished, test, vi } from 'vitest'
import { STANDARD } from '../../../services/pipeline/template-store'
import { newFailure } from '../../core/result'
import { registerStage } from '../../pipeline'
import { getProject, listProjects, observeStages } from '../../session'
import { must } from '../../session/for-tests'
import { claim } from '../../stages/common/drive'
import { workNow } from '../../stages/common/record'
import { closeFailedRun } from '../../stages/common/runs'
import { type Job, start } from '../../stages/common/work'
import { stage02 } from '../../stages/definition/features/operations'
import { stage01 } from '../../stages/definition/premise/operations'
import { stage03 } from '../../stages/design/identity/operations'
import { testStages } from '../../stages/for-tests'
import { onHeldUp } from '../../stages/starters'
import { autopilot } from '../../stages/test-deploy/autopilot/autopilot'
import { failedShop } from '../../stages/test-deploy/diagnosis/for-tests'
import { stage08 } from '../../stages/test-deploy/operations'
import { store } from '../../stages/test-deploy/store'
import { registerNotices } from '../notices'
import { report } from '../people/presence'
import type { InboxItem } from '../records'
import { lookAtQuestions, tellHeldUp } from './questions'
import { watchStages } from './stages'

test('what an agent asks is told when nobody looks at the stage, each question once', async () => {
  const t = await testStages()
  registerNotices()
  registerStage('premise', stage01)
  onTestFinished(() => observeStages(null))
  watchStages()
  // The list has to come after `watchStages`, whose observer puts the projects where
  // `lookAtQuestions` finds them. Without it, the looks would go over nothing.
  must(await listProjects())
  const window = t.shell.windows.create()
  // Whoever looks at this stage of another project hasn't seen it here.
  const show = (projectId: string) => report({ projectId, stageNumber: 1 })
  onTestFinished(() => report(null))
  await show('prj_another123')
  // A look is noted by project and stage: the number comes from this address, the project from
  // `show`. Here that gives "prj_another123 1", so the user still counts as away from stage 1 of
  // this project.
  Object.assign(window, { url: 'https://plovin.invalid/index.html#/pipeline/stage/1' })
  window.state.focused = true
  // A standstill is told at the second look that finds it unchanged. The third would bring out a
  // repetition.
  const look = async () => {
    for (let looks = 0; looks < 3; looks++) await lookAtQuestions()
    const inbox = (await t.shell.ask('notifications:get-inbox')) as InboxItem[]
    return inbox.map(({ title, body }) => `${title}: ${body}`)
  }
  const atRest = () => expect.poll(() => stage01.peek(t.id)?.working).toBeNull()

  t.planTurn(/vask:start/, [{ say: 'Who comes first?' }])
  must(await stage01.start(t.id))
  expect(await look()).toEqual([])
  await atRest()
  const asked = 'Stage 01 is waiting on you — Premise / Need: It goes on after your answers.'
  expect(await look()).toEqual([asked])
  expect(await look()).toEqual([asked])

  t.planTurn(/My answers/, [{ say: 'By when?' }])
  must(await stage01.answer(t.id, [{ id: 'q1', question: 'Who comes first?', answer: 'Small clubs' }]))
  // Both questions have the same title and body. It takes a look while the agent is at work again
  // to clear the remembered standstill, or the second question could pass for the first.
  expect(await look()).toEqual([asked])
  // It was told as `waiting_on_you`. Once the stage works again, `settleWaits` ends the wait, but
  // the entry stays in the inbox.
  expect((await t.shell.ask('notifications:get-inbox')) as InboxItem[]).toMatchObject([{ kind: 'pipeline' }])
  await atRest()
  // Now the look is noted for this very stage, less than `AWAY_MS` ago, so the second question
  // adds no entry.
  await show(t.id)
  expect(await look()).toEqual([asked])
})

async function watchedShop() {
  const t = await failedShop()
  registerNotices()
  registerStage('deploy_test', stage08)
  onTestFinished(() => observeStages(null))
  watchStages()
  return t
}

test('a deployment that has failed is told of once its agent couldn’t mend it, and not before', async () => {
  const t = await watchedShop()
  const { record } = t
  // Looks first and lists afterwards, so a failure could be told from either side. The first call
  // finds no known projects yet and only fills them.
  const titles = async () => {
    await lookAtQuestions()
    must(await listProjects())
    const inbox = (await t.shell.ask('notifications:get-inbox')) as InboxItem[]
    return inbox.map(({ title }) => title)
  }
  expect(await titles()).toEqual([])
  // The second step hangs, which keeps the agent at work on the repair until `stopAutoFix`.
  t.planTurn(/A test deployment of “Shop” failed/, [{ say: 'Hm.' }, { hang: true }])
  const task = {
    async run(job: Job) {
      const { run } = await claim(record, job, () => false, {})
      // Read in the middle of the run, so that the watcher sees the stage running. This is where
      // the “started” notice comes from.
      await titles()
      await closeFailedRun(store, record, run, newFailure('deploy_failed', 'It crashed.'))
    },
    failed: async () => {},
    ended: () => autopilot(record),
  }
  must(start(store, record, { ...workNow('Deploying…'), step: null }, task))
  await vi.waitFor(() => expect(record.diagnosis?.trail).toContain('Hm.'))
  const begun = 'Stage 08 started — Deploy to test environment'
  // The run is closed as failed by now, but the stage is still at work, so `isAtWork` holds the
  // failure back.
  expect(await titles()).toEqual([begun])
  must(await stage08.stopAutoFix(t.id))
  await expect.poll(titles).toEqual(['Stage 08 failed — Deploy to test environment', begun])
})

test('a failure that is read while the work on it still comes to its end is told of right after that', async () => {
  const t = await watchedShop()
  const { record } = t
  must(await listProjects())
  const task = {
    async run(job: Job) {
      const { run } = await claim(record, job, () => false, {})
      must(await listProjects())
      await lookAtQuestions()
      await closeFailedRun(store, record, run, newFailure('deploy_failed', 'It crashed.'))
      // This look already notes the new status. Afterwards only the end of the work is left as a
      // change that makes `followStage` read the project again.
      await lookAtQuestions()
      // Both reads show the failure while `working` is still set, so neither may count as the
      // news.
      must(await listProjects())
      must(await getProject(t.id))
    },
    failed: async () => {},
  }
  must(start(store, record, { ...workNow('Deploying…'), step: null }, task))
  await expect.poll(() => record.working).toBeNull()
  // Nobody lists the projects again for minutes.
  const titles = async () => {
    // Unlike in the test before, nothing is listed here: the notice has to come from the reread
    // that a look sets off. Nobody awaits that one, hence the polling.
    await lookAtQuestions()
    return ((await t.shell.ask('notifications:get-inbox')) as InboxItem[]).map(({ title }) => title)
  }
  await expect.poll(titles).toContain('Stage 08 failed — Deploy to test environment')
})

const HELD = JSON.stringify({
  apiVersion: 'plovin/v1',
  spec: {
    kind: 'linear',
    stages: STANDARD.map(stage => {
      // Stage 02 passes its gate by itself, and stage 03 then needs a brand kit that only a person
      // can give.
      if (stage.kind === 'features') return { ...stage, gate: 'auto' }
      return stage.kind === 'visual_identity' ? { ...stage, mode: 'brand_kit' } : stage
    }),
  },
})

test('what an automatic gate has led to, and can’t begin without a person, is told', async () => {
  const t = await testStages({ upTo: 'features', pipelineFile: { content: HELD } })
  registerNotices()
  registerStage('features', stage02)
  registerStage('visual_identity', stage03)
  // No looks or lists are needed here, since `tellHeldUp` is called directly and reads the project
  // itself.
  onHeldUp(tellHeldUp)
  onTestFinished(() => onHeldUp(() => {}))
  must(await stage02.generate(t.id, {}))
  await expect
    .poll(async () => (await t.shell.ask('notifications:get-inbox')) as InboxItem[])
    .toMatchObject([
      {
        title: 'Stage 03 is waiting on you — Visual identity',
        body: 'It begins after your brand kit.',
        open: { type: 'stage', projectName: 'Shop', stageNumber: 3 },
      },
    ])
})
