// How soon the page of the test deployment shows how it stands, how soon a deployment of a large repository is at its first
// step, and how soon a line of a long build is on the screen: with a real Docker engine behind a real ssh server. Takes root on
// Linux. `node bench/run.mjs test-deploy`

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { config, setConfig } from '../main/core/config'
import { ensureCheckout } from '../main/git'
import { writeSealed } from '../main/integrations'
import { must } from '../main/session/for-tests'
import { pushesOf } from '../main/shell/window/news'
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
import { median, reportFigure, timed } from './figures'
import { fillRepository, startProject } from './project'
import { delayRequests, openScreen, type StageScreen } from './screen'

const FILES = 50_000
const HOSTNAME = 'shop.test.example.com'
const FAR_MS = 50
const DEPLOYMENTS = 3
const PAGE_VISITS = 9
/** As many as a build of half an hour prints, with ten a second. */
const EARLIER_LINES = 18_000
const WATCHED_MS = 6000
const LONGEST_MS = 600_000
/** All in milliseconds, but for a push, which is in characters. */
const GOALS = { page: 300, firstStep: 5000, line: 500, push: 3000 }

const PRODUCT = {
  Dockerfile: 'FROM node:22-slim\nCOPY print.js /\nRUN node /print.js\n',
  // First it prints as fast as the builder lets it, then as a build does.
  'print.js': `let left = ${EARLIER_LINES}
const early = setInterval(() => {
  for (let at = 0; at < 200; at++) console.log('Compiled module ' + left-- + ' of the shop')
  if (left > 0) return
  clearInterval(early)
  setInterval(() => console.log('Printed at ' + Date.now()), 100)
}, 60)
`,
}

type Screen = StageScreen<Stage08View>

/** How long the page takes to get its view, at best: whatever else runs here only adds to it. */
async function timeToPage({ ask }: Screen, { reload }: { reload: boolean }): Promise<number> {
  const times: number[] = []
  while (times.length < PAGE_VISITS) times.push(await timed(() => ask('state', reload)))
  return Math.min(...times)
}

/** From the click until the screen shows the first step. The deployment goes on. */
const timeToFirstStep = ({ ask, shownView }: Screen): Promise<number> =>
  timed(async () => {
    await ask('start')
    while (!shownView()?.working?.step) {
      const error = shownView()?.error
      if (error) throw new Error(error)
      await wait(5)
    }
  })

/**
 * Looks at what the window is sent while the build prints: how old the oldest new line in a push usually is, and how many
 * characters a push has at most.
 */
async function watchBuild({ window, shownView }: Screen): Promise<{ lineAgeMs: number; longest: number }> {
  const linesPrintedAt = () =>
    shownView()?.steps.flatMap(({ lines }) =>
      lines.flatMap(({ text }) => Number(/Printed at (\d+)/.exec(text)?.[1]) || []),
    ) ?? []
  while (!linesPrintedAt().length) {
    if (!shownView()?.working) throw new Error(shownView()?.steps[0]?.error ?? 'The build has ended.')
    await wait(5)
  }

  // The first push of a view sends all of it, and later ones only what is new. So the first doesn't count.
  const { next } = pushesOf()
  next(...window.pushed.at(-1)!)
  const ages: number[] = []
  const lengths: number[] = []
  let countedPushes = window.pushed.length
  let newestLine = Math.max(...linesPrintedAt())
  for (const end = performance.now() + WATCHED_MS; performance.now() < end; await wait(2)) {
    if (window.pushed.length === countedPushes) continue
    for (const push of window.pushed.slice(countedPushes)) lengths.push(JSON.stringify(next(...push)).length)
    countedPushes = window.pushed.length

    const newLines = linesPrintedAt().filter(time => time > newestLine)
    if (!newLines.length) continue
    ages.push(Date.now() - Math.min(...newLines))
    newestLine = Math.max(...newLines)
  }
  return { lineAgeMs: median(ages), longest: Math.max(...lengths) }
}

const reportMs = (what: string, ms: number, goal: number) =>
  reportFigure(what, { value: ms, shown: `${ms.toFixed()} ms`, goal })

const engine = await startEngine()
const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const server = await serverProcess(join(folder, 'services'))
const proxy = await startProxyManager()
const dns = await startDns({ [HOSTNAME]: ['127.0.0.1'] })
mkdirSync(join(engine.folder, 'ssh'))
const { PATH = '', DOCKER_HOST = '', DOCKER_CONFIG = '' } = engine.env
const host = await startSshServer(join(engine.folder, 'ssh'), { PATH, DOCKER_HOST, DOCKER_CONFIG })

/** A project whose next stage is the test deployment, set up for this host, with the longest conversation that is kept. */
async function prepareStage(): Promise<Screen> {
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

  const { messages } = conversationOf(id)
  for (let count = 0; count < 100; count++) {
    messages.push(newMessage('agent', 'It misses a variable. '.repeat(360)))
  }
  saveConversation(id)

  const ensured = await ensureCheckout(id, repositoryUrl, process.env)
  if (!ensured.ok) throw new Error(ensured.message)
  return openScreen(shell, { area: 'stage08', projectId: id, store, longestWorkMs: LONGEST_MS })
}

try {
  const screen = await prepareStage()
  // The application prints what it does, and would bury the figures.
  console.log = () => {}

  const cancel = async () => {
    await screen.ask('cancel')
    await screen.waitUntilIdle()
  }
  const firstStepTimes = [await timeToFirstStep(screen)]
  while (firstStepTimes.length < DEPLOYMENTS) {
    await cancel()
    firstStepTimes.push(await timeToFirstStep(screen))
  }
  reportMs(`from the click to the first step, ${FILES} files`, Math.min(...firstStepTimes), GOALS.firstStep)

  // The last deployment still builds.
  const { lineAgeMs, longest } = await watchBuild(screen)
  reportMs(`a line of the build, after ${EARLIER_LINES} others`, lineAgeMs, GOALS.line)
  reportFigure('the most that a push sends', {
    value: longest,
    shown: `${longest.toFixed()} characters`,
    goal: GOALS.push,
  })
  await cancel()

  for (const farMs of [0, FAR_MS]) {
    delayRequests(farMs)
    const distance = farMs ? `, the service ${FAR_MS} ms away` : ''
    reportMs(`the page, opened again${distance}`, await timeToPage(screen, { reload: false }), GOALS.page)
    reportMs(`the page, read anew${distance}`, await timeToPage(screen, { reload: true }), GOALS.page)
  }
} finally {
  delayRequests(0)
  await Promise.all([proxy.close(), dns.close(), host.stop(), server.kill()])
  await engine.stop()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
