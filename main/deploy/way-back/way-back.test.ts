// Deployments on a real host behind a proxy that really forwards: whatever fails, the address shows what it showed.

import { once } from 'node:events'
import { createServer } from 'node:net'
import { beforeEach, expect, test } from 'vitest'
import { describeOnHost, freePort } from '../../../test/deploy-host'
import { type GitProject, gitProject } from '../../git/for-tests'
import { smokeTest } from '../checks/smoke-test'
import { buildImage } from '../host/build-image'
import { beforeDocker, ENDS } from '../host/for-tests'
import { startContainer } from '../host/start-container'
import { cleanUp } from '../publish/clean-up'
import { configureProxy } from '../publish/configure-proxy'
import { published } from '../publish/for-tests'
import { Canceled } from '../steps/errors'
import { type TestStep, testSetup, testStep } from '../steps/for-tests'
import { keepChanges, undoChanges } from './undo'

/**
 * Gives the source text of a server.js, not a running server: every request gets the same status
 * and text on port 3000. ENDS stands in front as a piece that a test can replace.
 */
const server = (answer: number | string, status = 200) =>
  `${ENDS}require('http').createServer((_, answer) => answer.writeHead(${status}).end('${answer}')).listen(3000)\n`

await describeOnHost('an address on a host', ({ engine, login, sshCommand }) => {
  let shop: GitProject
  let world: Awaited<ReturnType<typeof published>>

  beforeEach(async () => {
    world = await published({ sshCommand })
    shop = gitProject()
    shop.write('Dockerfile', 'FROM node:22-slim\nCOPY . /shop\nCMD ["node", "/shop/server.js"]\n')
  })

  // Each call commits its own server.js, so the checkout moves on while the step keeps the sha it
  // was made with. What is in `given` wins over the defaults.
  const version = (content: string, given: Partial<Parameters<typeof testStep>[0]> = {}) => {
    shop.commit('server.js', content)
    return testStep({ host: login, checkout: shop.checkout, sha: shop.git('rev-parse', 'HEAD'), ...given })
  }
  // Leaves the proxy alone. The address can change here only where a version takes over a fixed
  // port of the host.
  const start = async (step: TestStep) => {
    await buildImage(step)
    await startContainer(step)
  }
  // The whole deployment in its order: changes are kept only after the smoke test has passed, and
  // the result is what the clean-up reports.
  const publish = async (step: TestStep) => {
    await start(step)
    await configureProxy(step)
    await smokeTest(step)
    await keepChanges(step)
    return cleanUp(step)
  }
  // Stopped containers count too, and sorting makes the comparison independent of the order in
  // which Docker lists them.
  const containers = () =>
    engine.docker('ps', '-a', '--format', '{{.Names}} {{.State}}').split('\n').filter(Boolean).sort()
  /** What another computer, or this one after a crash, knows of it. */
  const afterCrash = (step: TestStep) =>
    testStep({ ...step, sha: step.plan.sha, setup: step.setup ?? undefined, plan: step.saved })

  test('two versions stay; one that fails, or is killed in the middle of the switch, leaves the address alone', async () => {
    // All three are committed before the first is published, so the image of the first has to come
    // from its own sha and not from the newest files.
    const versions = [version(server(1)), version(server(2)), version(server(3))]
    const cleaned = []
    for (const [at, step] of versions.entries()) {
      // The first has no predecessor: versions[-1] is undefined and becomes null.
      step.liveVersion = versions[at - 1]?.plan.version ?? null
      cleaned.push(await publish(step))
      expect(await world.visit()).toBe(`200 ${at + 1}`)
    }
    const [one, two, three] = versions.map(({ plan }) => plan.container) as [string, string, string]
    expect(cleaned).toEqual([
      { stopped: [], removed: [], closed: [] },
      { stopped: [one], removed: [], closed: [] },
      // The first had the port that the third got.
      { stopped: [two], removed: [], closed: [] },
    ])
    // The first is gone, though no clean-up has listed it as removed.
    expect(containers()).toEqual([`${two} exited`, `${three} running`].sort())

    // Its status 500 would fail the smoke test, but only the start and the proxy's switch run
    // here, so the address really shows it.
    const broken = version(server('broken', 500), { liveVersion: versions[2]!.plan.version })
    await start(broken)
    const { savePlan } = broken
    // The proxy has answered, and nobody notes it down any more.
    broken.savePlan = () => (broken.plan.proxyId ? Promise.reject(new Error('killed')) : savePlan())
    await expect(configureProxy(broken)).rejects.toThrow('killed')
    // Put back before `afterCrash` spreads the step, or the rejecting function would go along.
    broken.savePlan = savePlan
    await expect.poll(world.visit).toBe('500 broken')
    const found = afterCrash(broken)
    // The switch has happened, but the saved plan doesn't know of it: the undoing has to find that
    // out by itself.
    expect(found.plan.proxyId).toBeNull()
    expect(await undoChanges(found)).toMatchObject([{ kind: 'proxy', error: null }])
    expect(await world.visit()).toBe('200 3')

    // The list of before the undoing, once more.
    expect(await undoChanges(afterCrash(broken))).toMatchObject([{ kind: 'proxy', error: null }])
    expect(await world.visit()).toBe('200 3')
  })

  test('with a port of its own, the version that was stopped for the next one answers again', async () => {
    const port = await freePort()
    // Two containers can't hold one port of the host, so the live version has to stop before the
    // next one starts.
    const setup = testSetup({ ports: [{ host: port, container: 3000 }] })
    const first = version(server(1), { setup })
    await publish(first)
    const second = version('throw new Error("no database")', { setup, liveVersion: first.plan.version })
    await expect(start(second)).rejects.toThrow('exits with code 1')
    // The old version is stopped and the new one has exited, so the proxy reaches nobody.
    expect(await world.visit()).toMatch(/^502 /)
    // A stranger on the port makes the restart of the first version fail. That comes back as the
    // change's `error`, not as an exception.
    const other = createServer().listen(port)
    await once(other, 'listening')
    expect(await undoChanges(second)).toMatchObject([{ error: expect.stringContaining('already in use') }])
    other.close()
    await once(other, 'close')
    // A failed undoing can be tried again, once the port is free.
    const [undone] = await undoChanges(second)
    expect(undone).toMatchObject({
      kind: 'container',
      to: `${first.plan.container} running again`,
      error: null,
    })
    await expect.poll(world.visit).toBe('200 1')

    // Two people at once: each may find the live one stopped by the other.
    // Docker takes files of one size from one second for the same.
    const two = ['older', 'newest'].map(answer =>
      version(server(answer), { setup, liveVersion: first.plan.version }),
    )
    // Either start may lose the port to the other and reject, so the address tells the outcome,
    // not the promises.
    await Promise.allSettled(two.map(start))
    await expect.poll(world.visit).toBe('200 newest')
    await Promise.all(two.map(undoChanges))
    await expect.poll(world.visit).toBe('200 1')
  })

  test('the live version answers again after a cancel while it was being stopped, or the next one started', async () => {
    const setup = testSetup({ ports: [{ host: await freePort(), container: 3000 }] })
    // Three seconds between the signal and the exit leave time to cancel while the container is
    // still stopping.
    const endsLate = `process.on('SIGTERM', () => setTimeout(() => process.exit(), 3000))\n`
    const first = version(server(1).replace(ENDS, endsLate), { setup })
    await publish(first)
    const second = version(server(2), { setup, liveVersion: first.plan.version })
    await buildImage(second)
    // Gives a function for polling, whose result is empty until the event has happened. `--until`
    // makes the command end instead of listening on; rounded up, it covers the current second:
    // 100.2 becomes 101.
    const has = (event: string) => () =>
      engine.docker(
        'events',
        '--since',
        '1h',
        '--until',
        `${Math.ceil(Date.now() / 1000)}`,
        '--format',
        '{{.ID}}',
        '--filter',
        `container=${first.plan.container}`,
        '--filter',
        `event=${event}`,
      )
    const stop = new AbortController()
    // The expectation is attached before the abort, so the rejection never goes unhandled.
    const canceled = expect(startContainer({ ...second, signal: stop.signal })).rejects.toThrow(Canceled)
    await expect.poll(has('kill')).not.toBe('')
    stop.abort()
    await canceled
    expect(await undoChanges(second)).toMatchObject([{ kind: 'container', error: null }])
    // Until it dies, the old process may still answer. Only a visit after that proves that the
    // container was started again.
    await expect.poll(has('die')).not.toBe('')
    await expect.poll(world.visit).toBe('200 1')

    const late = new AbortController()
    // Slows both commands down, so that the cancel half a second after `docker run` is reported
    // falls into the one second before it.
    const restore = beforeDocker(engine, `case "$*" in run*) sleep 1;; start*) sleep 3;; esac`)
    const add = (text: string) => {
      if (text.includes(' docker run ')) setTimeout(() => late.abort(), 500)
    }
    await expect(startContainer({ ...second, add, signal: late.signal })).rejects.toThrow(Canceled)
    expect(await undoChanges(second)).toMatchObject([{ kind: 'container', error: null }])
    restore()
    await expect.poll(world.visit).toBe('200 1')
  })

  test('whoever deployed later keeps the address', async () => {
    const first = version(server(1))
    await publish(first)
    const liveVersion = first.plan.version
    const older = version(server('older'), { liveVersion })
    const newer = version(server('newer'), { liveVersion })
    await start(older)
    await configureProxy(older)
    // Starting the newer one is not enough to move the address; its proxy step does that.
    await start(newer)
    expect(await world.visit()).toBe('200 older')
    await configureProxy(newer)
    // The older one had switched the proxy, but the address belongs to the newer one now: taking
    // that back would bring the first version over it.
    expect(await undoChanges(older)).toEqual([])
    expect(older.saved.changes).toEqual([])
    expect(await cleanUp(older)).toEqual({ stopped: [], removed: [], closed: [] })
    await expect(configureProxy(older)).rejects.toThrow('A newer deployment is starting on testhost.')
    expect(await world.visit()).toBe('200 newer')
  })
})
