// Whole releases of a product that a service hosts, told to the real pipeline service.

import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startHostedMcp } from '../../../../../test/doubles/hosted-mcp'
import { vercelAccount } from '../../../../../test/doubles/hosted-mcp/vercel'
import { StepError } from '../../../../deploy/steps/errors'
import { writeSealed } from '../../../../integrations'
import { cancelRun, createArtifactVersion, getArtifacts, inDrive, listStageRuns } from '../../../../session'
import { must } from '../../../../session/for-tests'
import { cancel, deploy, redeploy, retry, rollback } from '../../operations/control'
import { approves } from '../../record/for-tests'
import { store } from '../../store'
import { RELEASE_STEPS } from '..'
import { buildRelease } from '../vercel/build'
import { hostedShop, soon } from './for-tests'

const HOSTNAME = 'shop.example.com'

/**
 * The release's own build step runs here against a local Vercel account, and the deployments'
 * addresses all lead to one small local site that answers 200. The smoke test is the mock from
 * hostedShop, so a test decides there how a release ends.
 */
async function shopOnVercel() {
  const t = await hostedShop('vercel')
  const account = vercelAccount()
  const server = await startHostedMcp({ log: join(t.folder, 'vercel.jsonl'), tools: account.tools })
  onTestFinished(() => server.close())
  t.settings({ PLOVIN_VERCEL_MCP_URL: server.url })
  await writeSealed('vercel', 'oauth', { tokens: server.issueTokens() })
  const site = createServer((_, response) => response.end())
  // Port 0 lets the system choose a free port, which `origin` can read only once the server
  // listens.
  await new Promise<void>(done => site.listen(0, '127.0.0.1', done))
  onTestFinished(() => void site.close())
  const origin = () => `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  // The same function as in production, but a second lasts 1 ms and the deployment's own address
  // is replaced.
  vi.spyOn(RELEASE_STEPS.vercel, 'vercel_deploy').mockImplementation(step =>
    buildRelease(step, { ...soon, origin }),
  )
  // The mark is read from a fresh view just before, so it belongs to the version that is offered
  // at that moment.
  const release = async () => {
    const { approves } = await t.view()
    must(await deploy(t.id, 'DEPLOY', null, approves?.mark))
    return t.rest()
  }
  return { ...t, account, release }
}

test('on Vercel, a version goes live, one that fails gives the name back, and a rollback builds nothing', async () => {
  const t = await shopOnVercel()
  const { account, release } = t
  expect(await release()).toMatchObject({ phase: 'live', error: null })
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_1' })

  // The build makes dpl_2 and the smoke test then fails once, so the name has to go back to dpl_1.
  // The retry gets the mock's usual answer and uses dpl_2 again, which is why there are still two
  // deployments.
  const two = await t.tested('2')
  t.smoke.mockRejectedValueOnce(new StepError('GET / answered 500'))
  expect(await release()).toMatchObject({ phase: 'failed', leftovers: [] })
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_1' })
  must(await retry(t.id))
  const live = await t.rest()
  expect(live).toMatchObject({ phase: 'live', production: { live: { version: two } } })
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_2' })
  expect(account.deployments).toHaveLength(2)

  // The way back points the name at dpl_1, which was kept, so the count stays at two.
  must(await rollback(t.id, live.production.previous?.deploymentId))
  expect(await t.rest()).toMatchObject({ production: { live: { version: t.version } } })
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_1' })
  expect(account.deployments).toHaveLength(2)

  // Somebody works on the next version already.
  const features = must(await getArtifacts(t.id)).find(({ fileName }) => fileName === 'PRODUCT.md')!
  must(await createArtifactVersion(features.id, { producedByRunId: null, content: '# Shop\n' }))
  const again = await t.view()
  // Unlike the rollback, a redeploy builds: the same version goes live as dpl_3.
  must(await redeploy(t.id, 'DEPLOY', null, again.redeploy?.deploymentId))
  expect(await t.rest()).toMatchObject({
    phase: 'live',
    error: null,
    run: { status: 'done' },
    production: { live: { version: t.version } },
  })
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_3' })
})

// The two halves differ in when the new code comes: during the smoke test of version 2, which is
// then put back, and after version 3 has gone live, which then stays.
test('new code that is approved while a release runs ends it, and leaves what is live already', async () => {
  const t = await shopOnVercel()
  const newCode = () => approves(t.id, 6)
  // Approving new code locks the release, so the stages between it and the test deployment need
  // approval again before another version can be tested.
  const next = async (content: string) => {
    for (const stage of [7, 8]) await approves(t.id, stage)
    return t.tested(content)
  }
  const shown = () => t.account.aliases[HOSTNAME]
  await t.release()
  await t.tested('2')
  // The step itself succeeds. What ends the release is the approval that came while it ran.
  t.smoke.mockImplementationOnce(async () => {
    await newCode()
    return { detail: 'GET / → 200' }
  })
  const ended = { phase: 'locked', error: null, leftovers: [] }
  expect(await t.release()).toMatchObject({ ...ended, production: { live: { version: t.version } } })
  expect(shown()).toBe('dpl_1')

  const three = await next('3')
  // The real function is taken before the spy is set. Through `globalThis`, the mock would call
  // itself for requests that come before the awaited one.
  const { fetch } = globalThis
  const calls = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    // The request that sets the run to "needs_review" comes once the version is live. The spy
    // removes itself first, so that the requests made by `newCode` don't set it off again, and
    // then the held request goes on.
    if (String(request[1]?.body).includes('"needs_review"')) {
      calls.mockRestore()
      await newCode()
    }
    return fetch(...request)
  })
  expect(await t.release()).toMatchObject({ ...ended, production: { live: { version: three } } })
  expect(shown()).toBe('dpl_3')
  // As the application's next start does.
  must(await cancel(t.id))
  // Canceling what is over already must not take the name away from dpl_3.
  expect(await t.rest()).toMatchObject(ended)
  expect(shown()).toBe('dpl_3')

  // The lock isn't final: a version that passes the stages again can be released.
  const four = await next('4')
  expect(await t.view()).toMatchObject({ phase: 'ready', approves: { what: four } })
})

test('a release that is canceled on the project’s overview is over, and nothing is left to put back', async () => {
  const t = await shopOnVercel()
  await t.release()
  await t.tested('2')
  let stopped: Promise<void> | undefined
  // The cancellation comes in the last step, when the name has already moved to dpl_2, so the
  // release has something to put back.
  t.smoke.mockImplementationOnce(async ({ signal }) => {
    const run = must(await listStageRuns(t.id, 10)).at(-1)
    must(await inDrive(null, () => cancelRun(run?.id ?? '')))
    // The promise is kept and awaited after the release, not in here, where this step would hold
    // up the halt that is meant to end it.
    stopped = store.driver.halt(t.id)
    // Ends the step as canceled if the halt has already aborted its signal.
    signal.throwIfAborted()
    return { detail: '' }
  })
  await t.release()
  await stopped
  expect(await t.view()).toMatchObject({
    phase: 'failed',
    leftovers: [],
    outcome: { title: 'The release was canceled' },
    production: { live: { version: t.version } },
  })
  // Version 2 was built and had the name for a while, but dpl_1 has it again.
  expect(t.account.aliases).toEqual({ [HOSTNAME]: 'dpl_1' })
})
