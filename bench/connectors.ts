// How soon a drawer shows how its tool stands, how soon a small change is live, and how fast an image travels: with a real
// Docker engine behind a real ssh server. Takes root on Linux. `node bench/run.mjs connectors`

import { execFileSync, spawnSync } from 'node:child_process'
import { randomFillSync } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { get } from 'node:http'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { dockerConnector } from '../main/connectors/docker/connector'
import { sshConnector } from '../main/connectors/ssh/connector'
import { keepConnected } from '../main/connectors/ssh/shared'
import { loadConfig, setConfig } from '../main/core/config'
import { fakeShell } from '../main/core/for-tests/fake-shell'
import { setShell } from '../main/core/shell'
import { smokeTest } from '../main/deploy/checks/smoke-test'
import { HOST_STEPS } from '../main/deploy/host/steps'
import { transferImage } from '../main/deploy/host/transfer-image'
import { cleanUp } from '../main/deploy/publish/clean-up'
import { configureProxy } from '../main/deploy/publish/configure-proxy'
import { createDns } from '../main/deploy/publish/create-dns'
import { testSetup, testStep } from '../main/deploy/steps/for-tests'
import type { StepFunction } from '../main/deploy/steps/records'
import { type RepositoryDefaults, setRepositories } from '../main/git/checkout-types'
import { writeSealed } from '../main/integrations'
import { importNode, startEngine } from '../test/deploy-host/engine'
import { startSshServer } from '../test/deploy-host/ssh-server'
import { startDns } from '../test/doubles/dns'
import { startHostedMcp } from '../test/doubles/hosted-mcp'
import { cloudflareAccount } from '../test/doubles/hosted-mcp/cloudflare'
import { startProxyManager } from '../test/doubles/proxy-manager'

const SERVERS = 10
const DRAWER_GOAL_MS = 1000
const KNOWN_GOAL_MS = 300
const CHANGE_GOAL_MS = 10_000
/** Far away, each login takes its time. */
const LOGINS_GOAL = 15
const IMAGE_BYTES = 100_000_000
/** What the same takes in a terminal. */
const IMAGE_GOAL = 1.5
const ROUNDS = 3

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const missed: string[] = []
function report(what: string, value: number, goal: number, unit = ' ms') {
  console.log(`  ${what.padEnd(52)} ${value.toFixed(unit === ' ms' ? 0 : 2)}${unit}`)
  if (value > goal) missed.push(`${what}: ${goal}${unit} at most`)
}

