// What becomes of the services that a product's versions share, when one fails, is killed or comes with another setup.

import { spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { freePort } from '../../../test/deploy-host'
import { hostPortsCheck } from '../compose/host-ports'
import { Canceled } from '../steps/errors'
import { testSetup, testStep } from '../steps/for-tests'
import { undoChanges } from '../way-back/undo'
import { askStack as ask, COMPOSE, DATABASE, describeStack, killedAt } from './for-tests'
import { restartsAhead } from './restarts'
import { keepStack } from './stack'
import { HOST_STEPS } from './steps'

/** What it needs can be done only once. */
const CACHE = `
  cache:
    image: node:22-slim
    command: [node, -e, "setInterval(() => {}, 1e6)"]
    init: true
    depends_on: { once: { condition: service_completed_successfully } }
  once:
    image: node:22-slim
    command: [node, -e, "fs.mkdirSync('/data/once')"]
    volumes: [data:/data]
`

await describeStack('services that versions share', kit => {
  const { engine, login, sshCommand, given, version, deploy } = kit

  test('what the versions share is as before after a kill, keeps its data, and outlives its host', async () => {
    kit.shop.write('database/notes', 'by mistake')
    const sharing = COMPOSE.replace('volumes:\n  data:', `${CACHE}volumes:\n  data:`)
    kit.shop.write('compose.yaml', sharing)
    // A new id gives this test shared services and data of its own, though other tests deploy the
    // same repository.
    const project = { ...testStep({ ...given(), sha: null }).project, id: randomUUID() }
    const first = version(1, { project })
    const { compose } = first.plan
    await deploy(first)
    await ask(first, 'ana')
    // Nothing ran before the first version, so no container is left over to be removed.
    expect(await keepStack(first, compose!)).toEqual([])
    const database = `${compose?.project}-database-1`
    // Asked anew each time, since the container is recreated under the same name in between.
    const policy = () => engine.docker('inspect', '-f', '{{.HostConfig.RestartPolicy.Name}}', database)
    expect(policy()).toBe('unless-stopped')

    // A commit takes away what has become data.
    const notes = join(engine.folder, 'ssh/home/.plovin', compose!.project, 'shared/repo/database/notes')
    // Changes the host's copy, not the repository's. The file then disappears from the repository,
    // and the last line of this test checks that the second version hasn't deleted or overwritten
    // the copy.
    writeFileSync(notes, 'data')
    rmSync(join(kit.shop.path, 'database/notes'))
    const worker = '  worker: { image: "node:22-slim", command: node -e "throw 1" }\n'
    // Made from COMPOSE again, not from `sharing`: the second version no longer has `cache` and
    // `once`, but has a worker that fails at once.
    kit.shop.write('compose.yaml', COMPOSE.replace('volumes:\n  data:', `${worker}volumes:\n  data:`))
    // The word "new" in an answer tells which version's database program gave it. The changed file
    // is also why the database has to be recreated.
    kit.shop.write('database/database.js', DATABASE.replace('end(all)', "end('new ' + all)"))
    const second = version(2, { project, liveVersion: first.plan.version })
    await HOST_STEPS.build_image(second)
    // Each call makes a new step with the second version's commit and setup and the plan that
    // killedAt answers, so that what follows has to find its way from that plan.
    const killed = (line: RegExp) => {
      const { sha, setup } = { ...second.plan, setup: second.setup ?? undefined }
      return testStep({ ...second, sha, setup, plan: killedAt(line, second, sshCommand) })
    }
    const found = killed(/database-1 {2}Recreated/)
    // `once` isn't among the names: the way back leaves out what runs only once.
    expect(await undoChanges(found)).toMatchObject([{ kind: 'stack', to: 'cache, database as before' }])
    // The database may still be starting, so a failed request counts as an empty answer and is
    // tried again. "1: ana" without "new" shows the earlier program with the data that was kept.
    await expect.poll(() => ask(first).catch(() => '')).toBe('1: ana')
    expect(policy()).toBe('unless-stopped')

    // This time the kill comes later, when the shared services have been changed already. The same
    // step then has to finish what was begun.
    const again = killed(/Container plovin-shop.* {2}Created/)
    // Nothing depends on the worker, so its end is a warning and doesn't fail the version.
    expect(await HOST_STEPS.start_container(again)).toMatchObject({
      detail: expect.stringMatching(/ · worker stopped \(exit 1\)$/),
      fact: { tone: 'warning' },
    })
    // The new database program reads what the first version stored.
    expect(await ask(again)).toBe('2: new ana')
    const cache = `${compose?.project}-cache-1`
    // The second version has no cache, but the first, which is live until the second has passed,
    // may need it. That's why it runs until keepStack removes it.
    expect(engine.docker('inspect', '-f', '{{.State.Status}}', cache)).toBe('running')
    expect(await keepStack(again, compose!)).toEqual([cache])
    expect(readFileSync(notes, 'utf8')).toBe('data')
  })

  test('a database that restarts under the live version is told before, and noted', async () => {
    // The database gets TOKEN but not GREETING, so only another TOKEN makes its container a
    // different one.
    const sharing = COMPOSE.replace(
      '    container_name',
      '    environment: { TOKEN: $TOKEN }\n    container_name',
    )
    kit.shop.write('compose.yaml', sharing)
    const project = { ...testStep({ ...given(), sha: null }).project, id: randomUUID() }
    const env = { TOKEN: 'one', GREETING: 'hello' }
    const first = version(1, { project, setup: testSetup({ env }) })
    // Nothing runs yet, so nothing can restart.
    expect(await restartsAhead(first)).toEqual([])
    await deploy(first)
    expect(first.plan.restarted).toBeUndefined()

    const liveVersion = first.plan.version
    const greeting = version(2, {
      project,
      liveVersion,
      setup: testSetup({ env: { ...env, GREETING: 'bye' } }),
    })
    expect(await restartsAhead(greeting)).toEqual([])
    // Compared with the first version again, since `greeting` was never deployed. TOKEN is the
    // only difference.
    const token = version(3, { project, liveVersion, setup: testSetup({ env: { ...env, TOKEN: 'two' } }) })
    expect(await restartsAhead(token)).toEqual(['database'])
    await deploy(token)
    expect(token.saved.restarted).toEqual(['database'])
    expect(token.lines).toContain(
      `warn database restarts: ${liveVersion}, which is live, can’t use it meanwhile.`,
    )
  })

  test('the live version with other variables starts beside itself, and its ports are known', async () => {
    const setup = testSetup({ buildOn: 'local', env: { GREETING: 'hello' } })
    const first = version(1, { setup })
    expect((await HOST_STEPS.build_image(first)).detail).toMatch(/^1 image · \d+ MB$/)
    // The same step builds a second time and finds its image there.
    expect((await HOST_STEPS.build_image(first)).detail).toMatch(/already built$/)
    await HOST_STEPS.start_container(first)

    const { sha, version: liveVersion } = first.plan
    // Same commit and version as the live one. Only GREETING differs, so the new container has to
    // get another name and port instead of replacing the one that visitors are on.
    const second = testStep({ ...given(), sha, liveVersion, setup: testSetup({ env: { GREETING: 'bye' } }) })
    // This step doesn't build, so it takes over the Compose plan that the first one's build left.
    // The copy keeps changes to one plan out of the other.
    second.plan.compose = structuredClone(first.plan.compose)
    await HOST_STEPS.start_container(second)
    expect(await ask(first, 'variables')).toMatch(/hello$/)
    expect(await ask(second, 'variables')).toMatch(/bye$/)

    // A host that has restarted doesn't start what its compose file doesn't say so of.
    engine.docker('stop', '-t', '1', `${second.plan.compose?.project}-database-1`)
    // The app's container still runs, but its database doesn't: the start has to bring that back
    // too.
    await HOST_STEPS.start_container(second)
    await expect.poll(() => ask(second).catch(() => '')).toMatch(/^1:/)

    // `areChosen` tells ports that the user has fixed from those that are found automatically.
    // Only for fixed ones is a port in use a failure.
    const check = (ports: number[], projectId: string, areChosen = false) =>
      hostPortsCheck(login, { projectId, ports, areChosen }, engine.env)
    const ports = [first.plan.hostPort ?? 0, await freePort()]
    // A port that the project's own container has is no conflict, as its next version may take it
    // over.
    expect(await check(ports, first.project.id)).toMatchObject({ status: 'ok' })
    expect(await check(ports, 'other')).toMatchObject({
      status: 'ok',
      detail: expect.stringMatching(
        /^\d+ \/ \d+ \(automatic\)\. In use on the host: \d+ \(container plovin-shop-test-.* next free port\.$/,
      ),
    })
    // The test's SSH server listens on this port, so it is in use without any container having it.
    expect(await check([login.port], 'other', true)).toMatchObject({
      status: 'fail',
      detail: expect.stringMatching(/outside Docker\)\. The new version can’t publish it\./),
    })
  })

  test('a stack that never gets ready says why, and its start ends with the deployment', async () => {
    // The database ends as soon as it starts, so web, which waits for it, can't start either. The
    // error names both, and the log has the database's own message.
    kit.shop.write(
      'compose.yaml',
      COMPOSE.replace('/server/database.js', '-e "throw new Error(\'no disk\')"'),
    )
    const failing = version(1)
    await expect(deploy(failing)).rejects.toThrow('database is stopped (exit 1), so web can’t start.')
    expect(failing.lines.join('\n')).toContain('dim Error: no disk')

    // Compose itself waits for the one before it starts the other.
    const waiting =
      '  worker: { image: "node:22-slim", command: node, depends_on: { database: { condition: service_healthy } } }'
    // With this address the health check can't succeed: the database runs but never becomes
    // healthy, and Compose waits for it before it starts the worker.
    kit.shop.write(
      'compose.yaml',
      COMPOSE.replace('http://127', 'no://127').replace('\nvolumes:', `\n${waiting}\nvolumes:`),
    )
    const stop = new AbortController()
    const step = version(2, { signal: stop.signal })
    // pgrep looks through whole command lines and ends with 0 when one matches. The engine's
    // folder in the pattern leaves out the Compose runs of other tests.
    const running = () => spawnSync('pgrep', ['-f', `${engine.folder}.*/stack/stack.json up`]).status === 0
    const deployed = deploy(step)
    // Without this wait, the cancel could come before Compose has started, and the check below
    // would prove nothing.
    await expect.poll(running).toBe(true)
    stop.abort()
    await expect(deployed).rejects.toThrow(Canceled)
    // The deployment's rejection isn't enough: Compose itself has to end, or it would go on to
    // start services after the cancel.
    await expect.poll(running).toBe(false)
  })
})
