// One container on a real host: every version is built, started and asked as it would be for a user.

import { spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { readdirSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest'
import { describeOnHost, freePort, startEngine } from '../../../test/deploy-host'
import { loadConfig, setConfig } from '../../core/config'
import { initDiagnostics } from '../../core/diagnostics'
import { within } from '../../core/time-limit'
import { type GitProject, gitProject } from '../../git/for-tests'
import { Canceled } from '../steps/errors'
import { type TestStep, testSetup, testStep } from '../steps/for-tests'
import { portPair } from '../steps/names'
import { buildImage } from './build-image'
import { removeContainer } from './containers'
import { ENDS, killedAt } from './for-tests'
import { keepPassed } from './passed'
import { runningVariables } from './running-variables'
import { startContainer } from './start-container'
import { transferImage } from './transfer-image'

const DOCKERFILE = 'FROM node:22-slim\nCOPY . /shop\nWORKDIR /shop\nCMD ["node", "server.js"]\n'
/**
 * Without a greeting the answer ends in a space, which `ask` trims: "2 " becomes "2".
 */
const server = (version: number | string) =>
  `${ENDS}require('http').createServer((_, answer) => answer.end('${version} ' + (process.env.GREETING ?? ''))).listen(3000)\n`

/**
 * Rejects when nothing listens on the port, or after ten seconds. Tests rely on that to notice a
 * version that is down.
 */
const ask = async (port: number | null) => {
  const answer = await fetch(`http://127.0.0.1:${port}`, { signal: within(10_000) })
  return (await answer.text()).trim()
}

await describeOnHost('an application in one container', ({ engine, login, sshCommand }) => {
  let shop: GitProject

  // Each test gets a repository of its own, so its commits don't add up with those of another.
  beforeEach(() => {
    setConfig({ ...loadConfig({ PLOVIN_ENV: 'test' }), sshCommand })
    shop = gitProject()
    shop.write('Dockerfile', DOCKERFILE)
  })

  /** A commit of its own, and the step that deploys it. */
  const version = (content: string, given: Partial<Parameters<typeof testStep>[0]> = {}): TestStep => {
    // The commit comes first, since HEAD is read right after it and becomes the version's sha.
    // What a test gives is spread last and wins over these defaults.
    shop.commit('server.js', content)
    return testStep({ host: login, checkout: shop.checkout, sha: shop.git('rev-parse', 'HEAD'), ...given })
  }
  // The same step goes through all three, because each reads and extends its plan: the image,
  // where it was built, the port.
  const deploy = async (step: TestStep) => {
    await buildImage(step)
    await transferImage(step)
    return startContainer(step)
  }

  test('the live version answers every request until the next one does, and after one that doesn’t start', async () => {
    // A value with a line break can't be in Docker's file of variables, so KEY takes the way
    // through the exported ones, and GREETING the plain one.
    const first = version(server(1), { setup: testSetup({ env: { GREETING: 'hello', KEY: 'two\nlines' } }) })
    expect(await deploy(first)).toMatchObject({
      detail: expect.stringMatching(/^testhost · healthy on :2\d{4}$/),
    })
    expect(await ask(first.plan.hostPort)).toBe('1 hello')
    const log = initDiagnostics(join(shop.folder, 'log'), { hookProcess: false })
    expect(await runningVariables(first)).toEqual({ GREETING: 'hello' })
    // A support session may read it.
    expect(log.read({ kind: 'cli' }).total).toBe(2)
    // The commands are logged, but no value of a variable may be in what they leave there.
    expect(log.read({ search: 'hello' }).total).toBe(0)
    log.stop()
    // Asked inside the container, since this shows that the line break has survived the quoting
    // and the shell.
    expect(engine.docker('exec', first.plan.container, 'node', '-p', 'process.env.KEY')).toBe('two\nlines')

    const liveVersion = first.plan.version
    const second = version(server(2), { liveVersion })
    const answers = new Set<string>()
    let over = false
    // Asks the first version's port without a pause while the second is deployed. A single failed
    // request rejects this promise, and with it the test.
    const visitor = (async () => {
      while (!over) answers.add(await ask(first.plan.hostPort))
    })()
    await deploy(second)
    // Must be set before the visitor is awaited, or its loop would never end.
    over = true
    await visitor
    // One answer in the set means that the first version's port was never taken over by the
    // second.
    expect([...answers]).toEqual(['1 hello'])
    expect(await ask(second.plan.hostPort)).toBe('2')
    expect(second.plan.previous).toMatchObject({ container: first.plan.container, version: liveVersion })

    // Throws as soon as it is started. The deploy must fail with the reason from the container's
    // log, and the second version must go on answering.
    const third = version('throw new Error("no database")', { liveVersion: second.plan.version })
    await expect(deploy(third)).rejects.toMatchObject({
      message: 'The container exits with code 1 right after starting.',
      causes: ['Its log says: Error: no database'],
    })
    expect(third.lines.join('\n')).toContain('no database')
    expect(await ask(second.plan.hostPort)).toBe('2')
  })

  test('with a port of its own choice, a killed start is finished, and what it had stopped is known', async () => {
    const port = await freePort()
    // Two containers can't have the same port of the host, so here the live version has to stop
    // before the next one can start.
    const setup = testSetup({ ports: [{ host: port, container: 3000 }] })
    const first = version(server(1), { setup })
    await deploy(first)
    expect(await ask(port)).toBe('1')

    const second = version(server(2), { setup, liveVersion: first.plan.version })
    await buildImage(second)
    // The plan as it was when the start broke off at "docker run". The first version is stopped by
    // then and the second doesn't run yet, so nobody answers on the port.
    const plan = killedAt(/ docker run /, second, sshCommand)
    await expect(ask(port)).rejects.toThrow()

    // The stopped container is on record before its successor runs. Otherwise a start that is
    // killed in between would leave nobody knowing what to bring back.
    expect(plan.changes).toEqual([{ kind: 'container', name: first.plan.container }])
    // A new step with the old plan, as after a restart of the program.
    const again = testStep({ ...second, sha: plan.sha, setup, plan })
    await startContainer(again)
    expect(await ask(port)).toBe('2')
    // Finishing the start must not record the same stopped container a second time.
    expect(again.plan.changes).toHaveLength(1)
  })

  test('the live version with other variables starts beside itself', async () => {
    const first = version(server(1), { setup: testSetup({ env: { GREETING: 'hello' } }) })
    await deploy(first)
    const { sha, version: liveVersion, container } = first.plan
    // The same commit and the same live version: what differs is the greeting alone.
    const given = { host: login, checkout: shop.checkout, sha, liveVersion }
    const second = testStep({ ...given, setup: testSetup({ env: { GREETING: 'good evening' } }) })
    await deploy(second)
    expect(await Promise.all([first, second].map(({ plan }) => ask(plan.hostPort)))).toEqual([
      '1 hello',
      '1 good evening',
    ])
    // The new container has the name of the first, although both still run. Docker allows a name
    // once, so the first must have given it up, and `previous` tells it by its port.
    expect(second.plan).toMatchObject({ container, previous: { port: first.plan.hostPort } })
    // Nothing has changed since: it stays as it is.
    await startContainer(testStep({ ...given, setup: second.setup ?? undefined }))
    expect(await ask(second.plan.hostPort)).toBe('1 good evening')
  })

  test('what others have on the host is left alone', async () => {
    // With an id of its own, the project has a pair of ports that the test can work out beforehand
    // and occupy.
    const project = {
      ...testStep({ host: login, checkout: shop.checkout, sha: null }).project,
      id: randomUUID(),
    }
    const [own] = portPair(project.id)
    // No container has it.
    const stranger = createServer().listen(own, '127.0.0.1')
    onTestFinished(() => void stranger.close())
    // Without waiting, the deploy could find the port still free.
    await once(stranger, 'listening')
    const first = version(server(1), { project })
    await deploy(first)
    // The first port of the pair is the stranger's, so the version has to take the second.
    expect(first.plan.hostPort).toBe(own + 1)
    // A single "docker run" shows that the port was found to be taken before a container was tried
    // on it.
    expect(first.lines.filter(line => line.includes('docker run'))).toHaveLength(1)
    const { sha, version: liveVersion } = first.plan
    const given = { host: login, checkout: shop.checkout, sha, liveVersion }
    // The same commit in another project: the version is the same, so the names of the containers
    // have to differ by the project.
    const twin = testStep({ ...given, project: { ...first.project, id: `twin-${randomUUID()}` } })
    await deploy(twin)
    expect(twin.plan.container).not.toBe(first.plan.container)

    // Both start from the same live version, and the older commit is deployed last. Neither may
    // remove or replace the other, so in the end all four answer.
    const older = version(server('older'), { liveVersion, project })
    const newer = version(server('newer'), { liveVersion, project })
    await deploy(newer)
    await deploy(older)
    const ports = [first, twin, newer, older].map(({ plan }) => plan.hostPort)
    expect(await Promise.all(ports.map(ask))).toEqual(['1', '1', 'newer', 'older'])
  })

  test('a health check that Docker makes only after minutes keeps nobody waiting for it', async () => {
    // The check would always fail, but Docker makes it for the first time after five minutes. The
    // deploy has to find out by itself that the server answers.
    shop.write('Dockerfile', `${DOCKERFILE}HEALTHCHECK --interval=5m CMD ["false"]\n`)
    expect((await deploy(version(server(1)))).detail).toMatch(/healthy on/)
  })

  test('a version that has passed outlives its container, and one that is gone is no stranger’s', async () => {
    const step = version(server(1))
    await buildImage(step)
    await keepPassed(step)
    const { container: name, version: tag } = step.plan
    // Takes away the container and the version's own tag. The image stays through its second tag,
    // which ends in "-passed".
    await removeContainer(step, { name, version: tag })
    expect(engine.docker('image', 'ls', '--format', '{{.Tag}}', 'acme/shop')).toContain(`${tag}-passed`)
    // With its own tag gone, the start has to fail instead of pulling an image of that name from a
    // registry.
    await expect(startContainer(step)).rejects.toThrow(/No such image/)
    // Building again finds the image that was kept, so nothing is built or sent.
    expect((await buildImage(step)).detail).toContain('already built')
    expect((await transferImage(step)).detail).toContain('already on testhost')
  })

  test('a build ends on the host when it is stopped here', async () => {
    const stop = new AbortController()
    // The process id keeps this build apart from those of other test runs on the same computer.
    const mark = `stopped-${process.pid}`
    // Sleeps for about 17 minutes, so within the test the build can't end by itself.
    const script = `console.log('${mark}'); setTimeout(() => {}, 1_000_000)`
    shop.write('Dockerfile', `FROM node:22-slim\nRUN node -e "${script}"\n`)
    const step = version('', { signal: stop.signal })
    // The pattern is tied to the start of the command line, since the shell around the program has
    // the same text further behind.
    const running = () => spawnSync('pgrep', ['-f', `^node -e .*${mark}`]).status === 0
    const built = buildImage(step)
    // Stopping earlier could hit the build before anything runs on the host, and would prove
    // nothing.
    await expect.poll(running).toBe(true)
    stop.abort()
    await expect(built).rejects.toThrow(Canceled)
    // The process may end a moment after the promise is rejected, so it is asked for repeatedly,
    // as is the folder below.
    await expect.poll(running).toBe(false)
    const left = () => readdirSync(join(engine.folder, 'ssh/home/.plovin/build'))
    await expect.poll(left).toEqual([])
  })

  describe('where the host’s Docker', () => {
    const program = join(engine.folder, 'bin/docker')
    const real = readlinkSync(program)
    const replace = (script: string) => {
      // The program is a symbolic link: writing without removing it first would overwrite the real
      // Docker behind it.
      rmSync(program)
      writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
      // The tests share this engine, so the link has to be back before the next one.
      onTestFinished(() => {
        rmSync(program)
        symlinkSync(real, program)
      })
      shop.write('Dockerfile', 'FROM scratch\nCOPY server.js /\n')
    }

    test('lacks BuildKit, the classic builder builds', async () => {
      const missing = 'ERROR: BuildKit is enabled but the buildx component is missing or broken.'
      // Fails just where BuildKit is asked for, and hands all other calls to the real program.
      replace(`if [ "$DOCKER_BUILDKIT" = 1 ]; then echo '${missing}' >&2; exit 1; fi; exec ${real} "$@"`)
      const step = version('')
      expect((await buildImage(step)).detail).toContain('built on testhost')
      expect(step.lines.join('\n')).toMatch(/warn .* has no buildx: building with the classic builder\./)
    })

    test('is missing, this computer’s is asked for, and the log says why', async () => {
      replace('echo "sh: 1: docker: not found" >&2; exit 127')
      // No Docker is behind this address, so the second attempt fails as well. The error speaks of
      // this computer, and its first cause still tells what was wrong on the host.
      const step = version('', { env: { ...process.env, DOCKER_HOST: 'unix:///nowhere' } })
      await expect(buildImage(step)).rejects.toMatchObject({
        message: 'Docker isn’t running on this computer.',
        causes: [expect.stringContaining('docker: not found'), expect.any(String)],
      })
    })
  })

  test('a Dockerfile that fails is nobody else’s fault', async () => {
    shop.write('Dockerfile', 'FROM node:22-slim\nRUN no-such-program\n')
    // Turns the rejection into a value. If the build succeeded, there would be no message, and the
    // next line would fail.
    const error = await buildImage(version('')).catch(error => error)
    expect(error.message).toMatch(/^docker build failed on testhost: .*(?:no-such-program|127)/)
  })

  test('an image that is built here is sent', async () => {
    // A second engine plays this computer's Docker. With the host's own, the image would be there
    // already and nothing would have to be sent.
    const here = await startEngine()
    onTestFinished(here.stop)
    shop.write('Dockerfile', 'FROM scratch\nCOPY server.js /\n')
    const step = version('', { env: here.env, setup: testSetup({ buildOn: 'local' }) })
    await buildImage(step)
    expect(step.plan.builtOn).toBe('local')
    expect((await transferImage(step)).detail).toMatch(/^docker save \| ssh testhost docker load · 1 MB$/)
    // Matches both amd64 and arm64, so the test runs on either kind of computer.
    expect(engine.docker('image', 'inspect', '--format', '{{.Architecture}}', step.plan.image)).toMatch(/^a/)
  })
})
