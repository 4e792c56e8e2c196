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
import { timed } from './figures'

const SERVERS = 10
const DRAWER_GOAL_MS = 1000
/** For a drawer that is opened once more. */
const REOPENED_GOAL_MS = 300
const CHANGE_GOAL_MS = 10_000
/** The most logins to the host for one deployment: on a server that is far away, each takes its time. */
const LOGINS_GOAL = 15
const IMAGE_BYTES = 100_000_000
/** How many times as long as the same commands in a terminal the application may take for an image. */
const IMAGE_GOAL = 1.5
const ROUNDS = 3

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
/** What the measurement says at its end, for each goal that wasn't reached. */
const missedGoals: string[] = []
function report(what: string, value: number, goal: number, unit = ' ms') {
  console.log(`  ${what.padEnd(52)} ${value.toFixed(unit === ' ms' ? 0 : 2)}${unit}`)
  if (value > goal) missedGoals.push(`${what}: ${goal}${unit} at most`)
}

/** The Docker engine of the server that is deployed to. */
const engine = await startEngine()
/** The one of the user's computer, where images are built. */
const localEngine = await startEngine()
mkdirSync(join(engine.folder, 'ssh'))
const { PATH = '', DOCKER_HOST = '', DOCKER_CONFIG = '' } = engine.env
const server = await startSshServer(join(engine.folder, 'ssh'), { PATH, DOCKER_HOST, DOCKER_CONFIG })
/** A server that takes the call, and never says a word. */
const silentServer = createServer(() => {}).listen(0, '127.0.0.1')
const proxy = await startProxyManager()
const account = cloudflareAccount('example.com')
const cloudflare = await startHostedMcp({ log: join(folder, 'calls.jsonl'), tools: account.tools })
const { hostname } = testSetup()
const dns = await startDns({ [hostname]: ['127.0.0.1'] })

const log = join(engine.folder, 'ssh', 'sshd.log')
const loginsSoFar = () => readFileSync(log, 'utf8').split('Accepted ').length

async function measureDrawers() {
  const { port } = silentServer.address() as AddressInfo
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

  // The last answer is shown again only once all servers have been checked, the silent one too.
  while ((await sshConnector.status()).ssh?.servers.some(({ checking }) => checking));
  await wait(2000)
  report('The servers once more, as they were last known', await timed(sshConnector.status), REOPENED_GOAL_MS)
}

const STEPS: [string, StepFunction][] = [
  ...Object.entries(HOST_STEPS),
  ['configure_proxy', configureProxy],
  ['create_dns', createDns],
  ['smoke_test', smokeTest],
]

/** Sends an image to the host by turns: as a person would in a terminal, and as the application does. */
async function measureImage() {
  // Its second half is filled with random bytes for each image, which can't be compressed.
  const content = Buffer.alloc(IMAGE_BYTES, '{"name":"shop","price":12}\n')
  const terminalTimes: number[] = []
  const applicationTimes: number[] = []
  /** Makes a new image, since the host wouldn't take in the same one twice. */
  const timeOfNewImage = async (send: (image: string) => unknown) => {
    const image = `acme/photos:${terminalTimes.length + applicationTimes.length}`
    randomFillSync(content, IMAGE_BYTES / 2)
    writeFileSync(join(folder, 'content'), content)
    const pack = spawnSync('tar', ['-C', folder, '-cf', '-', 'content'], { maxBuffer: 2 * IMAGE_BYTES })
    execFileSync('docker', ['import', '-', image], {
      env: localEngine.env,
      input: pack.stdout,
      stdio: 'pipe',
    })
    return timed(() => send(image))
  }
  for (let round = 0; round < ROUNDS; round++) {
    const terminalMs = await timeOfNewImage(image => {
      const { keyPath, port, user, host } = server.login
      const load = `${server.sshCommand} -i ${keyPath} -p ${port} ${user}@${host} 'gunzip | docker load'`
      const command = `docker save ${image} | gzip -1 | ${load}`
      execFileSync('sh', ['-c', command], { env: localEngine.env, stdio: 'pipe' })
    })
    terminalTimes.push(terminalMs)

    const applicationMs = await timeOfNewImage(image =>
      transferImage(
        testStep({
          host: server.login,
          checkout: { path: folder, display: '' },
          sha: null,
          env: localEngine.env,
          plan: { image },
        }),
      ),
    )
    applicationTimes.push(applicationMs)
  }

  const terminalMs = Math.min(...terminalTimes)
  const applicationMs = Math.min(...applicationTimes)
  console.log(`\nAn image of 100 MB, which takes ${(terminalMs / 1000).toFixed(1)} s in a terminal:`)
  report('Sent and loaded', applicationMs / 1000, Number.POSITIVE_INFINITY, ' s')
  report('That is', applicationMs / terminalMs, IMAGE_GOAL, ' times')
}

/** Deploys a product, changes a line of it, and looks how long it takes until visitors get the new version. */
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
  /** Commits a server that answers with this version, and gives the commit. */
  const commitVersion = (version: string) => {
    writeFileSync(
      join(path, 'server.js'),
      `require('http').createServer((_, answer) => answer.end('${version}')).listen(3000)\n`,
    )
    git('add', '--all')
    git('commit', '--quiet', '--message', version)
    return git('rev-parse', 'HEAD')
  }
  let liveVersion: string | null = null
  const deploy = async (sha: string, onStep: (step: string, ms: number, logins: number) => void) => {
    // The stages keep the connection open while they deploy, too.
    const disconnect = await keepConnected(server.login, process.env)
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
      onStep(name, ms, loginsSoFar() - before)
    }
    disconnect()
    liveVersion = step.plan.version
  }
  await deploy(commitVersion('first'), () => {})
  commitVersion('alone')
  const buildMs = await timed(() => engine.docker('build', '--quiet', path))
  const second = commitVersion('second')

  let liveMs = 0
  let doneMs = 0
  let isOver = false
  const start = performance.now()
  const visitor = (async () => {
    while (!isOver && (await visit().catch(() => '')) !== 'second') await wait(20)
    liveMs = performance.now() - start
  })()
  let logins = 0
  console.log(`\nA small change, whose build alone takes ${(buildMs / 1000).toFixed(1)} s:`)
  try {
    await deploy(second, (name, ms, stepLogins) => {
      logins += stepLogins
      if (name === 'smoke_test') doneMs = performance.now() - start
      console.log(`    ${name.padEnd(50)} ${ms.toFixed(0)} ms, ${stepLogins} logins`)
    })
  } finally {
    isOver = true
  }
  await visitor
  report('Live after the build', liveMs - buildMs, CHANGE_GOAL_MS)
  report('Done after the build', doneMs - buildMs, CHANGE_GOAL_MS)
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
  if (missedGoals.length) {
    console.log(`\nMissed:\n  ${missedGoals.join('\n  ')}`)
    process.exitCode = 1
  }
} finally {
  silentServer.close()
  await Promise.all([server.stop(), proxy.close(), cloudflare.close(), dns.close()])
  await Promise.all([engine.stop(), localEngine.stop()])
  rmSync(folder, { recursive: true, force: true })
}
