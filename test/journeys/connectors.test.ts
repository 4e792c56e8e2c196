// What one person connects serves the whole workspace, whatever others lack on their own computers, and outlives a crash.

import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { addHelloWorld, type DeployHost, startDeployHost } from '../deploy-host'
import { startGitHub } from '../doubles/github'
import { programDoubles } from '../doubles/programs'
import { type ProxyManagerDouble, startProxyManager } from '../doubles/proxy-manager'
import { type SlackDouble, startSlack } from '../doubles/slack'
import {
  addAccountFor,
  anotherComputer,
  openWorld,
  signIn,
  startApplication,
  type World,
} from './application'

const root = join(import.meta.dirname, '..', '..')
const host = await startDeployHost()

const TOOLS = ['claude_code', 'github', 'docker', 'nginx_proxy_manager', 'slack']
const BRUNO = 'bruno@halden.example'
const ANSWERING = /^Docker \d.* · answering$/

/** The screen where tools are set up, as somebody works with it. */
function integrationsOf(page: Page) {
  return {
    rows: page.locator('[data-tool]'),
    drawers: page.getByRole('region'),
    show: () => page.getByRole('link', { name: 'Integrations' }).click(),
    async open(tool: string, name: string) {
      await page
        .locator(`[data-tool="${tool}"]`)
        .getByRole('button', { name: new RegExp(`^${name}`) })
        .click()
      const drawer = page.getByRole('region', { name, exact: true })
      const button = (label: string | RegExp) => drawer.getByRole('button', { name: label, exact: true })
      return {
        drawer,
        button,
        enter: async (fields: Record<string, string>) => {
          for (const [label, value] of Object.entries(fields)) {
            await drawer.getByLabel(label, { exact: true }).fill(value)
          }
          await button('Save and check').click()
        },
        connect: async () => {
          await button(`Connect ${name}`).click()
          await drawer.getByText('Connected to the pipeline').waitFor()
        },
      }
    },
    async testAll() {
      await page.getByRole('button', { name: 'Test all connections' }).click()
      return page.getByText(/^(?:All \d+ passed|\d+ of \d+ failed)$/).textContent()
    },
    /** What the workspace knows of its tools. */
    async known() {
      const answer = await page.evaluate(() => window.plovin!.integrations.list())
      return answer.ok ? answer.data : []
    },
  }
}

/** He may change the workspace's tools, and has none of them. */
async function inviteBruno(world: World, page: Page): Promise<void> {
  await addAccountFor(BRUNO, world)
  const invited = await page.evaluate(
    email => window.plovin!.workspace.invite(email, 'product_builder'),
    BRUNO,
  )
  expect(invited).toMatchObject({ ok: true })
}

/** The first stage needs all of them. */
async function publishTemplate(page: Page): Promise<void> {
  await page.evaluate(async tools => {
    const { templates } = window.plovin!
    const created = await templates.create({
      name: 'With everything',
      description: '',
      isDefault: false,
      kind: 'linear',
      loop: null,
      stages: [
        {
          id: 'premise',
          kind: 'premise',
          name: 'Premise',
          artifactName: '',
          tools,
          gate: 'approval',
          maxAttempts: 3,
          mode: null,
        },
      ],
    })
    if (!created.ok) throw new Error(created.error.message)
    await templates.publish(created.data.id)
  }, TOOLS)
}

type Asked = Pick<ProxyManagerDouble | SlackDouble, 'calls' | 'plan'>

/** Ends when the call has come, and waits for its answer. */
async function unanswered(double: Asked, call: string, work: () => Promise<void>): Promise<void> {
  const made = () => double.calls.filter(one => one === call).length
  const before = made()
  double.plan(call, 'silence')
  await work()
  await expect.poll(made).toBeGreaterThan(before)
}

/** Two computers: Ana's has it all, Bruno's nothing of it. */
async function prepare({ engine, sshCommand }: DeployHost) {
  addHelloWorld(engine)
  const world = await openWorld()
  const github = await startGitHub({
    folder: join(world.folder, 'github'),
    log: join(world.folder, 'github.log'),
  })
  const proxy = await startProxyManager()
  const slack = await startSlack()
  for (const double of [github, proxy, slack]) onTestFinished(() => double.close())
  const programs = programDoubles(join(world.folder, 'programs'), ['npm', 'claude'])
  execFileSync(process.execPath, [join(root, 'vask/bin/vask.js'), 'install', '--quiet'], {
    env: programs.env,
  })
  const outside = { ...github.env, PLOVIN_SLACK_API_URL: slack.url }
  const hers = {
    ...engine.env,
    ...programs.env,
    ...outside,
    PATH: [programs.env.PATH, engine.env.PATH].join(delimiter),
    PLOVIN_SSH_COMMAND: sshCommand,
  }
  return {
    world,
    proxy,
    slack,
    startAna: () => startApplication({ world, env: hers }),
    startBruno: () =>
      startApplication({
        world: anotherComputer(world),
        env: { ...outside, DOCKER_HOST: 'unix:///nowhere' },
      }),
  }
}

