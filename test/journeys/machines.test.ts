/*
 * Sets up Docker, a remote Docker host and an SSH server in the window, restarts the application,
 * and then takes things away to see what the drawers say. Both starts share one world and one
 * environment, and `page` is reassigned in between, so the helpers work on the current window. The
 * order at the end matters: the key becomes unusable first, and the host is stopped last, because
 * the steps before rely on it.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { addHelloWorld, startDeployHost } from '../deploy-host'
import { openWorld, signIn, startApplication } from './application'

/**
 * Awaited while the file loads, because `runIf` decides at that point whether the test runs.
 * Without a host the test is skipped, which is why `host!` holds inside it.
 */
const host = await startDeployHost()

test.runIf(host)('Docker, its host and a server are set up, and known to the workspace', async () => {
  const { engine, login, sshCommand } = host!
  addHelloWorld(engine)

  const world = await openWorld()
  const env = { ...engine.env, PLOVIN_SSH_COMMAND: sshCommand }
  const start = () => startApplication({ world, env })
  let application = await start()
  let { page } = application
  const drawer = (name: string) => page.getByRole('region', { name, exact: true })
  // Matches the beginning of the button's name, since more text may follow. The name goes into the
  // pattern unescaped, so it must not contain characters special to regular expressions.
  const open = (tool: string, name: string) =>
    page
      .locator(`[data-tool="${tool}"]`)
      .getByRole('button', { name: new RegExp(`^${name}`) })
      .click()
  /** In the window's own size. */
  const picture = (name: string) =>
    process.env.PICTURES ? page.screenshot({ path: join(process.env.PICTURES, `${name}.png`) }) : null

  await signIn(page, 'ines@halden.example', 'Halden Works')
  await page.getByRole('link', { name: 'Integrations' }).click()
  await page.getByRole('button', { name: 'Connect tool' }).click()
  await page.getByRole('menuitem', { name: 'Docker' }).click()

  const docker = drawer('Docker')
  await docker.getByText(/^Engine \d/).waitFor()
  await picture('docker-engine')
  await docker.getByRole('button', { name: 'Connect Docker' }).click()
  await docker.getByText('Connected to the pipeline').waitFor()
  await picture('docker-connected')
  await docker.getByRole('button', { name: 'Add a remote host' }).click()
  await picture('docker-form')

  // `fill` replaces what a field holds, so the form can be filled in again after the refused
  // attempt. Docker's host and the SSH server use the same login and key.
  const enterLogin = async (port: number) => {
    await page.getByLabel('Host', { exact: true }).fill(login.host)
    await page.getByLabel('Port').fill(String(port))
    await page.getByLabel('SSH user').fill(login.user)
    await page.getByLabel('Private key').fill(login.keyPath)
  }
  // Nothing answers on port 1.
  await enterLogin(1)
  await page.keyboard.press('Enter')
  await docker.getByText(/connection refused/).waitFor()
  await picture('docker-refused')

  await enterLogin(login.port)
  await page.keyboard.press('Enter')
  await docker.getByText(/^Docker \d.* · answering$/).waitFor()
  await docker
    .getByRole('status')
    .getByText(/ · remote 127\.0\.0\.1 · Docker \d/)
    .waitFor()
  await picture('docker-host')

  await page.getByRole('button', { name: 'Connect tool' }).click()
  await page.getByRole('menuitem', { name: 'SSH' }).click()
  const ssh = drawer('SSH')
  await ssh.getByText(/^Plovin logs in with ssh to check/).waitFor()
  await picture('ssh-empty')

  await ssh.getByRole('button', { name: 'Add a server' }).click()
  await picture('ssh-form')
  await page.getByLabel('Name').fill('staging')
  await enterLogin(login.port)
  await page.keyboard.press('Enter')
  await ssh.getByText(/^Linux .* · answering$/).waitFor()

  await ssh.getByRole('button', { name: 'Connect SSH' }).click()
  await ssh.getByText('Connected to the pipeline').waitFor()
  await picture('ssh-connected')
  expect(await application.quit()).toBe(0)

  application = await start()
  page = application.page
  await page.getByRole('link', { name: 'Integrations' }).click()
  // Docker comes before the change to the key below, because its remote host logs in with that
  // same key.
  await open('docker', 'Docker')
  await drawer('Docker')
    .getByText(/^Docker \d.* · answering$/)
    .waitFor()

  // ssh refuses a key that others can read.
  chmodSync(login.keyPath, 0o644)
  await open('ssh', 'SSH')
  // The server still runs; only the login fails, since mode 0o644 lets everybody read the key.
  await drawer('SSH').getByText('staging didn’t answer the last check.').waitFor()
  await picture('ssh-silent')

  await drawer('SSH').getByRole('button', { name: 'Remove' }).click()
  await picture('ssh-removing')
  // The first click asks for confirmation in a group, which has a Remove button of its own.
  // Searching inside the group picks that one.
  await drawer('SSH').getByRole('group').getByRole('button', { name: 'Remove' }).click()
  await drawer('SSH').getByRole('button', { name: 'Add a server' }).waitFor()

  await host!.stop()
  await open('docker', 'Docker')
  // The message may appear in more than one place, and Playwright refuses to wait for a locator
  // with several matches, hence `first`.
  await drawer('Docker')
    .getByText(/^Docker isn’t running/)
    .first()
    .waitFor()
  await picture('docker-off')
  expect(await application.quit()).toBe(0)
})
