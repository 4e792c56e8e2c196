// A product with a compose file on a real host: an application, and the database that it keeps its visitors in.

import { spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { findCompose } from '../../../scripts/compose.mjs'
import { describeOnHost, freePort } from '../../../test/deploy-host'
import { loadConfig, setConfig } from '../../core/config'
import { type GitProject, gitProject } from '../../git/testing'
import { hostPortsCheck } from '../compose/host-ports'
import { Canceled } from '../steps/errors'
import { type TestStep, testSetup, testStep } from '../steps/testing'
import { undoChanges } from '../way-back/undo'
import { runningVariables } from './running-variables'
import { keepStack } from './stack'
import { HOST_STEPS } from './steps'
import { ENDS, killedAt } from './testing'

const COMPOSE = `
services:
  web:
    build: .
    ports: ["\${PORT:-3000}:3000"]
    env_file: .env.local
    environment:
      GREETING: "\${GREETING}"
    volumes: [".:/shop"]
    depends_on:
      database: { condition: service_healthy }
  database:
    image: node:\${NODE}
    container_name: database
    command: node /server/database.js
    ports: ["5000:5000"]
    volumes:
      - data:/data
      - ./database:/server:ro
    healthcheck: { test: [CMD, node, -e, "fetch('http://127.0.0.1:5000').catch(() => process.exit(1))"], interval: 1s }
volumes:
  data: { name: visitors }
`
const CACHE =
  '  cache: { image: "node:22-slim", command: ["node", "-e", "setInterval(() => {}, 1e6)"], init: true }\n'
const DATABASE = `${ENDS}
const { appendFileSync, readFileSync } = require('fs')
require('http').createServer((request, answer) => {
  if (request.url !== '/') appendFileSync('/data/visitors', request.url.slice(1) + ' ')
  let all = ''
  try { all = readFileSync('/data/visitors', 'utf8') } catch {}
  answer.end(all)
}).listen(5000)
`
const web = (version: number) => `${ENDS}
require('http').createServer(async (request, answer) => {
  if (request.url === '/variables') return answer.end(process.env.KEY + process.env.GREETING)
  const visitors = await (await fetch('http://database:5000' + request.url)).text()
  answer.end('${version}: ' + visitors)
}).listen(3000)
`

const ask = async (step: TestStep, path = '') => {
  const address = `http://127.0.0.1:${step.plan.hostPort}/${path}`
  return (await (await fetch(address, { signal: AbortSignal.timeout(10_000) })).text()).trim()
}

const whereComposeIs: typeof describeOnHost = findCompose()
  ? describeOnHost
  : async name => void test.skip(name)

await whereComposeIs('a product with a compose file', ({ engine, login, sshCommand }) => {
  let shop: GitProject

  beforeEach(() => {
    setConfig({ ...loadConfig({ PLOVIN_ENV: 'test' }), sshCommand })
    shop = gitProject()
    mkdirSync(join(shop.folder, 'database'), { recursive: true })
    shop.write('compose.yaml', COMPOSE)
    shop.write('.env', 'NODE=22-slim\nAWAY=/etc\n')
    shop.write('Dockerfile', 'FROM node:22-slim\nCOPY . /shop\nCMD ["node", "/shop/web.js"]\n')
    shop.write('database/database.js', DATABASE)
  })

  const given = () => ({ host: login, checkout: shop.checkout, env: engine.env })
  const version = (number: number, over: Partial<Parameters<typeof testStep>[0]> = {}): TestStep => {
    shop.commit('web.js', web(number))
    const step = testStep({ ...given(), sha: shop.git('rev-parse', 'HEAD'), ...over })
    step.plan.compose = { file: 'compose.yaml', service: 'web', project: '', images: [], stack: [] }
    return step
  }
  const deploy = async (step: TestStep) => {
    await HOST_STEPS.build_image(step)
    await HOST_STEPS.push(step)
    return HOST_STEPS.start_container(step)
  }

  test('two projects of one name live side by side, each with its own data, from version to version', async () => {
    const KEY = `it's "100 %" \\of\\ $HOME\nand #more`
    const setup = testSetup({ env: { KEY, GREETING: '$5' } })
    const first = version(1, { setup })
    expect((await deploy(first)).detail).toMatch(/^testhost · healthy on :\d+ · with database$/)
    expect(await ask(first, 'ana')).toBe('1: ana')
    expect(await ask(first, 'variables')).toBe(`${KEY}$5`)

    const files = ['node', '-p', 'fs.readdirSync("/shop").join()']
    expect(engine.docker('run', '--rm', first.plan.image, ...files)).toBe(
      '.env,.env.local,Dockerfile,README.md,compose.yaml,database,web.js',
    )

    const twin = version(2, { project: { ...first.project, id: `twin-${randomUUID()}` } })
    await deploy(twin)
    expect(await ask(twin, 'bruno')).toBe('2: bruno')

    const next = version(3, { setup, liveVersion: first.plan.version })
    await deploy(next)
    expect(await runningVariables(next)).toEqual({ KEY, GREETING: '$5' })
    expect(await ask(first)).toBe('1: ana')
    expect(await ask(next)).toBe('3: ana')
    expect(await ask(twin)).toBe('2: bruno')
  })

  test('what the versions share is as before after a kill, keeps its data, and outlives its host', async () => {
    const sharing = COMPOSE.replace('volumes:\n  data:', `${CACHE}volumes:\n  data:`)
    shop.write('compose.yaml', sharing)
    const project = { ...testStep({ ...given(), sha: null }).project, id: randomUUID() }
    const first = version(1, { project })
    const { compose } = first.plan
    await deploy(first)
    await ask(first, 'ana')
    expect(await keepStack(first, compose!)).toEqual([])
    const database = `${compose?.project}-database-1`
    const policy = () => engine.docker('inspect', '-f', '{{.HostConfig.RestartPolicy.Name}}', database)
    expect(policy()).toBe('unless-stopped')

    shop.write('compose.yaml', COMPOSE)
    shop.write('database/database.js', DATABASE.replace('end(all)', "end('new ' + all)"))
    const second = version(2, { project, liveVersion: first.plan.version })
    await HOST_STEPS.build_image(second)
    const killed = (line: RegExp) => {
      const { sha, setup } = { ...second.plan, setup: second.setup ?? undefined }
      return testStep({ ...second, sha, setup, plan: killedAt(line, second, sshCommand) })
    }
    const found = killed(/database-1 {2}Recreated/)
    expect(await undoChanges(found)).toMatchObject([{ kind: 'stack', to: 'cache, database as before' }])
    await expect.poll(() => ask(first).catch(() => ''), { timeout: 30_000 }).toBe('1: ana')
    expect(policy()).toBe('unless-stopped')

    const again = killed(/Container plovin-shop.* {2}Created/)
    await HOST_STEPS.start_container(again)
    expect(await ask(again)).toBe('2: new ana')
    const cache = `${compose?.project}-cache-1`
    expect(engine.docker('inspect', '-f', '{{.State.Status}}', cache)).toBe('running')
    expect(await keepStack(again, compose!)).toEqual([cache])
  })

  test('data is found again when nothing else is left on the host, and by nobody else', async () => {
    const id = randomUUID()
    const project = (id: string) => ({ project: { ...testStep({ ...given(), sha: null }).project, id } })
    const first = version(1, project(id))
    await deploy(first)
    await ask(first, 'ana')
    const { project: stack = '' } = first.plan.compose ?? {}
    engine.docker('rm', '-f', first.plan.container, `${stack}-database-1`)
    engine.docker('network', 'rm', stack)

    const stranger = version(2, project(randomUUID()))
    await deploy(stranger)
    expect(await ask(stranger)).toBe('2:')
    const next = version(3, project(id))
    await deploy(next)
    expect(await ask(next)).toBe('3: ana')
  })

  test('the live version with other variables starts beside itself, and its ports are known', async () => {
    const setup = testSetup({ buildOn: 'local', env: { GREETING: 'hello' } })
    const first = version(1, { setup })
    expect((await HOST_STEPS.build_image(first)).detail).toMatch(/^1 image · \d+ MB$/)
    expect((await HOST_STEPS.build_image(first)).detail).toMatch(/already built$/)
    await HOST_STEPS.start_container(first)

    const { sha, version: liveVersion } = first.plan
    const second = testStep({ ...given(), sha, liveVersion, setup: testSetup({ env: { GREETING: 'bye' } }) })
    second.plan.compose = structuredClone(first.plan.compose)
    await HOST_STEPS.start_container(second)
    expect(await ask(first, 'variables')).toMatch(/hello$/)
    expect(await ask(second, 'variables')).toMatch(/bye$/)

    // A host that has restarted doesn't start what its compose file doesn't say so of.
    engine.docker('stop', '-t', '1', `${second.plan.compose?.project}-database-1`)
    await HOST_STEPS.start_container(second)
    await expect.poll(() => ask(second).catch(() => ''), { timeout: 30_000 }).toMatch(/^1:/)

    const check = (ports: number[], id: string, configured = false) =>
      hostPortsCheck(login, ports, id, configured, engine.env)
    const ports = [first.plan.hostPort ?? 0, await freePort()]
    expect(await check(ports, first.project.id)).toMatchObject({ status: 'ok' })
    expect(await check(ports, 'other')).toMatchObject({
      status: 'warn',
      detail: expect.stringMatching(
        /^In use on the host: \d+ \(container plovin-shop-test-.*Versions alternate/,
      ),
    })
    expect(await check([login.port], 'other', true)).toMatchObject({
      status: 'fail',
      detail: expect.stringMatching(/outside Docker\)\. The new version can’t publish it\./),
    })
  })

  test.each([
    ['$AWAY', '/etc'],
    ['{ context: ., dockerfile: /etc/passwd }', '/etc/passwd'],
    ['{ context: ., additional_contexts: { keys: /etc/ssh } }', '/etc/ssh'],
    ['{ context: ., secrets: [key] }', '/etc/key'],
  ])('an image can’t be made of what isn’t in the repository: %s', async (build, outside) => {
    const secrets = 'secrets: { key: { file: /etc/key } }\n'
    shop.write('compose.yaml', `${COMPOSE.replace('build: .', `build: ${build}`)}${secrets}`)
    await expect(HOST_STEPS.build_image(version(1))).rejects.toThrow(
      `web builds from ${outside}, which isn’t in the repository.`,
    )
  })

  test('a stack that never gets ready says why, and its start ends with the deployment', async () => {
    shop.write('compose.yaml', COMPOSE.replace('/server/database.js', '-e "throw new Error(\'no disk\')"'))
    const failing = version(1)
    await expect(deploy(failing)).rejects.toThrow('database is stopped (exit 1), so web can’t start.')
    expect(failing.lines.join('\n')).toContain('dim Error: no disk')

    // Compose itself waits for the one before it starts the other.
    const waiting =
      '  worker: { image: "node:22-slim", command: node, depends_on: { database: { condition: service_healthy } } }'
    shop.write(
      'compose.yaml',
      COMPOSE.replace('http://127', 'no://127').replace('\nvolumes:', `\n${waiting}\nvolumes:`),
    )
    const stop = new AbortController()
    const step = version(2, { signal: stop.signal })
    const running = () => spawnSync('pgrep', ['-f', `${engine.folder}.*/stack/stack.json up`]).status === 0
    const deployed = deploy(step)
    await expect.poll(running, { timeout: 60_000 }).toBe(true)
    stop.abort()
    await expect(deployed).rejects.toThrow(Canceled)
    await expect.poll(running, { timeout: 60_000 }).toBe(false)
  })
})
