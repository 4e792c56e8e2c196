/*
 * Takes a newcomer through the four steps of the welcome, with a restart in the middle, until the
 * new project's first stage is at work. Then a reviewer, invited from the newcomer's open window,
 * goes through the same steps on another computer and ends at the list of projects. Both computers
 * share one GitHub double, but each has programs of its own. The reviewer's part relies on the
 * newcomer's: without that project, there would be nothing to find at the end.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startGitHub } from '../doubles/github'
import { programDoubles } from '../doubles/programs'
import {
  addAccountFor,
  anotherComputer,
  openWorld,
  signInToWelcome,
  startApplication,
  type World,
} from './application'
import { picture } from './picture'

test('a newcomer gets from the first sign-in to a stage at work, and a reviewer to the projects', async () => {
  const world = await openWorld()
  const github = await startGitHub({
    folder: join(world.folder, 'github'),
    log: join(world.folder, 'github.log'),
  })
  onTestFinished(() => github.close())

  /** Answers what starts the application there, with a home folder in which nothing is yet. */
  const prepareComputer = (world: World) => {
    // Made once for each computer and outside the returned function, so a second start finds the
    // programs and the home folder as the first one left them.
    const programs = programDoubles(join(world.folder, 'programs'), ['npm', 'claude'])
    return () => startApplication({ world, env: { ...github.env, ...programs.env } })
  }

  const start = prepareComputer(world)
  const first = await start()
  // The default is the first window, which is closed halfway through the test. From then on, each
  // call has to pass its own page.
  const button = (name: string | RegExp, page = first.page) => page.getByRole('button', { name, exact: true })

  await signInToWelcome(first.page, 'ines@halden.example', 'Halden Works')
  await first.page.getByText('Step 1 of 4').waitFor()
  // Several tools can offer this button, and a click needs a single match. The first enabled one
  // is GitHub's, as the next line confirms.
  await button('Connect').and(first.page.locator(':enabled')).first().click()
  await button('Disconnect GitHub').waitFor()
  await picture(first.page, 'repository-connected')
  await button('Continue').click()

  await first.page.getByRole('radio', { name: /^Lean prototype/ }).check()
  await picture(first.page, 'template')
  await button('Continue').click()
  await first.page.getByText(/tools Lean prototype uses/).waitFor()
  await button('Connect Claude Code').click()
  await first.page.locator('[data-tool="claude_code"]').getByText('Ready').waitFor()
  await picture(first.page, 'integrations')
  // She leaves in the middle of the third step, with Claude Code ready and VASK still missing.
  expect(await first.quit()).toBe(0)

  // The next day she goes on with what is missing.
  const { page, ...second } = await start()
  // The window opens at the tools again, without a sign-in or the first two steps, so the session,
  // the repository and the template have outlived the restart.
  await page.getByText(/tools Lean prototype uses/).waitFor()

  // This button only opens the region, in which another of the same name does the installing.
  // There the steps build on each other: the program, its commands in Claude Code, then the
  // connection.
  await button('Install VASK', page).click()
  const vask = page.getByRole('region', { name: 'VASK' })
  await vask.getByRole('button', { name: 'Install VASK' }).click()
  await vask.getByRole('button', { name: /^Install the commands into Claude Code/ }).click()
  await vask.getByRole('button', { name: 'Connect VASK' }).click()
  await vask.getByText('Connected to the pipeline').waitFor()
  await vask.getByRole('button', { name: 'Close' }).click()
  await page.locator('[data-tool="vask"]').getByText('Ready').waitFor()
  await button('Continue', page).click()

  await page.getByRole('radio', { name: 'Create a new project' }).check()
  await page.getByLabel('Owner').selectOption('acme')
  await page.getByLabel('Project name').fill('Guest Book')
  await page.getByLabel('Premise').fill('Guests of a small hotel leave a greeting.')
  // The template was chosen before the restart and is already filled in here.
  expect(await page.getByLabel('Pipeline template').inputValue()).toBe('Lean prototype · 6 stages')
  // The name is checked while she types, so the test waits for the result before it goes on.
  await page.getByRole('img', { name: 'Available' }).waitFor()
  await picture(page, 'create')
  await button('Finish and open project', page).click()

  // The agent has read the premise, and asks.
  await page.getByText('Guests', { exact: true }).waitFor()
  expect(page.url()).toMatch(/#\/pipeline\/stage\/1$/)
  await picture(page, 'stage')

  const reviewer = 'rui@halden.example'
  await addAccountFor(reviewer, world)
  const invited = await page.evaluate(email => window.plovin!.workspace.invite(email, 'reviewer'), reviewer)
  // A refused invitation comes back as a value and doesn't throw, so without this line the test
  // would fail only later, at the reviewer's sign-in.
  expect(invited).toMatchObject({ ok: true })

  // The other computer has a world of its own, and thus a fresh home folder: nothing that the
  // newcomer installed is there.
  const startAsReviewer = prepareComputer(anotherComputer(world))
  const third = await startAsReviewer()
  const buttonOfReviewer = (name: string) => button(name, third.page)

  // No workspace is named, unlike at the newcomer's sign-in, because the invitation already leads
  // to one.
  await signInToWelcome(third.page, reviewer)
  await buttonOfReviewer('Skip this step').click()
  await third.page.getByText(/^Templates are managed by admins/).waitFor()
  await picture(third.page, 'reviewer-template')

  await buttonOfReviewer('Continue').click()
  await third.page.getByText(/tools Lean prototype uses/).waitFor()
  await picture(third.page, 'reviewer-integrations')
  await buttonOfReviewer('Continue').click()
  await picture(third.page, 'reviewer-project')
  // The reviewer's last step creates no project, so it ends at the projects, where the newcomer's
  // is listed.
  await buttonOfReviewer('Finish setup').click()
  await third.page.getByRole('heading', { name: 'Guest Book' }).waitFor()

  expect(await third.quit()).toBe(0)
  expect(await second.quit()).toBe(0)
})
