// Releases on a real host behind a proxy that really forwards: whatever happens to one, a version that works answers.

import { execFileSync } from 'node:child_process'
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { describeOnHost, freePort } from '../../../../../test/deploy-host'
import { config, setConfig } from '../../../../core/config'
import { runSingle } from '../../../../deploy/host/run-single'
import { silence } from '../../../../deploy/host/silence'
import { ENDS, passedImage } from '../../../../deploy/host/testing'
import { published } from '../../../../deploy/publish/testing'
import { Canceled } from '../../../../deploy/steps/errors'
import { type TestStep, testSetup } from '../../../../deploy/steps/testing'
import { undoChanges } from '../../../../deploy/way-back/undo'
import { type GitProject, gitProject } from '../../../../git/testing'
import { releaseStep, type TestRelease } from '../testing'
import { DOCKER_STEPS } from '.'
import { migrate } from './migrate'
import { release, wayBack } from './testing'

/** It says which version it is, and what it knows. */
const server = (version: number | string, status = 200) =>
  `${ENDS}require('http').createServer(({ url }, answer) => answer.writeHead(url === '/missing' ? 404 : ${status}).end('${version} ' + process.env.KEY)).listen(3000)\n`

const KEY = 'two\nlines'

await describeOnHost('production on a host', ({ engine, login, sshCommand }) => {
  let shop: GitProject
  let world: Awaited<ReturnType<typeof published>>

  beforeEach(async () => {
    world = await published({ sshCommand })
    shop = gitProject()
  })

  const given = () => ({ host: login, checkout: shop.checkout })
  /** It has passed the test environment. */
  const version = (program: string, over: Partial<Parameters<typeof releaseStep>[0]> = {}) => {
    shop.commit('server.js', program)
    const setup = testSetup({ env: { KEY, TOKEN: 'a secret token' } })
    const step = releaseStep({ ...given(), sha: shop.git('rev-parse', 'HEAD'), setup, ...over })
    passedImage(engine, step, program)
    return step
  }
  const stateOf = (step: TestRelease) =>
    engine.docker('inspect', '--format', '{{.State.Status}}', step.plan.container)
  /** What another computer, or this one after a crash, does about it. */
  const putBack = async (step: TestStep) => {
    const found = releaseStep({ ...given(), sha: null, plan: step.saved, deployment: step.deployment })
    const undone = await undoChanges(found)
    expect(undone.filter(({ error }) => error)).toEqual([])
    expect(found.saved.changes).toEqual([])
    return undone
  }

  test('versions follow one another, and any computer brings an earlier one back', async () => {
    const [one, two, three] = [version(server(1)), version(server(2)), version(server(3))]
    const ports = []
    for (const [at, step] of [one, two, three].entries()) {
      step.liveVersion = [one, two, three][at - 1]?.plan.version ?? null
      await release(step)
      expect(await world.visit()).toBe(`200 ${at + 1} ${KEY}`)
      ports.push(step.plan.hostPort)
    }
    expect(ports[0]).toBeGreaterThanOrEqual(24_000)
    expect(ports).toEqual([ports[0], ports[0]! + 1, ports[0]])
    // The first had the port that the third needed.
    expect([one, two, three].map(stateOf)).toEqual(['exited', 'running', 'running'])
    expect(three.plan.previous).toMatchObject({ container: two.plan.container })
    expect(three.entry.applied).toMatchObject({ names: ['KEY', 'TOKEN'], mapping: `3000:${ports[0]}` })

    const back = wayBack(two, three)
    await release(back)
    expect(await world.visit()).toBe(`200 2 ${KEY}`)
    expect(back.plan.container).toBe(two.plan.container)
    expect(back.plan.previous).toMatchObject({ container: three.plan.container })

    // Its container is gone: its variables aren't.
    engine.docker('rm', '-f', one.plan.container)
    const further = wayBack(one, back)
    await release(further)
    expect(await world.visit()).toBe(`200 1 ${KEY}`)

    // The live version has the port that it had.
    expect(further.plan.hostPort).toBe(three.plan.hostPort)
    await release(wayBack(three, further))
    expect(await world.visit()).toBe(`200 3 ${KEY}`)
  })

  test('a version that fails behind the switch is stopped, and a retry starts it again', async () => {
    const first = version(server(1))
    await release(first)
    const setup = testSetup({ env: { KEY }, smokePaths: ['/missing'] })
    const second = version(server(2), { setup, liveVersion: first.plan.version })
    await expect(release(second)).rejects.toThrow('GET /missing answered 404')
    expect(await world.visit()).toBe(`200 2 ${KEY}`)
    await putBack(second)
    expect(await world.visit()).toBe(`200 1 ${KEY}`)
    expect([first, second].map(stateOf)).toEqual(['running', 'exited'])

    const { deployment, saved, plan } = second
    const again = releaseStep({
      ...{ ...given(), sha: plan.sha, deployment, liveVersion: first.plan.version },
      ...{ setup: testSetup({ env: { KEY } }), plan: { ...saved, changes: [] } },
    })
    await release(again, 'start_container')
    expect(again.lines.join('\n')).not.toContain('docker run')
    expect(await world.visit()).toBe(`200 2 ${KEY}`)

    // The same version once more: whoever releases next must know which of the two is live.
    const other = testSetup({ env: { KEY: 'other' }, smokePaths: ['/missing'] })
    const liveVersion = plan.version
    const twin = releaseStep({ ...given(), sha: plan.sha, setup: other, mode: 'redeploy', liveVersion })
    await expect(release(twin)).rejects.toThrow('GET /missing answered 404')
    expect(await world.visit()).toBe('200 2 other')
    await putBack(twin)
    expect(await world.visit()).toBe(`200 2 ${KEY}`)
    const third = version(server(3), { liveVersion })
    await DOCKER_STEPS.start_container!(third)
    expect(third.plan.previous?.container).toBe(plan.container)
    expect(await world.visit()).toBe(`200 2 ${KEY}`)
  })

  test('with fixed ports, the version that was stopped for a killed release answers again', async () => {
    const setup = testSetup({ env: { KEY }, ports: [{ host: await freePort(), container: 3000 }] })
    const first = version(server(1), { setup })
    await release(first)
    const second = version(server(2), { setup, liveVersion: first.plan.version })
    const { add } = second
    second.add = (text, level) => {
      if (text.includes(' docker run ')) throw new Error('killed')
      add(text, level)
    }
    await expect(release(second)).rejects.toThrow('killed')
    expect(await world.visit()).toMatch(/^502 /)
    await putBack(second)
    await expect.poll(world.visit, { timeout: 30_000 }).toBe(`200 1 ${KEY}`)

    second.add = add
    await release(second)
    await release(wayBack(first, second))
    expect(await world.visit()).toBe(`200 1 ${KEY}`)
  })

  test('of two releases at once, the newer one wins, and what answers works', async () => {
    const first = version(server(1))
    await release(first)
    const liveVersion = first.plan.version
    const older = version(server('older'), { liveVersion })
    const newer = version(server('newer'), { liveVersion })
    const ends = await Promise.allSettled([release(older), release(newer)])
    const failed = [older, newer].filter((_, at) => ends[at]?.status === 'rejected')
    for (const step of failed) await undoChanges(step)
    expect(ends[1]?.status).toBe('fulfilled')
    expect(await world.visit()).toBe(`200 newer ${KEY}`)
  })

  test('a version that nobody reaches in its container is told from one that doesn’t answer', async () => {
    const told = async (listens: string) => {
      const step = version(`${ENDS}require('http').createServer().listen(${listens})\n`)
      await runSingle(step, await freePort())
      const message = async () => (await silence(step, 1)).message
      await expect.poll(message, { timeout: 30_000 }).not.toMatch(/container\.$/)
      return message()
    }
    expect(await told(`3000, '127.0.0.1'`)).toContain('The app listens on 127.0.0.1:3000 inside')
    expect(await told('4000')).toContain('on port 3000 inside the new container: the app listens on 4000.')
  })

  test('neither another product’s address is taken, nor the one that production had before', async () => {
    const first = version(server(1))
    await release(first)
    const moved = version(server(2), { setup: testSetup({ hostname: 'new.example.com' }) })
    await DOCKER_STEPS.start_container!(moved)
    expect(await world.visit()).toBe(`200 1 ${KEY}`)
    await undoChanges(moved)
    expect([first, moved].map(stateOf)).toEqual(['running', 'exited'])

    const sha = first.plan.sha
    const other = releaseStep({
      ...{ ...given(), sha, project: { ...first.project, id: `other-${first.project.id}` } },
      setup: testSetup(),
    })
    await expect(release(other)).rejects.toThrow('is the address of another product')
    await undoChanges(other)
    expect(await world.visit()).toBe(`200 1 ${KEY}`)
    expect(stateOf(other)).toBe('exited')
  })

  test('migrations run once, whatever happens to the connection, and whoever comes next waits for them', async () => {
    const breaks = join(engine.folder, 'breaks')
    const unsteady = join(engine.folder, 'unsteady-ssh')
    const script = `#!/bin/sh
case "$*" in *"docker logs --follow"*) test -e ${breaks} && broken=1;; esac
if [ -z "$broken" ]; then exec ${sshCommand} "$@"; fi
rm ${breaks}
${sshCommand} "$@" & sleep 1; kill $!; exit 255
`
    writeFileSync(unsteady, script, { mode: 0o755 })
    setConfig({ ...config(), sshCommand: unsteady })
    const migrations = () =>
      engine.docker('ps', '--quiet', '--filter', 'label=plovin.migrates').split('\n').filter(Boolean)
    const starts = () =>
      engine
        .docker(
          ...['events', '--since', '1h', '--until', `${Math.ceil(Date.now() / 1000)}`],
          ...['--filter', 'label=plovin.migrates', '--filter', 'event=start', '--format', '{{.ID}}'],
        )
        .split('\n')
        .filter(Boolean).length
    const soon = { secondMs: 10 }
    const migrationCommand = `node -e "setTimeout(() => console.log(process.env.TOKEN, 'and done'), 8000)"`
    const step = version(server(1), { migrationCommand })

    const stop = new AbortController()
    const canceled = migrate({ ...step, signal: stop.signal }, soon)
    await expect.poll(migrations, { timeout: 30_000 }).toHaveLength(1)
    stop.abort()
    await expect(canceled).rejects.toThrow(Canceled)

    writeFileSync(breaks, '')
    expect(await migrate(step, soon)).toEqual({ detail: 'Migrations run → exit 0', used: true })
    const said = step.lines.join('\n')
    expect(said).toContain('Migrations are running on testhost already: waiting for them.')
    expect(said).toContain('broke off: the migrations go on there.')
    expect(said).toContain('a secret token and done')
    // The application died before it noted that they had run.
    await migrate(step, soon)
    expect(starts()).toBe(1)

    const next = version(server(2), { migrationCommand: 'echo no such table; exit 3' })
    await expect(migrate(next, soon)).rejects.toThrow('The migrations failed: exit 3')
    expect(next.lines.join('\n')).toContain('no such table')
    next.migrationCommand = 'echo mended'
    await migrate(next, soon)
    expect(starts()).toBe(3)
    expect(
      readdirSync(join(engine.folder, 'ssh/home/.plovin')).filter(name => name.includes('migrations')),
    ).toEqual([])
  })

  test('migrations end as they end, whatever they print, and nobody else on the host reads their command', async () => {
    const soon = { secondMs: 10 }
    const ends = async (migrationCommand: string) => {
      const step = version(server(migrationCommand.length), { migrationCommand })
      return migrate(step, soon).then(
        () => step.lines.join('\n'),
        (error: Error) => error.message,
      )
    }
    expect(await ends('printf "no end of the line"')).toContain('no end of the line')
    expect(await ends('printf "#exit 0\n"; exit 4')).toBe('The migrations failed: exit 4')

    const seen = new Set<string>()
    const neighbour = setInterval(() => {
      const lines = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).split('\n')
      for (const line of lines) if (line.includes('migrations')) seen.add(line)
    }, 50)
    expect(
      await ends(`WORD="it's secret" node -e 'setTimeout(() => console.log(process.env.WORD), 2000)'`),
    ).toContain("it's secret")
    clearInterval(neighbour)
    expect([...seen].join('\n')).toContain('docker run')
    expect([...seen].join('\n')).not.toContain('secret')
  })
})
