// A deployed product is validated in a real browser, mended where it falls short, and goes to production once its user has typed
// the word; a version that breaks there doesn't stay, and one click brings an earlier one back.

import { expect, onTestFinished, test } from 'vitest'
import { findBrowser } from '../../scripts/browser.mjs'
import { startDeployHost } from '../deploy-host'
import { SPEC } from '../doubles/agents/sample-product.mjs'
import { startDns } from '../doubles/dns'
import { startProxyManager } from '../doubles/proxy-manager'
import { openBegunProject } from './begun-project'
import { picture } from './picture'

/**
 * Waited for here, outside the test, because `test.runIf` needs the answer when the file is
 * loaded: without a host the test is skipped.
 */
const host = await startDeployHost()

/** The addresses of the test deployment, and of production. */
const TEST_ADDRESS = 'test.guest-book.localhost'
const PRODUCTION_ADDRESS = 'guest-book.localhost'
/**
 * Two features, while the first version of the server has a page for just one of them. Nothing
 * answers at /prices yet, and that is the gap that the validation has to find.
 */
const PRODUCT = `# PRODUCT.md — Guest book

## Features

### Phase 1

#### Sign the book

Guests leave a greeting.

#### Prices

Guests see what a night costs.
`

/**
 * The port has to be the one that the server listens on. As `CMD` is a list, node runs without a
 * shell and gets SIGTERM itself; as process 1 it wouldn't stop on that without the handler in
 * `serverWith`.
 */
const DOCKERFILE = 'FROM node:22-slim\nCOPY . /book\nEXPOSE 3000\nCMD ["node", "/book/server.js"]\n'
/** Its first page says the text. It answers with errors where the condition `breaks`, a piece of its code, is true. */
const serverWith = (text: string, pages: Record<string, string> = {}, breaks = 'false') =>
  `process.on('SIGTERM', () => process.exit())
const pages = ${JSON.stringify({ '/': `<title>Guest book</title><h1>Sign the book</h1><p>${text}</p>`, ...pages })}
require('http').createServer(({ url }, answer) => {
  answer.writeHead(${breaks} ? 500 : pages[url] ? 200 : 404, { 'content-type': 'text/html' })
  answer.end(pages[url] ?? '<h1>Not here</h1>')
}).listen(3000)
`
const PRICES = { '/prices': '<title>Prices</title><h1>Prices</h1><p>Free for guests</p>' }

