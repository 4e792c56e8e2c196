// How soon the page of the test deployment shows how it stands, how soon a deployment of a large repository is at its first
// step, and how soon a line of a long build is on the screen: with a real Docker engine behind a real ssh server. Takes root on
// Linux. `node bench/run.mjs test-deploy`

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { config, setConfig } from '../main/core/config'
import type { Result } from '../main/core/result'
import { ensureCheckout } from '../main/git'
import { writeSealed } from '../main/integrations'
import { must } from '../main/session/for-tests'
import { pushesOf } from '../main/shell/window/news'
import { isIdle } from '../main/stages/common/work'
import { registerTestDeployment } from '../main/stages/test-deploy'
import { autoFixes } from '../main/stages/test-deploy/autopilot/state'
import { conversationOf, newMessage, saveConversation } from '../main/stages/test-deploy/chat/conversation'
import type { Stage08View } from '../main/stages/test-deploy/records'
import { saveSetup } from '../main/stages/test-deploy/setup/store'
import { store } from '../main/stages/test-deploy/store'
import { serverProcess } from '../services/for-tests/process'
import { importNode, startEngine } from '../test/deploy-host/engine'
import { startSshServer } from '../test/deploy-host/ssh-server'
import { startDns } from '../test/doubles/dns'
import { startProxyManager } from '../test/doubles/proxy-manager'
import { fillRepository, startProject } from './project'

const FILES = 50_000
const HOSTNAME = 'shop.test.example.com'
const FAR_MS = 50
const ROUNDS = 3
const LOOKS = 9
/** Of half an hour, ten a second. */
const EARLIER_LINES = 18_000
const WATCHED_MS = 6000
const LONGEST_MS = 600_000
const GOALS = { look: 300, firstStep: 5000, line: 500, push: 3000 }

const PRODUCT = {
  Dockerfile: 'FROM node:22-slim\nCOPY print.js /\nRUN node /print.js\n',
  // As fast as the builder lets it, then as a build does.
  'print.js': `let left = ${EARLIER_LINES}
const early = setInterval(() => {
  for (let at = 0; at < 200; at++) console.log('Compiled module ' + left-- + ' of the shop')
  if (left > 0) return
  clearInterval(early)
  setInterval(() => console.log('Printed at ' + Date.now()), 100)
}, 60)
`,
}

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const { log } = console

/** Between here and the pipeline service. */
let delayMs = 0
const fetchNow = globalThis.fetch
globalThis.fetch = async (...request) => {
  if (delayMs) await wait(delayMs)
  return fetchNow(...request)
}

const middle = (values: number[]) =>
  values.sort((one, other) => one - other)[values.length >> 1] ?? Number.NaN

