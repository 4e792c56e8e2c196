// A tested product goes to its test environment by a workflow of its repository, and its user approves what she sees there.

import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { openBegunProject } from './begun-project'

test('a tested product goes live by its own workflow at the second try, and is approved', async () => {
  /** What the test environment answers to its visitors. */
  let status = 500
  const site = createServer((_, answer) => answer.writeHead(status).end('Guests'))
  await new Promise<void>(resolve => site.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void site.close())
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}`

  const { application, project, repository } = await openBegunProject({
    approved: { implementation: ['Changelog.md', '# Changes\n'], testing: ['Build-result.md', '# Passed\n'] },
    next: ['deploy_test', 'validation'],
    stageTools: { deploy_test: ['github_actions'] },
    files: { '.github/workflows/deploy.yml': 'name: Deploy\non: workflow_dispatch\n', 'book.js': 'hello\n' },
  })
  repository.dispatches.push({ deployment: { environment: 'Test', url } })

  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })

  // The deployment begins by itself once she looks at the stage.
  await page.getByText('Deployment stopped at step 4 of 4').waitFor()
  await page.getByText('GET / answered 500').first().waitFor()

  status = 200
  await button('Retry from failed step').click()
  await page.getByText(/^\w{7} is live$/).waitFor()
  await page.getByRole('link', { name: new URL(url).host }).waitFor()

  await button('Approve test deployment').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('button', { name: 'Approve', exact: true }).click()
  await dialog.waitFor({ state: 'detached' })
  await page.getByText('Done', { exact: true }).first().waitFor()

  // The validation begins by itself, and has nothing to hold the product against.
  await page.getByRole('button', { name: /^Continue to stage 04/ }).click()
  await page
    .getByText(/there are no requirements to validate/)
    .first()
    .waitFor()
  const runValidation = page.getByRole('button', { name: /^(?:Run|Re-run) validation$/ })
  await runValidation.and(page.locator(':enabled')).first().waitFor()

  expect(await application.quit()).toBe(0)

  const { stages } = await project.ask('GET', `/projects/${project.id}`)
  expect(stages.slice(2)).toMatchObject([{ status: 'done' }, { kind: 'validation', status: 'failed' }])
})
