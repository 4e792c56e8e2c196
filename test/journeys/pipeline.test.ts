import { expect, test } from 'vitest'
import { startApplication } from './application'

test('a run of a project’s first stage is seen, followed and stopped on its pipeline', async () => {
  const application = await startApplication()
  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const stage = page.getByRole('group', { name: '01 · Premise / Need' })
  await page.getByLabel('Email').fill('ines@halden.example')
  await page.getByLabel('Password', { exact: true }).fill('correct horse battery')
  await page.keyboard.press('Enter')
  await page.getByLabel('Workspace name').fill('Halden Works')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'No projects yet' }).waitFor()

  /** What another device of the team would do. */
  const elsewhere = (what: 'create' | 'start') =>
    page.evaluate(async act => {
      const { pipeline } = window.plovin!
      if (act === 'create') {
        return pipeline.createProject({
          name: 'Tidewatch',
          premise: 'Warn of storm and tide.',
          template: 'standard',
          source: {
            mode: 'existing',
            repositoryName: 'halden/tidewatch',
            repositoryUrl: 'https://github.com/halden/tidewatch',
          },
        })
      }
      const projects = await pipeline.listProjects()
      return projects.ok ? pipeline.startStage(projects.data[0]!.id, 1) : projects
    }, what)

  expect(await elsewhere('create')).toMatchObject({ ok: true })
  await page.getByRole('link', { name: 'Templates' }).click()
  await page.getByRole('link', { name: 'Projects' }).click()
  await button('Open').click()
  await stage.getByText('No runs yet.').waitFor()
  await stage.getByText('Not started').waitFor()

  expect(await elsewhere('start')).toMatchObject({ ok: true, data: { number: 1, status: 'queued' } })
  await page.getByRole('link', { name: 'Templates' }).click()
  await page.getByRole('link', { name: 'Pipeline' }).click()
  await stage.getByText('Run #1 · queued by ines').waitFor()
  await page.getByText('Stage 1 of 10 · Premise / Need queued').waitFor()
  await button('View logs').click()
  await page.getByText('Nothing logged yet.').waitFor()

  await button('Cancel run').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel run' }).click()
  await stage.getByText('Not started').waitFor()
  await button('Start stage 01').waitFor()

  expect(await application.quit()).toBe(0)
  expect(application.log().filter(event => event.level === 'error')).toEqual([])
}, 120_000)
