// What one person connects serves the whole workspace, whatever others lack on their own computers, and outlives a crash.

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
import { installVask } from './tools'

/**
 * Awaited while the module loads, because `test.runIf` must know at once whether there is a host.
 * Without one, the test is skipped, so `host!` holds inside it.
 */
const host = await startDeployHost()

/**
 * The workspace's five tools, by id. The template's stage, the comparison of connected tools and
 * the counts in `5 of 5 failed` and `All 5 passed` depend on this list.
 */
const TOOLS = ['claude_code', 'github', 'docker', 'nginx_proxy_manager', 'slack']
const BRUNO = 'bruno@halden.example'
/** What the panel of Docker says of a host that answers. */
const ANSWERING = /^Docker \d.* · answering$/

/** How somebody works with the screen where tools are set up. */
function integrationsOf(page: Page) {
  return {
    rows: page.locator('[data-tool]'),
    drawers: page.getByRole('region'),
    show: () => page.getByRole('link', { name: 'Integrations' }).click(),
    /** Opens the tool's panel. */
    async open(tool: string, name: string) {
      // The row's button may say more than the tool's name, so the name needs to match only its
      // beginning. The panel's region must have exactly that name.
      await page
        .locator(`[data-tool="${tool}"]`)
        .getByRole('button', { name: new RegExp(`^${name}`) })
        .click()
      const drawer = page.getByRole('region', { name, exact: true })
      const button = (label: string | RegExp) => drawer.getByRole('button', { name: label, exact: true })
      return {
        drawer,
        button,
        // Returns after the click without waiting for the check's result. The caller waits for
        // what it expects, which lets the crash be staged while a check is still open.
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
    /** Opens another tool's panel while what was entered in this one is still being checked. */
    async goOnTo(tool: string, name: string) {
      // Called through `this`, so the method must stay on its object and not be destructured. The
      // panel is made of locators, which look things up when used, so it can be returned although
      // the question about the changes came in between.
      const panel = await this.open(tool, name)
      await page.getByRole('button', { name: 'Discard changes' }).click()
      return panel
    },
    /** Gives the result in words: `All 5 passed`. */
    async testAll() {
      await page.getByRole('button', { name: 'Test all connections' }).click()
      // The pattern covers the whole text and both outcomes, so reading it waits until the test is
      // over. A failure comes back as words for the caller to compare.
      return page.getByText(/^(?:All \d+ passed|\d+ of \d+ failed)$/).textContent()
    },
    /** The tools as the workspace knows them. */
    async listTools() {
      const answer = await page.evaluate(() => window.plovin!.integrations.list())
      return answer.ok ? answer.data : []
    },
  }
}

/** Bruno may change the workspace's tools, and has none of them on his computer. */
async function inviteBruno(world: World, page: Page): Promise<void> {
  await addAccountFor(BRUNO, world)
  // Runs in Ana's page and thus with her session, so she must be signed in to her workspace before
  // this.
  const invited = await page.evaluate(
    email => window.plovin!.workspace.invite(email, 'product_builder'),
    BRUNO,
  )
  expect(invited).toMatchObject({ ok: true })
}

/** A pipeline whose first stage needs all of the tools. */
async function publishTemplate(page: Page): Promise<void> {
  // The ids are handed over as an argument because the callback runs in the page and can't see
  // `TOOLS`.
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

type Service = Pick<ProxyManagerDouble | SlackDouble, 'calls' | 'plan'>

/** Does what leads to the call. Afterwards the application waits for an answer that never comes. */
async function leaveUnanswered(service: Service, call: string, act: () => Promise<void>): Promise<void> {
  // The same call may already have been made when the tool was first connected. Counting before
  // and after shows that a new one has arrived, where a mere search would be content with the old
  // one.
  const countCalls = () => service.calls.filter(one => one === call).length
  const callsBefore = countCalls()
  // The silence must be planned before `act`, or the service could answer the call first.
  service.plan(call, 'silence')
  await act()
  await expect.poll(countCalls).toBeGreaterThan(callsBefore)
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
  installVask(programs)

  // Both computers reach the same doubles of GitHub and Slack. Programs, Docker and SSH are given
  // to Ana alone.
  const outsideServices = { ...github.env, PLOVIN_SLACK_API_URL: slack.url }
  const envOfAna = {
    ...engine.env,
    ...programs.env,
    ...outsideServices,
    PATH: [programs.env.PATH, engine.env.PATH].join(delimiter),
    PLOVIN_SSH_COMMAND: sshCommand,
  }
  return {
    world,
    proxy,
    slack,
    startAna: () => startApplication({ world, env: envOfAna }),
    // Docker's address leads to no socket, so a Docker that happens to run on the test's machine
    // can't make Bruno's check succeed.
    startBruno: () =>
      startApplication({
        world: anotherComputer(world),
        env: { ...outsideServices, DOCKER_HOST: 'unix:///nowhere' },
      }),
  }
}

test.runIf(host)('what one person connects is nobody else’s to lose, and outlives a crash', async () => {
  const { world, proxy, slack, startAna, startBruno } = await prepare(host!)
  const { login } = host!
  // Not awaited yet, so that his application starts while Ana sets up the workspace. He signs in
  // after his invitation.
  const startingBruno = startBruno()
  let ana = await startAna()

  const { page } = ana
  await signIn(page, 'ana@halden.example', 'Halden Works')
  let hers = integrationsOf(page)
  await hers.show()
  await publishTemplate(page)
  await inviteBruno(world, page)
  const bruno = await startingBruno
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
  // The variables are named after the labels of the fields, since `enter` looks up each field by
  // its key.
  const { url: Address, email: Email, password: Password } = proxy.login
  await panel.enter({ Address, Email, Password })
  await panel.connect()

  panel = await hers.open('slack', 'Slack')
  await panel.enter({ 'Bot User OAuth Token': slack.token! })
  await panel.button('Save the channel').click()
  await panel.connect()

  // Kept to be compared after Bruno's failed checks: they must leave the workspace's list exactly
  // as it was.
  const tools = await hers.listTools()
  const connected = tools.filter(({ status }) => status === 'connected')
  // Sorted on both sides because the order doesn't matter here. `TOOLS` is copied first, as `sort`
  // would reorder the constant itself.
  expect(connected.map(({ toolId }) => toolId).sort()).toEqual([...TOOLS].sort())

  const his = integrationsOf(bruno.page)
  await his.show()
  // `all()` takes the rows that are there and doesn't wait, so the list must have appeared before
  // the loop.
  await his.rows.first().waitFor()
  for (const row of await his.rows.filter({ hasNotText: 'Coming soon' }).all()) {
    await row.getByRole('button').first().click()
    await his.drawers.getByText(/^Checking/).waitFor({ state: 'detached' })
  }
  expect(await his.testAll()).toBe('5 of 5 failed')
  expect(await hers.listTools()).toEqual(tools)

  await page.getByRole('link', { name: 'Projects' }).click()
  await page.getByRole('button', { name: 'New project' }).first().click()
  await page.getByLabel('Project name').fill('Guest Book')
  await page.getByLabel('Premise').fill('Guests leave a greeting.')
  await page.getByRole('radio', { name: /^With everything/ }).check()
  await page.getByRole('button', { name: 'Create project' }).click()
  await page.getByRole('button', { name: 'Send answers' }).waitFor()

  // While the application waits for answers to what she enters next, it crashes. None of that may have been stored.
  const silent = createServer().listen(0, '127.0.0.1')
  onTestFinished(() => void silent.close())
  await once(silent, 'listening')
  // Listens before the port is entered. If it began afterwards, the connection could arrive
  // unnoticed and the wait for it would never end.
  const connecting = once(silent, 'connection')

  await hers.show()
  panel = await hers.open('docker', 'Docker')
  await panel.button('Edit').click()
  // Only the port changes. The server there accepts the connection and says nothing, so the check
  // stays open.
  await panel.enter({ Port: String((silent.address() as AddressInfo).port) })
  await connecting

  panel = await hers.goOnTo('nginx_proxy_manager', 'Nginx Proxy Manager')
  await panel.button('Change the instance or login').click()
  await leaveUnanswered(proxy, 'POST /api/tokens', () => panel.enter({ Password: 'another' }))

  panel = await hers.goOnTo('slack', 'Slack')
  await panel.button('Replace the token').click()
  await leaveUnanswered(slack, 'auth.test', () =>
    panel.enter({ 'Bot User OAuth Token': `${slack.token}-new` }),
  )

  // By now all three services have received the new attempt and given no answer, so the crash
  // falls between entering and storing.
  await ana.kill()

  ana = await startAna()
  hers = integrationsOf(ana.page)
  await hers.show()
  // She is still signed in after the restart. The tests can pass only with the former port,
  // password and token, so this shows that none of the unchecked entries replaced them.
  expect(await hers.testAll()).toBe('All 5 passed')
  panel = await hers.open('docker', 'Docker')
  await panel.drawer.getByText(ANSWERING).waitFor()
  expect(await ana.quit()).toBe(0)
  expect(await bruno.quit()).toBe(0)
})