async function timed(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

const engine = await startEngine()
const here = await startEngine()
mkdirSync(join(engine.folder, 'ssh'))
const { PATH = '', DOCKER_HOST = '', DOCKER_CONFIG = '' } = engine.env
const server = await startSshServer(join(engine.folder, 'ssh'), { PATH, DOCKER_HOST, DOCKER_CONFIG })
/** It takes the call, and never says a word. */
const silent = createServer(() => {}).listen(0, '127.0.0.1')
const proxy = await startProxyManager()
const account = cloudflareAccount('example.com')
const cloudflare = await startHostedMcp({ log: join(folder, 'calls.jsonl'), tools: account.tools })
const { hostname } = testSetup()
const dns = await startDns({ [hostname]: ['127.0.0.1'] })

const log = join(engine.folder, 'ssh', 'sshd.log')
const loginsSoFar = () => readFileSync(log, 'utf8').split('Accepted ').length

async function measureDrawers() {
  const { port } = silent.address() as AddressInfo
  const servers = Array.from({ length: SERVERS }, (_, at) => ({
    ...server.login,
    id: `s${at}`,
    name: `Server ${at}`,
    ...(at === 0 && { port }),
  }))
  await writeSealed('ssh', 'servers', { servers })
  await writeSealed('docker', 'remote', { ...server.login, lifecycle: false })
  console.log(`A drawer, until it shows how its tool stands:`)
  report('Docker with its host', await timed(dockerConnector.status), DRAWER_GOAL_MS)
  report(`${SERVERS} servers, of which one is silent`, await timed(sshConnector.status), DRAWER_GOAL_MS)
  // What was found just now isn't looked for again.
  while ((await sshConnector.status()).ssh?.servers.some(({ checking }) => checking));
  await wait(2000)
  report('The servers once more, as they were last known', await timed(sshConnector.status), KNOWN_GOAL_MS)
}

const STEPS: [string, StepFunction][] = [
  ...Object.entries(HOST_STEPS),
  ['configure_proxy', configureProxy],
  ['create_dns', createDns],
  ['smoke_test', smokeTest],
]

/** Half of it can't be packed. */
async function measureImage() {
  const content = Buffer.alloc(IMAGE_BYTES, '{"name":"shop","price":12}\n')
  const sizes: number[][] = [[], []]
  const send = async (at: number, work: (image: string) => unknown) => {
    const image = `acme/photos:${sizes.flat().length}`
    randomFillSync(content, IMAGE_BYTES / 2)
    writeFileSync(join(folder, 'content'), content)
    const pack = spawnSync('tar', ['-C', folder, '-cf', '-', 'content'], { maxBuffer: 2 * IMAGE_BYTES })
    execFileSync('docker', ['import', '-', image], { env: here.env, input: pack.stdout, stdio: 'pipe' })
    sizes[at]?.push(await timed(() => work(image)))
  }
  for (let round = 0; round < ROUNDS; round++) {
    await send(0, image => {
      const { keyPath, port, user, host } = server.login
      const load = `${server.sshCommand} -i ${keyPath} -p ${port} ${user}@${host} 'gunzip | docker load'`
      execFileSync('sh', ['-c', `docker save ${image} | gzip -1 | ${load}`], { env: here.env, stdio: 'pipe' })
    })
    await send(1, image =>
      transferImage(
        testStep({
          host: server.login,
          checkout: { path: folder, display: '' },
          sha: null,
          env: here.env,
          plan: { image },
        }),
      ),
    )
  }
  const [typed = 0, ours = 0] = sizes.map(times => Math.min(...times))
  console.log(`\nAn image of 100 MB, which takes ${(typed / 1000).toFixed(1)} s in a terminal:`)
  report('Sent and loaded', ours / 1000, Number.POSITIVE_INFINITY, ' s')
  report('That is', ours / typed, IMAGE_GOAL, ' times')
}

async function measureChange() {
  importNode(engine)
  const path = join(folder, 'shop')
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', path, ...args], { encoding: 'utf8', stdio: 'pipe' }).trim()
  mkdirSync(path)
  git('init', '--quiet')
  git('config', 'user.name', 'Ines')
  git('config', 'user.email', 'ines@example.com')
  const dockerfile =
    'FROM node:22-slim\nCOPY . /shop\nRUN node -e "setTimeout(() => {}, 3000)"\nCMD ["node", "/shop/server.js"]\n'
  writeFileSync(join(path, 'Dockerfile'), dockerfile)
  const visit = () =>
    new Promise<string>((resolve, reject) => {
      const options = { host: '127.0.0.1', port: proxy.port, headers: { host: hostname }, agent: false }
      get(options, async answer => resolve(await text(answer))).on('error', reject)
    })
  const build = (version: string) => {
    writeFileSync(
      join(path, 'server.js'),
      `require('http').createServer((_, answer) => answer.end('${version}')).listen(3000)\n`,
    )
    git('add', '--all')
    git('commit', '--quiet', '--message', version)
    return git('rev-parse', 'HEAD')
  }
  let liveVersion: string | null = null
  const deploy = async (sha: string, seen: (step: string, ms: number, logins: number) => void) => {
    // As the stages do.
    const leave = await keepConnected(server.login, process.env)
    const step = testStep({
      host: server.login,
      checkout: { path, display: path },
      sha,
      liveVersion,
      setup: testSetup({ dnsTarget: '127.0.0.1' }),
    })
    for (const [name, work] of [...STEPS, ['clean-up', cleanUp] as const]) {
      const before = loginsSoFar()
      const ms = await timed(() => work(step))
      seen(name, ms, loginsSoFar() - before)
    }
    leave()
    liveVersion = step.plan.version
  }
  await deploy(build('first'), () => {})
  build('alone')
  const alone = await timed(() => engine.docker('build', '--quiet', path))
  const second = build('second')
  let live = 0
  let done = 0
  let over = false
  const start = performance.now()
  const visitor = (async () => {
    while (!over && (await visit().catch(() => '')) !== 'second') await wait(20)
    live = performance.now() - start
  })()
  let logins = 0
  console.log(`\nA small change, whose build alone takes ${(alone / 1000).toFixed(1)} s:`)
  try {
    await deploy(second, (name, ms, own) => {
      logins += own
      if (name === 'smoke_test') done = performance.now() - start
      console.log(`    ${name.padEnd(50)} ${ms.toFixed(0)} ms, ${own} logins`)
    })
  } finally {
    over = true
  }
  await visitor
  report('Live after the build', live - alone, CHANGE_GOAL_MS)
  report('Done after the build', done - alone, CHANGE_GOAL_MS)
  report('Logins', logins, LOGINS_GOAL, '')
}

try {
  setShell(fakeShell(folder))
  setConfig({
    ...loadConfig({
      PLOVIN_ENV: 'test',
      PLOVIN_SHELL_ENV: 'inherit',
      PLOVIN_CLOUDFLARE_MCP_URL: cloudflare.url,
    }),
    testMode: true,
    testProxyPort: proxy.port,
    dnsServers: [dns.address],
    sshCommand: server.sshCommand,
  })
  Object.assign(process.env, engine.env)
  setRepositories({
    getDefaults: async () => ({}) as RepositoryDefaults,
    findCheckout: async () => null,
    ensureCheckout: async () => ({ ok: false, message: '' }),
    cloneAnew: async () => {},
    gitToken: async () => null,
    githubRepo: () => null,
    remoteSettings: async () => ({}),
    remoteEnv: async (_, env) => env,
  })
  await writeSealed('cloudflare', 'oauth', { tokens: cloudflare.issueTokens() })
  await writeSealed('nginx_proxy_manager', 'login', proxy.login)
  await measureDrawers()
  await measureChange()
  await measureImage()
  if (missed.length) {
    console.log(`\nMissed:\n  ${missed.join('\n  ')}`)
    process.exitCode = 1
  }
} finally {
  silent.close()
  await Promise.all([server.stop(), proxy.close(), cloudflare.close(), dns.close()])
  await Promise.all([engine.stop(), here.stop()])
  rmSync(folder, { recursive: true, force: true })
}
