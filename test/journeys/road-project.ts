// The beginning of the whole road: a person with all tools, a new project, and what stands in for the outside world.

import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import type { GateMode } from '../../main/session/records'
import { findBrowser } from '../../scripts/browser.mjs'
import type { DeployHost } from '../deploy-host'
import { startDns } from '../doubles/dns'
import { startGitHub } from '../doubles/github'
import { startModel } from '../doubles/model/start'
import { installPenDev } from '../doubles/pen-dev'
import { programDoubles, type TurnStep } from '../doubles/programs'
import { startProxyManager } from '../doubles/proxy-manager'
import { anotherComputer, openWorld, startApplication, type World } from './application'
import { picture } from './picture'
import { GREETING, PRODUCT } from './road-product'
import { installVask } from './tools'

export const ADDRESSES = { test: 'test.guest-book.localhost', production: 'guest-book.localhost' }
export const PREMISE = 'Guests of a small hotel leave a greeting that the host looks after.'

/** How often each turn is planned. A turn that something has stopped is taken once more, and does the same then. */
const MOST_TURNS = 20

interface RoadOptions {
  /** How long the agent thinks after each file, so that it can be caught with half of its work. */
  pauseMs?: number
}

/** `start` starts the application, also once more after it was killed; `addComputer` gives a colleague one of their own. */
export async function prepareRoad(
  { engine, login, sshCommand }: DeployHost,
  { pauseMs = 0 }: RoadOptions = {},
) {
  const model = await startModel()
  const world = await openWorld({ models: model.address })

  const github = await startGitHub({
    folder: join(world.folder, 'github'),
    log: join(world.folder, 'github.log'),
  })
  const proxy = await startProxyManager()
  const dns = await startDns({ [ADDRESSES.test]: ['127.0.0.1'], [ADDRESSES.production]: ['127.0.0.1'] })
  onTestFinished(async () => {
    await Promise.all([github.close(), proxy.close(), dns.close()])
  })

  const { DOCKER_HOST = '', DOCKER_CONFIG = '' } = engine.env

  function prepareComputer(computer: World) {
    const pen = installPenDev(join(computer.folder, 'apps'))
    onTestFinished(pen.close)
    const programs = programsIn(computer.folder, pauseMs)
    const start = (env: Record<string, string> = {}) =>
      startApplication({
        world: computer,
        env: {
          ...env,
          ...github.env,
          ...programs.env,
          DOCKER_HOST,
          DOCKER_CONFIG,
          PLOVIN_SSH_COMMAND: sshCommand,
          PLOVIN_TEST_PROXY_PORT: String(proxy.port),
          PLOVIN_DNS_SERVERS: dns.address,
          PLAYWRIGHT_MCP_EXECUTABLE_PATH: findBrowser() ?? '',
          PLOVIN_MCP_SERVER: '1',
        },
      })
    return { programs, start, pen }
  }

  const addComputer = () => prepareComputer(anotherComputer(world))
  return { world, github, proxy, login, ...prepareComputer(world), addComputer }
}

/** Claude Code builds the product, mends its failing test, and adds a search in the second round. */
function programsIn(folder: string, pauseMs: number) {
  const programs = programDoubles(join(folder, 'programs'), ['npm', 'claude', 'playwright-mcp'])
  installVask(programs)

  const plan = (match: RegExp, steps: TurnStep[]) => {
    const slowSteps = steps.flatMap(step => [step, { wait: pauseMs }])
    for (let turns = 0; turns < MOST_TURNS; turns++) programs.planTurn(match, slowSteps)
  }

  plan(/^Implement VASK task VASK-1 /m, [
    ...Object.entries(PRODUCT).map(([write, content]) => ({ write, content })),
    { say: 'The book is there.\n\nCOMMIT: feat(book): let guests sign' },
  ])
  plan(/^Fix this finding in “/m, [
    { write: 'greet.js', content: GREETING.replace('Hello', 'Welcome') },
    { say: 'It greets as the test wants it.\n\nCOMMIT: fix(book): welcome guests' },
  ])
  // The second round begins with a wish from the backlog.
  plan(/^Implement VASK task VASK-3 /m, [
    { write: 'server.js', content: PRODUCT['server.js']!.replace('</h1>', '</h1><input type="search">') },
    { say: 'Greetings can be searched.\n\nCOMMIT: feat(book): search the greetings' },
  ])
  return programs
}

/**
 * A pipeline with all ten stages: what testing or the validation finds goes back to the code, and after a release the next round
 * can begin. Answers the template's id.
 */
export const publishLoop = (page: Page, gate: GateMode = 'approval') =>
  page.evaluate(async gate => {
    const { templates } = window.plovin!
    const kinds = {
      premise: 'Premise',
      features: 'Features',
      visual_identity: 'Identity',
      screen_flow: 'Screens',
      phase_breakdown: 'Phases',
      implementation: 'Build',
      testing: 'Testing',
      deploy_test: 'Test deployment',
      validation: 'Validation',
      deploy_production: 'Production',
    }
    const backToCode = { action: 'return', returnToStageId: 'implementation', maxAttempts: 2 } as const
    const created = await templates.create({
      name: 'The whole road',
      description: '',
      isDefault: false,
      kind: 'loop',
      stages: Object.entries(kinds).map(([kind, name]) => ({
        id: kind,
        kind: kind as keyof typeof kinds,
        name,
        artifactName: '',
        tools: ['claude_code'],
        gate,
        maxAttempts: 3,
        mode: null,
      })),
      loop: {
        reentryStageId: 'features',
        trigger: 'manual',
        carryOver: 'approved_artifacts',
        phases: [
          { id: 'check', name: 'Check', stageIds: ['testing'], onFailure: backToCode },
          { id: 'prove', name: 'Prove', stageIds: ['deploy_test', 'validation'], onFailure: backToCode },
        ],
      },
    })
    if (!created.ok) throw new Error(created.error.message)
    const published = await templates.publish(created.data.id, created.data.version)
    if (!published.ok) throw new Error(published.error.message)
    return created.data.id
  }, gate)

/** From the list of projects to the first stage, which begins at once. */
export async function createProject(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'New project', exact: true }).first().click()
  await page.getByLabel('Project name').fill('Guest Book')
  await page.getByLabel('Premise').fill(PREMISE)
  await page.getByLabel('Owner').selectOption('acme')
  await page.getByText('The whole road').click()
  await picture(page, 'road-new')
  await page.getByRole('button', { name: 'Create project' }).click()
}
