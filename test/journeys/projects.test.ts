/*
 * Takes two projects through their lives against a GitHub double: one is imported with the
 * pipeline that its repository brings, the other is created from nothing, renamed, moved to a
 * shorter pipeline, resynced and deleted. It is a single long journey in which each step needs the
 * one before. The import connects GitHub, which the new project then relies on, and the template
 * made halfway is the one that the project switches to and later follows. At the end only the
 * imported project is left.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startGitHub } from '../doubles/github'
import { openWorld, signIn, startApplication } from './application'

/**
 * The page has to show this file as "The acme way · Linear · 2 stages". A stage's number comes
 * from its place in the list, so Build, the second, appears as "02 · Build".
 */
const PIPELINE_FILE = `apiVersion: plovin/v1
kind: Pipeline
metadata: { name: The acme way }
spec:
  kind: linear
  stages:
    - { id: idea, kind: premise, name: Idea }
    - { id: build, kind: implementation, name: Build }
`

test('projects come from nothing and from repositories, change their pipelines, and go', async () => {
  const world = await openWorld()
  const github = await startGitHub({
    folder: join(world.folder, 'github'),
    log: join(world.folder, 'github.log'),
  })
  onTestFinished(() => github.close())
  await github.addRepository('acme/web_shop', { 'README.md': '# Shop', '.vask/pipeline.yaml': PIPELINE_FILE })

  const application = await startApplication({ world, env: github.env })
  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const heading = (name: string) => page.getByRole('heading', { name, exact: true })
  // Limited to the main navigation, since a page may have links of the same name in its content.
  const goTo = (name: string) =>
    page.getByRole('navigation', { name: 'Main' }).getByRole('link', { name }).click()

  await signIn(page, 'ines@halden.example', 'Halden Works')

  // The first import connects GitHub.
  await heading('No projects yet').waitFor()
  await button('Import repository').first().click()
  await button('Authorize GitHub').click()
  await page.getByRole('button', { name: /^acme\/web_shop/ }).click()
  await page.getByRole('radio', { name: /^From the repository/ }).waitFor()
  await page.getByText('The acme way · Linear · 2 stages').waitFor()
  // The button that opened this has the same name, so only the dialog is searched.
  await page.getByRole('dialog').getByRole('button', { name: 'Import repository' }).click()
  await page.getByRole('group', { name: '02 · Build' }).waitFor()
  expect(page.url()).toMatch(/#\/pipeline$/)

  // A project from nothing begins its first stage.
  await goTo('Projects')
  await button('New project').click()
  await page.getByLabel('Project name').fill('Field Ops')
  await page.getByLabel('Owner').selectOption('acme')
  await page.getByLabel('Premise').fill('Crews fill in their forms offline.')
  await button('Create project').click()
  await page.waitForURL(/#\/pipeline\/stage\/1$/)
  // The repository's name is derived from the project's: "Field Ops" becomes "field-ops", under
  // the chosen owner. The premise becomes its description.
  expect(github.repository('acme/field-ops')).toMatchObject({
    private: true,
    description: 'Crews fill in their forms offline.',
  })

  // Another program renames the project. The window shows the new name as soon as it asks for the project again.
  await page.evaluate(async () => {
    const { pipeline } = window.plovin!
    const projects = await pipeline.listProjects()
    const project = projects.ok && projects.data.find(({ name }) => name === 'Field Ops')
    // Nothing is reported here if the project isn't found or can't be renamed. The test would then
    // fail further down, where it waits for the new name.
    if (project) await pipeline.updateProject(project.id, { name: 'Crew Forms' })
  })

  // A template with fewer stages begins as a copy of the usual one.
  await goTo('Templates')
  await button('Duplicate').click()
  await page.getByLabel('Name', { exact: true }).fill('Short way')
  // Goes from the last stage to the first, so that no removal can shift the number of a stage that
  // is still to be removed. Four of ten go, which leaves the six that the switch announces below.
  for (const stage of [
    '10 · Deploy to production',
    '09 · Automated validation',
    '08 · Deploy to test environment',
    '07 · Testing',
  ]) {
    await button(`More for ${stage}`).click()
    await page.getByRole('menuitem', { name: 'Remove stage' }).click()
  }
  await button('Save template').click()
  await page.getByText('Saved as a draft.').waitFor()
  await button('Publish').click()
  await page.getByText('Short way is published and can be picked for new projects.').waitFor()
  await goTo('Pipeline')
  await button('Project Crew Forms').waitFor()

  await button('Pause pipeline').click()
  await page.getByText('The pipeline is paused.', { exact: true }).waitFor()
  await button('Resume').click()
  // The button for pausing is back only when the pipeline runs again, so the next step doesn't
  // begin while it is still paused.
  await button('Pause pipeline').waitFor()

  await button('Change pipeline').click()
  await page.getByRole('radio', { name: /^Short way/ }).check()
  await page.getByText('10 → 6 stages').waitFor()
  await button('Switch to Short way').click()
  // Waits for the stage to vanish: it belongs to the ten stages and not to the six.
  await page.getByRole('group', { name: '07 · Testing' }).waitFor({ state: 'detached' })

  // The template changes under the project, which follows when it is told to.
  await goTo('Templates')
  await page.getByRole('button', { name: /^Short way/ }).click()
  await button('Edit 02 · Features').click()
  await page.getByLabel('Stage name').fill('Scope')
  await button('Save changes').click()
  await page.getByText('Saved. New projects get these stages').waitFor()
  await goTo('Projects')
  await goTo('Pipeline')
  // Publishing a change to the template doesn't change the project by itself. The page first
  // offers the update and names the old stage name, and only the resync puts "Scope" in its place.
  await page.getByRole('group', { name: 'Template update' }).getByText('renamed from Features').waitFor()
  await button('Resync pipeline').click()
  await page.getByRole('group', { name: '02 · Scope' }).waitFor()

  await goTo('Projects')
  await heading('Crew Forms').hover()
  await button('More actions for Crew Forms').click()
  await page.getByRole('menuitem', { name: 'Delete project…' }).click()
  await button('Delete project').click()
  await heading('Crew Forms').waitFor({ state: 'detached' })
  // The other project has to survive the deletion. As the deleted one was open, none is selected
  // afterwards.
  await heading('Web Shop').waitFor()
  await page.getByText('Select a project…').waitFor()

  expect(await application.quit()).toBe(0)
  // Whether a name is free is found out by asking for the repository: GitHub answers with an error when there is none.
  const nameCheck = /\/repos\/\w+\/field-ops$/
  const errors = application.log().filter(event => event.level === 'error')
  // Only errors whose address ends in the repository's own path are let through. An event without
  // an address becomes the text "undefined", doesn't match, and still fails the test.
  expect(errors.filter(({ url }) => !nameCheck.test(String(url)))).toEqual([])
})
