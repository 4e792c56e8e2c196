/*
 * Follows one run from outside the window: a project is created through the window's API, a second
 * session queues a run of its first stage, and the window has to show that run and cancel it. The
 * page is left and opened again after each change that was made behind it, before anything new is
 * expected there. In the end the stage is back where it began and can be started.
 */
import { expect, test } from 'vitest'
import { signIn, startApplication } from './application'
import { signInElsewhere } from './sign-in-elsewhere'

test('a run of a project’s first stage is seen, followed and stopped on its pipeline', async () => {
  const application = await startApplication()
  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  // Texts such as "Not started" are looked for within this group, so that other stages can't
  // satisfy the check.
  const stage = page.getByRole('group', { name: '01 · Premise / Need' })
  await signIn(page, 'ines@halden.example', 'Halden Works')
  await page.getByRole('heading', { name: 'No projects yet' }).waitFor()

  const created = await page.evaluate(() =>
    window.plovin!.pipeline.createProject({
      name: 'Tidewatch',
      premise: 'Warn of storm and tide.',
      template: 'standard',
      source: {
        mode: 'existing',
        repositoryName: 'halden/tidewatch',
        repositoryUrl: 'https://github.com/halden/tidewatch',
      },
    }),
  )
  if (!created.ok) throw new Error(created.error.message)

  await page.getByRole('link', { name: 'Templates' }).click()
  await page.getByRole('link', { name: 'Projects' }).click()
  await button('Open').click()
  await stage.getByText('No runs yet.').waitFor()
  await stage.getByText('Not started').waitFor()

  const ask = await signInElsewhere(application.services)
  // Asks the services directly, so the window has no part in starting this run and has to learn of
  // it.
  const run = await ask('POST', `/projects/${created.data.id}/stages/1/runs`, { trigger: 'user' })
  expect(run).toMatchObject({ number: 1, status: 'queued' })

  await page.getByRole('link', { name: 'Templates' }).click()
  await page.getByRole('link', { name: 'Pipeline' }).click()
  await stage.getByText('Run #1 · queued by ines').waitFor()
  await page.getByText('Stage 1 of 10 · Premise / Need waits for your go-ahead').waitFor()
  await button('View logs').click()
  await page.getByText('Nothing logged yet.').waitFor()

  await button('Cancel run').click()
  // The dialog's button has the same name as the one that opened it, so the search is limited to
  // the dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel run' }).click()
  await stage.getByText('Not started').waitFor()
  await button('Start stage 01').waitFor()

  expect(await application.quit()).toBe(0)
  // Cancelling is an ordinary act of the user and must leave no error in the log.
  expect(application.log().filter(event => event.level === 'error')).toEqual([])
})
