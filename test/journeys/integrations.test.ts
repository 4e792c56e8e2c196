/*
 * Takes a workspace from having no coding agent to a connected one with its commands, then
 * restarts the application to see what lasted. Both starts share one world and one set of program
 * doubles, so the second finds what the first one kept. `application` and `page` are reassigned at
 * the restart, and the locator helpers read `page` when they are called, so they serve both
 * windows. After that `claude` is taken away, to tell a program this computer lacks from a tool
 * the workspace has lost.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { programDoubles } from '../doubles/programs'
import { openWorld, signIn, startApplication } from './application'

test('a fresh installation gets its coding agent and the commands, and keeps them', async () => {
  const world = await openWorld()
  const programs = programDoubles(join(world.folder, 'programs'), ['npm', 'curl'])
  // Describes how `claude` behaves once it is installed: nobody is signed in, and the sign-in asks
  // for a code. It isn't among the programs listed above, so the drawer first says that it is not
  // installed.
  programs.set('claude', { account: null, asksForCode: true })
  const start = () => startApplication({ world, env: programs.env })
  let application = await start()
  let { page } = application
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const drawer = (name: string) => page.getByRole('region', { name, exact: true })
  const row = (tool: string) => page.locator(`[data-tool="${tool}"]`)

  await signIn(page, 'ines@halden.example', 'Halden Works')
  await page.getByRole('link', { name: 'Integrations' }).click()

  await row('claude_code').getByText('Not connected').waitFor()
  await button('Connect tool').click()
  await page.getByRole('menuitem', { name: 'Claude Code' }).click()
  const claude = drawer('Claude Code')
  await claude.getByText(/^Not installed on this/).waitFor()
  await claude.getByRole('button', { name: 'Install Claude Code' }).click()
  await claude.getByText('Installed claude').waitFor()
  await claude.getByText('exit 0').waitFor()

  await claude.getByRole('button', { name: 'Sign in with Claude' }).click()
  // The field for the code is needed because the double was set up with `asksForCode`.
  await claude.getByLabel(/^If the page shows a code/).fill('code-from-page')
  await page.keyboard.press('Enter')
  await claude.getByText('Signed in with Claude Max').waitFor()
  await claude.getByRole('button', { name: 'Connect Claude Code' }).click()
  await claude.getByText('Connected to the pipeline').waitFor()
  await claude.getByRole('button', { name: 'Run test prompt' }).click()
  await claude.getByText(/^Answered in /).waitFor()
  await row('claude_code').getByText('just now').waitFor()

  await row('vask').getByRole('button', { name: /^VASK/ }).click()
  const vask = drawer('VASK')
  await vask.getByRole('button', { name: 'Install VASK' }).click()
  await vask.getByRole('button', { name: /^Install the commands into Claude Code/ }).click()
  await vask.getByText('Commands installed in Claude Code').waitFor()
  await vask.getByRole('button', { name: 'Connect VASK' }).click()
  await vask.getByText('Connected to the pipeline').waitFor()
  // The first run has to be over before the second starts in the same world.
  expect(await application.quit()).toBe(0)

  application = await start()
  page = application.page
  await page.getByRole('link', { name: 'Integrations' }).click()
  for (const tool of ['claude_code', 'vask']) {
    // Without `exact`, the text would match as a substring regardless of case, and "Not connected"
    // would pass as well.
    await row(tool).getByText('Connected', { exact: true }).waitFor()
  }

  await button('Test all connections').click()
  await page.getByText('All 2 passed').waitFor()

  await row('vask').getByRole('button', { name: /^VASK/ }).click()
  await drawer('VASK').getByText('Commands installed in Claude Code', { exact: true }).waitFor()

  // What only this computer lacks stays connected for the workspace, and so needs nobody's attention.
  programs.remove('claude')
  await row('claude_code')
    .getByRole('button', { name: /^Claude Code/ })
    .click()
  await drawer('Claude Code')
    .getByText(/^Not installed on this/)
    .waitFor()

  await button('Test all connections').click()
  // Both tools passed before; with `claude` removed one of the two fails, yet the count of tools
  // needing attention stays at 0.
  await page.getByText('1 of 2 failed').waitFor()
  await page.getByRole('radio', { name: 'Needs attention 0' }).waitFor()
  expect(await application.quit()).toBe(0)

  // A signed-out program and a tool that the workspace hasn't heard of answer with a failure, as they should.
  const ownEvents = application.log().filter(({ kind }) => kind !== 'cli' && kind !== 'http')
  // Comparing with an empty list, not a count, makes a failing test print the offending entries.
  expect(ownEvents.filter(({ level }) => level === 'error')).toEqual([])
})