test.runIf(host)('what one person connects is nobody else’s to lose, and outlives a crash', async () => {
  const { world, proxy, slack, startAna, startBruno } = await prepare(host!)
  const { login } = host!
  const starting = startBruno()
  let ana = await startAna()
  const { page } = ana
  await signIn(page, 'ana@halden.example', 'Halden Works')
  let hers = integrationsOf(page)
  await hers.show()
  await publishTemplate(page)
  await inviteBruno(world, page)
  const bruno = await starting
  await signIn(bruno.page, BRUNO)

  let panel = await hers.open('claude_code', 'Claude Code')
  await panel.connect()
  panel = await hers.open('github', 'GitHub')
  await panel.connect()
  panel = await hers.open('docker', 'Docker')
  await panel.button('Add a remote host').click()
  await panel.enter({
    Host: login.host,
    Port: String(login.port),
    'SSH user': login.user,
    'Private key': login.keyPath,
  })
  await panel.drawer.getByText(ANSWERING).waitFor()
  await panel.connect()
  panel = await hers.open('nginx_proxy_manager', 'Nginx Proxy Manager')
  const { url: Address, email: Email, password: Password } = proxy.login
  await panel.enter({ Address, Email, Password })
  await panel.connect()
  panel = await hers.open('slack', 'Slack')
  await panel.enter({ 'Bot User OAuth Token': slack.token! })
  await panel.button('Save the channel').click()
  await panel.connect()
  const known = await hers.known()
  const connected = known.filter(({ status }) => status === 'connected')
  expect(connected.map(({ toolId }) => toolId).sort()).toEqual([...TOOLS].sort())

  const his = integrationsOf(bruno.page)
  await his.show()
  await his.rows.first().waitFor()
  for (const row of await his.rows.filter({ hasNotText: 'Coming soon' }).all()) {
    await row.getByRole('button').first().click()
    await his.drawers.getByText(/^Checking/).waitFor({ state: 'detached' })
  }
  expect(await his.testAll()).toBe('5 of 5 failed')
  expect(await hers.known()).toEqual(known)

  await page.getByRole('link', { name: 'Projects' }).click()
  await page.getByRole('button', { name: 'New project' }).first().click()
  await page.getByLabel('Project name').fill('Guest Book')
  await page.getByLabel('Premise').fill('Guests leave a greeting.')
  await page.getByRole('radio', { name: /^With everything/ }).check()
  await page.getByRole('button', { name: 'Create project' }).click()
  await page.getByRole('button', { name: 'Send answers' }).waitFor()

  // Nobody answers what she enters next.
  const silent = createServer().listen(0, '127.0.0.1')
  onTestFinished(() => void silent.close())
  await once(silent, 'listening')
  const asked = once(silent, 'connection')
  await hers.show()
  panel = await hers.open('docker', 'Docker')
  await panel.button('Edit').click()
  await panel.enter({ Port: String((silent.address() as AddressInfo).port) })
  await asked
  panel = await hers.open('nginx_proxy_manager', 'Nginx Proxy Manager')
  await panel.button('Change the instance or login').click()
  await unanswered(proxy, 'POST /api/tokens', () => panel.enter({ Password: 'another' }))
  panel = await hers.open('slack', 'Slack')
  await panel.button('Replace the token').click()
  await unanswered(slack, 'auth.test', () => panel.enter({ 'Bot User OAuth Token': `${slack.token}-new` }))
  await ana.kill()

  ana = await startAna()
  hers = integrationsOf(ana.page)
  await hers.show()
  expect(await hers.testAll()).toBe('All 5 passed')
  panel = await hers.open('docker', 'Docker')
  await panel.drawer.getByText(ANSWERING).waitFor()
  expect(await ana.quit()).toBe(0)
  expect(await bruno.quit()).toBe(0)
})