const engine = await startEngine()
const server = await serverProcess(join(folder, 'services'))
const proxy = await startProxyManager()
const dns = await startDns({ [HOSTNAME]: ['127.0.0.1'] })
mkdirSync(join(engine.folder, 'ssh'))
const { PATH = '', DOCKER_HOST = '', DOCKER_CONFIG = '' } = engine.env
const host = await startSshServer(join(engine.folder, 'ssh'), { PATH, DOCKER_HOST, DOCKER_CONFIG })
try {
  importNode(engine)
  const repositoryUrl = fillRepository(folder, FILES, PRODUCT)
  const { shell, id } = await startProject(folder, server, { repositoryUrl, stage: 8 })
  setConfig({
    ...config(),
    testMode: true,
    testProxyPort: proxy.port,
    dnsServers: [dns.address],
    sshCommand: host.sshCommand,
  })
  registerTestDeployment()
  await writeSealed('nginx_proxy_manager', 'login', proxy.login)
  await writeSealed('docker', 'remote', host.login)
  must(await saveSetup(id, { hostname: HOSTNAME, containerPort: 3000 }, 'docker'))
  autoFixes.choose(id, false)
  // The longest conversation that is kept.
  const { messages } = conversationOf(id)
  for (let left = 100; left; left--) messages.push(newMessage('agent', 'It misses a variable. '.repeat(360)))
  saveConversation(id)
  const ensured = await ensureCheckout(id, repositoryUrl, process.env)
  if (!ensured.ok) throw new Error(ensured.message)

  const window = shell.windows.create()
  const shown = () => window.pushed.at(-1)?.[1] as Stage08View | undefined
  const ask = async (what: string, ...more: unknown[]) =>
    must((await shell.ask(`stage08:${what}`, id, ...more)) as Result<Stage08View>)
  const idle = async () => isIdle(must(await store.recordOf(id)), LONGEST_MS)

  /** At best: whatever else runs here only adds to it. */
  const look = async (reload: boolean) => {
    const times: number[] = []
    for (let left = LOOKS; left; left--) {
      const from = performance.now()
      await ask('state', reload)
      times.push(performance.now() - from)
    }
    return Math.min(...times)
  }

  /** From the click until the screen shows it. */
  const firstStep = async () => {
    const from = performance.now()
    await ask('start')
    while (!shown()?.working?.step) {
      if (shown()?.error) throw new Error(shown()?.error ?? '')
      await wait(5)
    }
    return performance.now() - from
  }

  /** How old the oldest line is that a push brings, and how much each push sends. */
  const watchBuild = async () => {
    const printed = () =>
      shown()?.steps.flatMap(({ lines }) =>
        lines.flatMap(({ text }) => Number(/Printed at (\d+)/.exec(text)?.[1]) || []),
      ) ?? []
    while (!printed().length) {
      if (!shown()?.working) throw new Error(shown()?.steps[0]?.error ?? 'The build has ended.')
      await wait(5)
    }
    const { next } = pushesOf()
    next(...window.pushed.at(-1)!)
    const ages: number[] = []
    const sizes: number[] = []
    let seen = window.pushed.length
    let last = Math.max(...printed())
    for (const end = performance.now() + WATCHED_MS; performance.now() < end; await wait(2)) {
      if (window.pushed.length === seen) continue
      for (const push of window.pushed.slice(seen)) sizes.push(JSON.stringify(next(...push)).length)
      seen = window.pushed.length
      const fresh = printed().filter(time => time > last)
      if (!fresh.length) continue
      ages.push(Date.now() - Math.min(...fresh))
      last = Math.max(...fresh)
    }
    return { age: middle(ages), most: Math.max(...sizes) }
  }

  // What the work says of itself is no figure.
  console.log = () => {}
  let isGood = true
  const tell = (what: string, value: number, unit: string, goal: number) => {
    isGood &&= value <= goal
    log(`${value <= goal ? 'ok  ' : 'SLOW'} ${what}: ${value.toFixed()}${unit} (goal ${goal})`)
  }

  const times: number[] = []
  for (let left = ROUNDS; left; left--) {
    times.push(await firstStep())
    if (left === 1) break
    await ask('cancel')
    await idle()
  }
  tell(`from the click to the first step, ${FILES} files`, Math.min(...times), ' ms', GOALS.firstStep)
  const { age, most } = await watchBuild()
  tell(`a line of the build, after ${EARLIER_LINES} others`, age, ' ms', GOALS.line)
  tell('the most that a push sends', most, ' characters', GOALS.push)
  await ask('cancel')
  await idle()
  for (delayMs of [0, FAR_MS]) {
    const far = delayMs ? `, the service ${FAR_MS} ms away` : ''
    tell(`the page, opened again${far}`, await look(false), ' ms', GOALS.look)
    tell(`the page, read anew${far}`, await look(true), ' ms', GOALS.look)
  }
  process.exitCode = isGood ? 0 : 1
} finally {
  delayMs = 0
  await Promise.all([proxy.close(), dns.close(), host.stop(), server.kill()])
  await engine.stop()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
