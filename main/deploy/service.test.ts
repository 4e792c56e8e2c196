/*
 * Takes the functions of the service module through one history, against the services that the
 * tests set up: a deployment fails, is retried and succeeds, a second one follows, and a rollback
 * brings the first one's version back. Each part needs the state that those before it have left,
 * so their order matters. The environment's record comes last, because its live version follows
 * from the deployments.
 */
import { expect, test, vi } from 'vitest'
import { call, createProject, startRun } from '../session'
import { must, testServices } from '../session/for-tests'
import {
  createDeployment,
  environmentFact,
  finishDeployment,
  getEnvironment,
  linkRun,
  listDeployments,
  nameDeployment,
  retryDeployment,
  rollback,
  updateStep,
} from './service'

const SHA = 'a'.repeat(40)

test('a deployment fails, is retried from there, and a later one is taken back to it', async () => {
  await testServices()
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const { id: project } = must(await createProject({ name: 'Shop', premise: 'Sell tickets', source }))
  const deploy = async () =>
    must(
      await createDeployment(project, {
        environment: 'test',
        route: 'vercel',
        imageTag: 'aaaaaaa',
        commit: SHA,
      }),
    )
  const first = await deploy()
  expect(first).toMatchObject({ route: 'vercel', commit: SHA, result: 'in_progress' })
  const run = must(await startRun(project, 1, { trigger: 'user' }))
  expect(must(await linkRun(first.id, run.id)).runIds).toEqual([run.id])
  const failed = { status: 'failed' as const, error: 'Boom', likelyCauses: ['A fuse.'] }
  expect(must(await updateStep(first.id, 'vercel_deploy', failed))).toMatchObject(failed)
  must(await finishDeployment(first.id, 'failed'))
  const retried = must(await retryDeployment(first.id, 'vercel_deploy'))
  expect(retried).toMatchObject({ result: 'in_progress', finishedAt: null })
  expect(retried.steps.find(({ key }) => key === 'vercel_deploy')).toMatchObject({ status: 'pending' })
  expect(must(await finishDeployment(first.id, 'succeeded')).finishedAt).not.toBeNull()

  const { fetch } = globalThis
  // The service ends right after, and the proxy before it says so.
  const gone = vi.spyOn(globalThis, 'fetch').mockImplementationOnce(async (...request) => {
    // The request does arrive, and only its answer is replaced by the 502. The function tries
    // again after 300 ms with the same key, so the list holds two deployments afterwards, and not
    // three.
    await fetch(...request)
    return new Response('<h1>Bad Gateway</h1>', { status: 502 })
  })
  const second = await deploy()
  gone.mockRestore()
  expect(must(await listDeployments(project, 'test'))).toHaveLength(2)
  must(await nameDeployment(second.id, { imageTag: 'bbbbbbb', commit: null }))
  must(await finishDeployment(second.id, 'succeeded'))
  const back = must(await rollback(project, 'test', first.id))
  expect(back).toMatchObject({ rollbackTargetDeploymentId: first.id, imageTag: 'aaaaaaa' })
  // Three deployments exist by now. The limit of 2 leaves out the oldest, and the newest comes
  // first.
  expect(must(await listDeployments(project, 'test', 2)).map(({ id }) => id)).toEqual([back.id, second.id])
  expect(must(await listDeployments(project, 'production'))).toEqual([])
  expect(await finishDeployment('dep_none', 'failed')).toMatchObject({ error: { code: 'not_found' } })

  const place = { url: 'https://shop.example.com', container: 'c'.repeat(400), dns: null }
  // This only describes the change, so the test sends it itself. The container's 400 characters
  // are cut to 300, and the null stays null. The live version is still “bbbbbbb”, as the rollback
  // hasn't been finished.
  const fact = environmentFact(project, 'test', { ...place, health: 'healthy' })
  must(await call(fact.method, fact.path, fact.body))
  expect(must(await getEnvironment(project, 'test'))).toMatchObject({
    ...place,
    container: 'c'.repeat(300),
    health: 'healthy',
    liveVersion: 'bbbbbbb',
  })
})