/** An agent's answer in the form that the stages read. */
const inJson = (answer: object) => ({ say: `So:\n\n\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`` })
/**
 * The status is checked before the text. For S-02, the first version answers /prices with 404, so
 * the second step fails; once `PRICES` is in, it gets 200 and then finds "Free for guests".
 */
const scenario = (id: string, feature: string, path: string, text: string) => ({
  id,
  feature,
  name: `${feature} is there`,
  as: 'visitor',
  steps: [
    { action: 'goto', path },
    { action: 'expect_status', status: 200 },
    { action: 'expect_text', text },
  ],
})
/**
 * Each requirement names its scenarios by id, so the ids in both lists have to agree.
 */
const PLAN = {
  locale: 'en',
  signIn: null,
  scenarios: [
    scenario('S-01', 'Sign the book', '/', 'Sign the book'),
    scenario('S-02', 'Prices', '/prices', 'Free for guests'),
  ],
  requirements: [
    { id: 'R-01', text: 'Guests leave a greeting', scenarioIds: ['S-01'] },
    { id: 'R-02', text: 'Guests see what a night costs', scenarioIds: ['S-02'] },
  ],
}

// Three versions of the server pass through: "one" without prices, "one" with them, and "two",
// which breaks where SHOP is set. The words "one" and "two" tell later which version answers in
// production.
test.runIf(host)('a validated product is released, and comes back from a bad version', async () => {
  const { engine, login, sshCommand } = host!
  const proxy = await startProxyManager()
  const dns = await startDns({ [TEST_ADDRESS]: ['127.0.0.1'], [PRODUCTION_ADDRESS]: ['127.0.0.1'] })
  onTestFinished(async () => {
    await Promise.all([proxy.close(), dns.close()])
  })

  const { DOCKER_HOST = '', DOCKER_CONFIG = '' } = engine.env

  const { repository, programs, application } = await openBegunProject({
    approved: {
      premise: ['SPEC.md', SPEC],
      features: ['PRODUCT.md', PRODUCT],
      implementation: ['Changelog.md', '# Changes\n'],
      testing: ['Build-result.md', '# Build result\n'],
    },
    next: ['deploy_test', 'validation', 'deploy_production'],
    tools: { docker: { remote: login }, nginx_proxy_manager: proxy.login },
    files: { Dockerfile: DOCKERFILE, 'server.js': serverWith('one') },
    env: {
      DOCKER_HOST,
      DOCKER_CONFIG,
      PLOVIN_SSH_COMMAND: sshCommand,
      PLOVIN_TEST_PROXY_PORT: String(proxy.port),
      PLOVIN_DNS_SERVERS: dns.address,
      PLAYWRIGHT_MCP_EXECUTABLE_PATH: findBrowser() ?? '',
    },
  })

  programs.add('playwright-mcp')
  programs.planTurn(/as the planner of stage 0\d/, [inJson(PLAN)])
  // The text stays "one" and only the page for /prices is added, so S-01 keeps passing while S-02
  // begins to.
  programs.planTurn(/Fix the app in “Guest Book”/, [
    { write: 'server.js', content: serverWith('one', PRICES) },
    { say: 'Prices have a page now.\n\nCOMMIT: fix(prices): show what a night costs' },
  ])

  const { page } = application
  // `exact` matters for names given as text: "Approve" mustn't match "Approve and go to
  // production". Playwright ignores it for a regular expression.
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const dialog = page.getByRole('dialog')
  const visit = () => proxy.visit(PRODUCTION_ADDRESS)

  // Expects the production stage to be open. It returns when the dialog has gone, not when the
  // release is over, so the callers wait for the outcome themselves.
  const release = async () => {
    // The tests were for the code before the fix, so the application asks whether to release anyway.
    await button('Release anyway').click()
    await button('Deploy to production').and(page.locator(':enabled')).click()
    await picture(page, 'production-word')
    await dialog.getByLabel('Type DEPLOY to confirm').fill('DEPLOY')
    // Looked for inside the dialog, because the button that opened it has the same name.
    await dialog.getByRole('button', { name: 'Deploy to production' }).click()
    await dialog.waitFor({ state: 'detached' })
  }

  const openStage = async (stage: string) => {
    await page.getByRole('link', { name: 'Pipeline' }).first().click()
    await page.getByTitle(`Open stage ${stage}`).click()
  }

  await button('Set up the environment').first().click()
  await page.getByLabel('Test address').fill(TEST_ADDRESS)
  await button('Save').click()

  await button('Approve test deployment').and(page.locator(':enabled')).click()
  await dialog.getByRole('button', { name: 'Approve', exact: true }).click()

  await button(/^Continue to stage 06/).click()
  await page.getByText('Prices is there').first().waitFor()
  // `waitFor` is content with a visible button, so `:enabled` is what makes it wait until the
  // button can be used.
  await button('Fix with Claude Code').and(page.locator(':enabled')).waitFor()
  await picture(page, 'validation-failed')
  await button('Fix with Claude Code').click()
  await picture(page, 'validation-fixing')
  // Nothing is clicked between the fix and this button: mending, deploying and validating again
  // have to follow from that one click.
  await button('Approve and go to production').and(page.locator(':enabled')).waitFor()
  await picture(page, 'validation-passed')
  await button('Approve and go to production').click()

  await button('Set up production').first().click()
  await picture(page, 'production-setup')
  await page.getByLabel('Production address').fill(PRODUCTION_ADDRESS)
  await button('Save').click()

  await release()
  await button('Cancel').first().waitFor()
  await picture(page, 'production-running')
  await page
    .getByText(/is in production/)
    .first()
    .waitFor()
  expect(await visit()).toContain('one')
  await picture(page, 'production-live')

  // A second version works on the test address, and fails where it counts.
  await button('Setup').click()
  // This variable is the condition under which the second version breaks. It is saved before the
  // release, so that the new version meets it in production.
  await page.getByLabel('Production variables').fill('SHOP=production')
  await button('Save').click()

  // Committed past the stages, so the test deployment and the validation still belong to the
  // earlier code and both have to be repeated below.
  await repository.commit({ 'server.js': serverWith('two', PRICES, 'process.env.SHOP') })

  await openStage('05')
  await button('Deploy again').click()
  await button('Deploy again').and(page.locator(':enabled')).waitFor()

  await openStage('06')
  await button('Re-run validation').and(page.locator(':enabled')).click()
  await button('Approve and go to production').and(page.locator(':enabled')).click()

  await release()
  await page
    .getByText(/Deployment stopped at step/)
    .first()
    .waitFor()
  await picture(page, 'production-failed')
  // The broken version sends its text even with status 500, so an answer from it would contain
  // "two". Finding "one" shows that the earlier version is still the one that answers.
  expect(await visit()).toContain('one')

  await button('Setup').click()
  // Without SHOP the condition is undefined, and the same code answers 200. The retry therefore
  // needs no new commit.
  await button('Remove SHOP').click()
  await button('Save').click()
  await button('Retry from failed step').and(page.locator(':enabled')).click()
  // The click returns before the release is through, so the address is asked again and again until
  // the new version answers.
  await expect.poll(visit).toContain('two')

  await button('Roll back').and(page.locator(':enabled')).first().click()
  await picture(page, 'production-roll-back')
  await dialog.getByRole('button', { name: /^Roll back/ }).click()
  // "one" is now the first release, the version with the prices page.
  await expect.poll(visit).toContain('one')
  await page
    .getByText(/^Rolled back to/)
    .first()
    .waitFor()
  await picture(page, 'production-back')

  // The application also has to end in good order after a failed release, a retry and a rollback.
  expect(await application.quit()).toBe(0)
})
