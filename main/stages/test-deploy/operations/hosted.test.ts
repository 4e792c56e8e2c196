// Deployments that a hosting service makes of the product, and previews of merged phases: told to the real services.

import { renameSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { STANDARD } from '../../../../services/pipeline/template-store'
import { startHostedMcp } from '../../../../test/doubles/hosted-mcp'
import { vercelAccount } from '../../../../test/doubles/hosted-mcp/vercel'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import type { Result } from '../../../core/result'
import { runDeployWorkflow } from '../../../deploy/github-actions/steps'
import {
  createDeployment,
  finishDeployment,
  listDeployments,
  rollback,
  updateStep,
} from '../../../deploy/service'
import { STEP_FUNCTIONS } from '../../../deploy/step-functions'
import { StepError } from '../../../deploy/steps/errors'
import { buildOnVercel } from '../../../deploy/vercel/build'
import { writeSealed } from '../../../integrations'
import { registerStage, type StageDriver } from '../../../pipeline'
import { moveProject } from '../../../pipeline/operations'
import { call, getProject, listPhases, listStageRuns } from '../../../session'
import { must } from '../../../session/for-tests'
import type { StageKind } from '../../../session/records'
import { isIdle } from '../../common/work'
import { type StagesInput, testStages } from '../../for-tests'
import { startApplication } from '../../whole-applications'
import { failedShop } from '../diagnosis/for-tests'
import { drive } from '../drive/drive'
import { store } from '../store'
import { stage08 } from '.'
import { autoStart } from './control'

/**
 * Copies the standard stages and changes just deploy_test, which gets the given tools and a gate
 * that waits for approval. `more` is spread before `stages`, so it can turn the pipeline into a
 * loop but can't replace the stages.
 */
const withTools = (tools: string[], more: object = { kind: 'linear' }): StagesInput => ({
  pipelineFile: {
    content: JSON.stringify({
      apiVersion: 'plovin/v1',
      spec: {
        ...more,
        stages: STANDARD.map(stage =>
          stage.kind === 'deploy_test' ? { ...stage, tools, gate: 'approval' } : stage,
        ),
      },
    }),
  },
})

/**
 * Operations answer while their work still goes on in the background. So this first fails on a
 * refused answer, then waits until the record is idle, and reads the state from the record instead
 * of from the answer, which would show a deployment half done.
 */
async function after(id: string, answer: Promise<Result<unknown>>) {
  must(await answer)
  const record = must(await store.recordOf(id))
  expect(await isIdle(record, PATIENCE_MS)).toBe(true)
  return must(store.reply(record))
}

/**
 * Shortens the waits of the real Vercel build and workflow code: what they count as a second takes
 * one millisecond.
 */
const soon = { secondMs: 1 }

/** The smoke test itself needs addresses that the whole world can reach. */
async function vercelShop(upTo: StageKind, more?: object, teams: string[] = []) {
  const t = await testStages({ upTo, ...withTools(['vercel'], more) })
  const account = vercelAccount(...teams)
  const server = await startHostedMcp({ log: join(t.folder, 'vercel.jsonl'), tools: account.tools })
  onTestFinished(() => server.close())
  const settings = { PLOVIN_VERCEL_MCP_URL: server.url }
  // The same settings are returned as `addresses`, so that a second application can be pointed at
  // this account.
  t.settings(settings)
  // Tokens that the server has issued itself stand for a finished sign-in, so the stage finds
  // Vercel connected.
  await writeSealed('vercel', 'oauth', { tokens: server.issueTokens() })
  // The real build still runs against the account, just faster. The smoke test is replaced
  // altogether and passes by default. A test that wants a failure rejects it once, and the next
  // attempt passes again.
  vi.spyOn(STEP_FUNCTIONS.vercel, 'vercel_deploy').mockImplementation(step => buildOnVercel(step, soon))
  const smoke = vi.spyOn(STEP_FUNCTIONS.vercel, 'smoke_test').mockResolvedValue({ detail: 'GET / → 200' })
  return { ...t, account, smoke, addresses: settings }
}

test('a build that lacked a variable is made again, and a way back that is cut off leads to no other version', async () => {
  const t = await vercelShop('deploy_test')
  t.smoke.mockRejectedValueOnce(new Error('GET / answered 500'))
  const failed = await after(t.id, stage08.state(t.id))
  expect(failed).toMatchObject({ phase: 'failed', error: null, retryFrom: 'smoke_test' })
  const changed = must(await stage08.saveSetup(t.id, { env: { API_URL: 'https://api.example.com' } }))
  // New variables need a new build, so the retry moves from smoke_test back to vercel_project.
  // Testing dpl_1 again would show a build without API_URL.
  expect(changed.retryFrom).toBe('vercel_project')
  const live = await after(t.id, stage08.retry(t.id))
  // The failed attempt made dpl_1, and the retry built dpl_2.
  expect(live).toMatchObject({ phase: 'live', environment: { url: 'https://dpl_2.vercel.example' } })
  expect(t.account.projects[0]?.variables).toEqual({ API_URL: 'https://api.example.com' })

  // This push leads to dpl_3, a newer version from which there is a way back to dpl_2.
  t.seed.commit('index.html', 'broken')
  t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  const { rollbackTarget } = await after(t.id, stage08.start(t.id))
  // The application ends right behind the service's answer.
  must(await rollback(t.id, 'test', rollbackTarget!.deploymentId))
  // The rollback was created in the service directly, so nothing in this application carries it
  // out. The stage has to find it and call it interrupted.
  expect(must(await stage08.state(t.id, true)).phase).toBe('interrupted')
  const back = {
    phase: 'live',
    deployment: { rollbackTo: live.deployment?.version },
    // As it was built then.
    environment: { url: 'https://dpl_2.vercel.example' },
  }
  // Resuming needs no build: the version and the address are those of dpl_2.
  expect(await after(t.id, stage08.resume(t.id))).toMatchObject(back)

  t.seed.commit('index.html', 'mended')
  t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  const mended = await after(t.id, stage08.start(t.id))
  // Not wrapped in `after`, because the live version and the failing smoke test below must be set
  // while this rollback is still under way.
  must(await stage08.rollback(t.id, mended.rollbackTarget!.deploymentId))
  // Only now it is known what visitors see.
  const record = must(await store.recordOf(t.id))
  // The live version is now the very one that the rollback leads to. The retry must keep that
  // target and not look for another one.
  record.live = { version: live.deployment!.version }
  t.smoke.mockRejectedValueOnce(new Error('GET / answered 500'))
  expect(await after(t.id, stage08.state(t.id))).toMatchObject({ phase: 'failed' })
  expect(await after(t.id, stage08.retry(t.id))).toMatchObject(back)
  // dpl_1 lacked the variable, dpl_2 had it, dpl_3 was broken and dpl_4 mended. Neither rollback
  // added a deployment.
  expect(t.account.deployments).toHaveLength(4)

  // Whoever changes the variables wants a build that knows them.
  const again = await after(t.id, stage08.start(t.id))
  t.smoke.mockRejectedValueOnce(new Error('GET / answered 500'))
  await after(t.id, stage08.rollback(t.id, again.rollbackTarget!.deploymentId))
  // Here the retry of a rollback does build. The start before it made dpl_5 and the rollback none,
  // so the new variables arrive with dpl_6 instead of the old dpl_2.
  must(await stage08.saveSetup(t.id, { env: { API_URL: 'https://api2.example.com' } }))
  expect(await after(t.id, stage08.retry(t.id))).toMatchObject({
    phase: 'live',
    environment: { url: 'https://dpl_6.vercel.example' },
  })
})

test('a repository that is called otherwise by now stays with its project on Vercel', async () => {
  const t = await vercelShop('deploy_test')
  await after(t.id, stage08.state(t.id))
  const [before] = t.account.projects
  const moved = join(t.folder, 'renamed-shop.git')
  // The bare repository is renamed on disk and the project told its new address. The seed's own
  // remote still has the old path, so nothing can be pushed from it after this.
  renameSync(t.seed.git('remote', 'get-url', 'origin'), moved)
  must(await moveProject(t.id, `file://${moved}`))
  const live = await after(t.id, stage08.start(t.id))
  // The name suggested is that of the existing project, not one derived from renamed-shop.
  // Otherwise the second deployment would land in a second project.
  expect(live).toMatchObject({ phase: 'live', facts: { vercel: { suggestedProject: before?.name } } })
  expect(t.account.projects).toEqual([before])
  expect(t.account.deployments).toHaveLength(2)
})

test('with several teams on Vercel, nothing is deployed until one is chosen', async () => {
  // `undefined` lets the default of withTools apply, which is a linear pipeline.
  const t = await vercelShop('deploy_test', undefined, ['halden', 'ines'])
  expect(await after(t.id, stage08.state(t.id))).toMatchObject({ phase: 'setup', run: { status: 'queued' } })
  // An explicit start is refused as well, with a code that tells the missing setup from a failed
  // deployment.
  expect(await stage08.start(t.id)).toMatchObject({ error: { code: 'setup_required' } })
  // A preview that has waited for the setup, until testing was approved.
  const sha = t.seed.git('rev-parse', 'HEAD')
  must(await store.recordOf(t.id)).phaseRequest = { id: 'phase_1', number: 1, name: 'Cart', sha }
  must(await autoStart(t.id))
  // Prints a character that reverses the direction of text, then 13 characters a thousand times:
  // 13,000 in one line.
  t.smoke.mockImplementationOnce(async ({ add }) => {
    add(`\u202e${'a whole page '.repeat(1000)}`)
    return { detail: 'GET / → 200' }
  })
  const live = await after(t.id, stage08.saveSetup(t.id, { vercelTeam: 'team_ines' }))
  // Saving the team is enough to start. What runs is the stage's own deployment, with no phase,
  // although a preview was still requested.
  expect(live).toMatchObject({ phase: 'live', error: null, deployment: { phase: null } })
  const [printed] = must(await stage08.stepLog(t.id, 'smoke_test'))
  // The direction character is gone from the front, and the line is cut: 13 characters, 1,900 to
  // 2,000 more, and an ellipsis.
  expect(printed?.text).toMatch(/^a whole page .{1900,2000}…$/)
})

test('a merged phase is shown before testing, and everybody sees who deploys it', async () => {
  const t = await vercelShop('testing')
  const person = await t.colleague()
  // Stage 06 is the implementation, whose run lends its log to the preview. It is kept here to
  // prove at the end that the preview left that run as it was.
  const [before] = must(await listStageRuns(t.id, 6))
  expect(await stage08.start(t.id)).toMatchObject({ error: { message: 'Approve stage 07 · Testing first.' } })
  const record = must(await store.recordOf(t.id, { reload: true }))
  const sha = t.seed.git('rev-parse', 'HEAD')
  record.phaseRequest = { id: 'phase_1', number: 1, name: 'Cart', sha }
  // Holds the smoke test open until the test calls `finish`, so that a second application can look
  // at a deployment that is certainly still running.
  let finish: (() => void) | null = null
  t.smoke.mockImplementation(async () => {
    await new Promise<void>(resolve => {
      finish = resolve
    })
    return { detail: 'GET / → 200' }
  })
  must(drive(record, 'phase'))
  // `finish` is set once the smoke test has begun. Without this wait, the call further down could
  // come while it is still null.
  await vi.waitFor(() => expect(finish).not.toBeNull())
  const ben = await startApplication(t, { person, settings: t.addresses })
  // The colleague's application does none of the work, so `working` is null and `elsewhere` tells
  // that another computer is busy.
  expect(await ben.view('deploy_test', true)).toMatchObject({
    phase: 'running',
    working: null,
    elsewhere: { quietMs: expect.any(Number) },
    phaseDeploys: [{ phase: 1, state: 'running' }],
  })
  // Two computers must not carry out one deployment, so taking it over is refused while the first
  // is at work.
  await expect(ben.ask('deploy_test.resume', t.id)).rejects.toThrow('Another computer is deploying a preview')
  finish!()
  expect(await isIdle(record, PATIENCE_MS)).toBe(true)
  const preview = must(store.reply(record))
  // The preview is live with no run of its own, and the stage stays early, since testing is still
  // not approved.
  expect(preview).toMatchObject({
    phase: 'live',
    error: null,
    early: true,
    run: null,
    pendingPhase: null,
    phaseDeploys: [{ phase: 1, state: 'live', version: sha.slice(0, 7) }],
    gateReasons: [expect.stringContaining('previews of merged phases')],
  })
  expect(await ben.view('deploy_test', true)).toMatchObject({ phase: 'live', elsewhere: null })
  expect(must(await listStageRuns(t.id, 6))).toEqual([before])
  // Answers the save dialog that the download opens. The preview has no run in this stage, so its
  // lines are picked out of the implementation's run.
  t.shell.answers.push(join(t.folder, 'preview.log'))
  must(await stage08.downloadLogs(t.id))
})

test('the repository’s own workflow deploys the product', async () => {
  const t = await testStages({ upTo: 'deploy_test', github: true, ...withTools(['github_actions']) })
  vi.spyOn(STEP_FUNCTIONS.github_actions, 'github_actions_run').mockImplementation(step =>
    runDeployWorkflow(step, soon),
  )
  // The smoke test isn't replaced in this test, so the address needs a server that really answers.
  const site = createServer((_, answer) => answer.end('hello'))
  // Port 0 lets the system choose a free port, which is read back for the address below.
  await new Promise<void>(resolve => site.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void site.close())
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  const { repository } = t.github!
  // The workflow has to be on main and allow `workflow_dispatch`, or there is nothing that the
  // stage could dispatch.
  t.seed.commit('.github/workflows/deploy.yml', 'name: Deploy\non: workflow_dispatch\n')
  t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  // What the next dispatch leads to. The stage has to learn the address from this deployment, as
  // nothing else here tells it.
  repository.dispatches.push({ deployment: { environment: 'Test', url } })
  must(
    await call('PUT', '/integrations/github_actions', {
      connectionType: 'mcp',
      status: 'connected',
      config: {},
    }),
  )
  const live = await after(t.id, stage08.state(t.id, true))
  expect(live).toMatchObject({ phase: 'live', error: null, environment: { url } })
})

/** A failure after testing goes back to the code. */
const LOOP = {
  kind: 'loop',
  loop: {
    reentryStageId: 'features',
    phases: [
      {
        id: 'ship',
        name: 'Ship',
        stageIds: ['testing', 'deploy_test'],
        onFailure: { action: 'return', returnToStageId: 'implementation', maxAttempts: 2 },
      },
    ],
  },
}

test('in a loop, only what the code is to blame for goes back to it, as a task', async () => {
  const t = await vercelShop('deploy_test', LOOP)
  const away = new StepError('Vercel didn’t answer.', [], { toolId: 'vercel', unreachable: true })
  // Used up in this order: the first run meets the outage, the retry meets the 500.
  t.smoke.mockRejectedValueOnce(away).mockRejectedValueOnce(new Error('GET / answered 500'))
  const blocked = await after(t.id, stage08.state(t.id))
  // An outage says nothing about the code, so the stage keeps the failure as blocked and can be
  // retried.
  expect(blocked).toMatchObject({ phase: 'failed', run: { error: { code: 'deploy_blocked' } } })
  const failed = await after(t.id, stage08.retry(t.id))
  // The second failure is the code's. The project goes back, and this stage is locked until the
  // code arrives here again.
  expect(failed).toMatchObject({ phase: 'locked', error: null })
  // Index 5 is stage 06, the implementation that LOOP names as the place to return to. This is the
  // first of two attempts.
  expect(must(await getProject(t.id)).stages[5]).toMatchObject({
    status: 'queued',
    loopReturn: { attempts: 1 },
  })
  // One task for two failures: the outage left none.
  const fixes = must(await listPhases(t.id)).flatMap(({ tasks }) => tasks.map(({ name }) => name))
  expect(fixes).toEqual(['Fix: Smoke test failed: GET / answered 500'])
})

test('an hour without the pipeline service undoes no good build, and without the repository nothing old is deployed', async () => {
  const t = await vercelShop('deploy_test')
  // The service goes away during the smoke test and returns half a second later, so the good
  // result can't be reported at first.
  t.smoke.mockImplementationOnce(async () => {
    await t.stop()
    setTimeout(() => void t.start(), 500)
    return { detail: 'GET / → 200' }
  })
  expect(await after(t.id, stage08.state(t.id))).toMatchObject({
    phase: 'live',
    error: null,
    run: { status: 'done' },
  })
  const deployments = must(await listDeployments(t.id, 'test'))
  expect(deployments).toMatchObject([{ result: 'succeeded' }])
  // The result has reached the log of stage 08 too, although the service was away when the step
  // passed.
  expect((await t.log(8)).join()).toContain('"key":"smoke_test","status":"succeeded"')

  // Canceling what has passed only ends the waiting until everybody knows of it.
  const { fetch } = globalThis
  // Recognizes the one request that tells the service of the passed smoke test.
  const passes = (address: unknown, init?: RequestInit) =>
    String(address).endsWith('/steps/smoke_test') && String(init?.body).includes('succeeded')
  // Cancels just before that request goes out: the step has passed, but the service doesn't know
  // it yet. The cancel isn't awaited, so the request isn't held up by it.
  vi.stubGlobal('fetch', (address: string, init?: RequestInit) => {
    if (passes(address, init)) void stage08.cancel(t.id)
    return fetch(address, init)
  })
  expect(await after(t.id, stage08.start(t.id))).toMatchObject({ phase: 'live', run: { status: 'done' } })
  vi.unstubAllGlobals()
  // Puts the second deployment in front, newest first, so that the list can be compared as a whole
  // at the end.
  deployments.unshift(must(await listDeployments(t.id, 'test'))[0]!)

  // With the remote away, the newest code can't be fetched. It is put back once the stage is idle.
  renameSync(t.remote.path, `${t.remote.path}.away`)
  const refused = await after(t.id, stage08.start(t.id))
  renameSync(`${t.remote.path}.away`, t.remote.path)
  expect(refused.error).toMatch(/^Couldn’t fetch the newest code of ~\/Plovin\/shop: /)
  // The refused start has created no deployment, not even a failed one.
  expect(must(await listDeployments(t.id, 'test'))).toEqual(deployments)
})

test('a retry is for the failure that was shown, and a cancel waits for no other stage’s merge', async () => {
  const t = await failedShop({ step: 'build_image' })
  expect(must(await stage08.state(t.id)).retryFrom).toBe('build_image')
  const version = { imageTag: t.sha.slice(0, 7), commit: t.sha }
  // Made in the service directly, as a colleague's would be. It fails at the same step, so the
  // step alone can't tell the two failures apart.
  const theirs = must(await createDeployment(t.id, { environment: 'test', route: 'docker', ...version }))
  must(await updateStep(theirs.id, 'build_image', { status: 'failed', error: 'Theirs.' }))
  must(await finishDeployment(theirs.id, 'failed'))
  // This application has shown the older failure, so the retry is a conflict. Once the state has
  // shown theirs, the same call goes through.
  expect(await stage08.retry(t.id)).toMatchObject({ error: { code: 'conflict' } })
  expect(must(await stage08.state(t.id)).deployment?.id).toBe(theirs.id)
  expect((await after(t.id, stage08.retry(t.id))).deployment?.id).toBe(theirs.id)

  // The stage before this one is being merged, and that takes for ever.
  const mergeApproved = vi.fn(() => new Promise<never>(() => {}))
  // The driver of this stage serves as a base, with a merge that never settles in place of the
  // real one.
  const driver: Pick<StageDriver<'testing'>, 'mergeApproved'> = { ...store.driver, mergeApproved }
  registerStage('testing', driver as StageDriver<'testing'>)
  must(await stage08.start(t.id))
  // Canceling earlier might hit the start before it waits for the merge, and would prove nothing.
  await vi.waitFor(() => expect(mergeApproved).toHaveBeenCalled())
  must(await stage08.cancel(t.id))
  // The merge is still pending here, so becoming idle shows that the cancel let go of it.
  expect(await isIdle(t.record, PATIENCE_MS)).toBe(true)
})
