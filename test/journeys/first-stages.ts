// The way from a premise to an approved build plan as a user takes it in the window, whichever program is the agent.

import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished } from 'vitest'
import { type Repository, startGitHub } from '../doubles/github'
import { type ProgramDoubles, programDoubles } from '../doubles/programs'
import { openWorld, signIn, startApplication } from './application'
import { planTheBuild } from './build-plan'

export const PREMISE = 'Guests of a small hotel leave a greeting that the host looks after.'
export const CHANGE = 'Greetings are at most 200 letters long.'

/**
 * `addClaude` puts Claude Code on the PATH, signed in. `picture` is called where there is something to see, and `goOn` once the
 * build plan is approved.
 */
export async function fromPremiseToBuildPlan(
  addClaude: (programs: ProgramDoubles) => void,
  picture: (page: Page, name: string) => unknown = () => {},
  goOn: (page: Page, repository: Repository) => Promise<void> = async () => {},
): Promise<void> {
  const world = await openWorld()
  const github = await startGitHub({
    folder: join(world.folder, 'github'),
    log: join(world.folder, 'github.log'),
  })
  onTestFinished(() => github.close())

  const programs = programDoubles(join(world.folder, 'programs'), ['npm'])
  addClaude(programs)

  const application = await startApplication({ world, env: { ...github.env, ...programs.env } })
  const { page } = application
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })

  await signIn(page, 'ines@halden.example', 'Halden Works')
  await button('Import repository').first().click()
  await button('Authorize GitHub').click()
  await page.getByPlaceholder(/repositor/i).waitFor()
  await page.keyboard.press('Escape')

  await button('New project').first().click()
  await page.getByLabel('Project name').fill('Guest Book')
  await page.getByLabel('Premise').fill(PREMISE)
  await page.getByLabel('Owner').selectOption('acme')
  await page.getByText('Stage 01 can’t begin here yet').waitFor()
  await picture(page, 'new-project')
  await button('Create project').click()

  // The stage says what it needs, and begins once that is there.
  await page.getByRole('main').getByText('Stage 01 can’t begin here yet').waitFor()
  await picture(page, 'nothing-connected')
  await button('Connect Claude Code').click()
  const claude = page.getByRole('region', { name: 'Claude Code' })
  await claude.getByRole('button', { name: 'Connect Claude Code' }).click()
  await page.getByText('Connected to the pipeline').waitFor()
  await picture(page, 'connected')
  await button('Back to stage 01').click()
  await button('Connect Claude Code').waitFor({ state: 'detached' })
  await picture(page, 'without-vask')
  await button('Install VASK').click()

  // The agent asks, writes a brainstorm, and from it the SPEC. Each waits for its approval.
  await page.getByText('Guests', { exact: true }).click()
  await button('Send answers').click()
  await button('Approve brainstorm').waitFor()
  await picture(page, 'premise')
  await button('Approve brainstorm').click()

  const approve = (name: string) => button(`Approve ${name}`).and(page.locator(':enabled'))

  await approve('SPEC.md').waitFor()
  await page.getByPlaceholder(/change/i).fill(CHANGE)
  await button('Send to the agent').click()
  await page.getByRole('main').getByText('SPEC.md v2 generated').waitFor()
  await approve('SPEC.md').click()

  await button('Generate features').first().click()
  await approve('PRODUCT.md').waitFor()
  await picture(page, 'features')
  await approve('PRODUCT.md').click()

  await page.getByText('03 · Visual identity').first().waitFor()
  await page.getByRole('link', { name: 'Pipeline' }).first().click()
  await page.getByRole('group', { name: '02 · Features' }).getByText('Done').waitFor()
  await picture(page, 'pipeline')
  // Until the merge is done, the application would ask before it quits.
  await page.getByTitle('Open stage 02').click()
  await page.getByText('Merged into main').waitFor()
  await page.getByRole('link', { name: 'Pipeline' }).first().click()

  await planTheBuild(page, picture)

  // What was approved is on the base branch, in commits that say where they come from.
  const repository = github.repository('acme/guest-book')
  expect(await repository.git('show', 'main:.vask/specs/SPEC.md')).toContain(CHANGE)
  expect(await repository.git('show', 'main:.vask/specs/PRODUCT.md')).toContain('Host sign-in')
  expect(await repository.git('show', 'main:.vask/specs/Build-plan.md')).toContain('## Phase 2 · Host')
  expect(await repository.git('log', '--format=%B', 'main')).toMatch(/^Plovin-Stage: /m)

  await goOn(page, repository)
  expect(await application.quit()).toBe(0)
}
