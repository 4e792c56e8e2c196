// A tested product goes live on a host of its user's own, outlives a version that doesn't start, and a power cut.

import { spawnSync } from 'node:child_process'
import { expect, onTestFinished, test } from 'vitest'
import { addHelloWorld, startDeployHost } from '../deploy-host'
import { SPEC } from '../doubles/agents/sample-product.mjs'
import { startDns } from '../doubles/dns'
import { startProxyManager } from '../doubles/proxy-manager'
import { openBegunProject } from './begun-project'
import { picture } from './picture'

/**
 * The answer is awaited while the file loads, because `test.runIf` decides when the test is
 * defined whether it runs. Without a host the test is skipped, so `host!` inside it holds.
 */
const host = await startDeployHost()

const ADDRESS = 'guest-book.test.example.com'
const SECRET = 'swordfish-of-the-guests'
const PRODUCT = '# PRODUCT.md — Guest book\n\n## Features\n\n#### Sign the book\n'

/** The product's Dockerfile, whose container runs the given file. */
const dockerfileFor = (file: string) =>
  `FROM node:22-slim\nCOPY . /book\nEXPOSE 3000\nCMD ["node", "/book/${file}"]\n`
/**
 * Node is the container's first process here, and such a process isn't ended by a SIGTERM that it
 * doesn't handle: without the handler, each stop would last until Docker kills it. The text lands
 * between single quotes, so it must not contain one.
 */
const serverSaying = (text: string) => `process.on('SIGTERM', () => process.exit())
require('http').createServer((_, answer) => answer.end('${text}')).listen(3000)
`

/** An agent's answer in the form that the stage reads. */
const inJson = (answer: object) => ({ say: `So:\n\n\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`` })

test.runIf(host)('a tested product is deployed, and what its visitors see is approved', async () => {
  const { engine, login, sshCommand } = host!
  addHelloWorld(engine)
  const proxy = await startProxyManager()
  const dns = await startDns({ [ADDRESS]: ['127.0.0.1'] })
  // Registered before the application starts, so that both doubles are closed even if a later step
  // fails.
  onTestFinished(async () => {
    await Promise.all([proxy.close(), dns.close()])
  })

  const { DOCKER_HOST = '', DOCKER_CONFIG = '' } = engine.env

  // Everything up to testing is approved, which leaves the deployment as the next stage. `start`
  // is kept apart because the test opens the application a second time after killing it.
  const { world, repository, programs, start, ...begun } = await openBegunProject({
    approved: {
      premise: ['SPEC.md', SPEC],
      features: ['PRODUCT.md', PRODUCT],
      implementation: ['Changelog.md', '# Changes\n'],
      testing: ['Build-result.md', '# Build result\n'],
    },
    next: ['deploy_test'],
    tools: { docker: { remote: login }, nginx_proxy_manager: proxy.login },
    files: { Dockerfile: dockerfileFor('server.js'), 'server.js': serverSaying('one') },
    env: {
      DOCKER_HOST,
      DOCKER_CONFIG,
      PLOVIN_SSH_COMMAND: sshCommand,
      PLOVIN_TEST_PROXY_PORT: String(proxy.port),
      PLOVIN_DNS_SERVERS: dns.address,
    },
  })

  // Both are replaced after the kill. `button` reads `page` at each call, so it then looks in the
  // new window without being defined again.
  let { application } = begun
  let { page } = application
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const visit = () => proxy.visit(ADDRESS)

  await page.getByRole('list', { name: 'Steps of a deployment' }).waitFor()
  await picture(page, 'unset')

  await button('Set up the environment').first().click()
  await page.getByLabel('Test address').fill(ADDRESS)
  await page.getByLabel('Container variables').fill(`GUEST_KEY=${SECRET}`)
  await picture(page, 'setup')
  await button('Save').click()

  // The deployment has waited only for the setup, since testing is approved.
  await button('Cancel deployment').waitFor()
  await picture(page, 'running')
  await button('Approve test deployment').waitFor()
  await picture(page, 'live')
  expect(await page.getByRole('link', { name: ADDRESS }).getAttribute('href')).toBe(
    `http://${ADDRESS}:${proxy.port}`,
  )
  // The answer joins the status and the body, so the word given to `serverSaying` tells which
  // version visitors reach: `one` now, `two` after the mending.
  expect(await visit()).toBe('200 one')

  // Both turns are planned before the broken commit, since the agent is asked as soon as the
  // deployment fails. The first only names the cause; the second rewrites the files and gives a
  // commit message. Nobody clicks anything between the two.
  const fix = { title: 'Start the server', where: 'code', detail: 'The start command names another file.' }
  const diagnosis = { summary: 'broken.js only tells what it was given.', confidence: 'high', fixes: [fix] }
  programs.planTurn(/A test deployment of “Guest book” failed/i, [inJson(diagnosis)])
  programs.planTurn(/Fix automatically: the test deployment/, [
    { write: 'Dockerfile', content: dockerfileFor('server.js') },
    { write: 'server.js', content: serverSaying('two') },
    inJson({ reply: 'It starts now.', commit: 'fix(deploy): start the server' }),
  ])

  // This version prints its whole environment, `GUEST_KEY` included, and then fails. So the secret
  // really gets into the container's output, and the search at the end of the test has something
  // to find if it is passed on.
  const broken = 'console.log(process.env)\nprocess.exit(1)\n'
  await repository.commit({ Dockerfile: dockerfileFor('broken.js'), 'broken.js': broken })
  await button('Deploy again').click()
  await page.getByText('No known cause: the agent investigates…').first().waitFor()
  await picture(page, 'failed')
  // The failed version never took the place of the running one.
  expect(await visit()).toBe('200 one')

  // What an agent makes of the product’s log isn't deployed before its user says so.
  await page.getByText('Start the server — Committed').waitFor()
  await page.getByRole('tab', { name: /^Agent/ }).click()
  await picture(page, 'mended')

  await button('Deploy the changes').click()
  // The old version may still answer for a while, hence the poll. Its interval is just 5 ms, so
  // that the kill on the next line hits the deployment after visitors see `two` but before it is
  // finished. With a longer one there might be nothing left to resume.
  await expect.poll(visit, { interval: 5 }).toBe('200 two')
  await application.kill()

  application = await start()
  page = application.page
  await page.getByTitle('Open stage 05').click()
  await button('Resume deployment').waitFor()
  await page.getByText(/visitors already see/).waitFor()
  await picture(page, 'interrupted')
  await button('Resume deployment').click()
  await button('Approve test deployment').waitFor()
  expect(await visit()).toBe('200 two')

  // The version before `two` is `one`: the broken one was never live, so it doesn't count as the
  // previous.
  await button('Roll back to previous').click()
  await picture(page, 'roll-back')
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Roll back to / })
    .click()
  await expect.poll(visit).toBe('200 one')

  await button('Approve test deployment').and(page.locator(':enabled')).click()
  await picture(page, 'approve')
  await page.getByRole('dialog').getByRole('button', { name: 'Approve', exact: true }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await picture(page, 'approved')
  // The application quits before the search, so that what it writes at its end is searched too. In
  // `grep`, `-a` reads binary files such as a database as text, `-F` takes the secret literally,
  // and `-l` prints the names of files that hold it: no output means no file.
  expect(await application.quit()).toBe(0)

  // The secret is neither in the services' database nor in a log, the browser's storage, or what the agents were told.
  expect(spawnSync('grep', ['-rlaF', SECRET, world.folder], { encoding: 'utf8' }).stdout).toBe('')
})
