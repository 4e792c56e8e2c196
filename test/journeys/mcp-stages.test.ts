// A coding assistant on this computer takes a product from its premise to an approved SPEC. What can't be taken back, it only
// asks for.

import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { programDoubles } from '../doubles/programs'
import { openWorld, signIn, startApplication } from './application'
import { connectAssistant } from './assistant'
import { picture } from './picture'

const root = join(import.meta.dirname, '..', '..')

test('an assistant starts a stage and answers for the user, who alone approves it', async () => {
  const world = await openWorld()
  const programs = programDoubles(join(world.folder, 'programs'), ['npm', 'claude'])
  execFileSync(process.execPath, [join(root, 'vask/bin/vask.js'), 'install', '--quiet'], {
    env: programs.env,
  })
  const remote = join(world.folder, 'guest-book.git')
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', remote])
  const application = await startApplication({ world, env: { ...programs.env, PLOVIN_MCP_SERVER: '1' } })
  const { page } = application
  await signIn(page, 'ines@halden.example', 'Halden Works')
  await page.getByRole('link', { name: 'Integrations' }).click()
  await page
    .locator('[data-tool="claude_code"]')
    .getByRole('button', { name: /^Claude Code/ })
    .click()
  await page.getByRole('button', { name: 'Connect Claude Code', exact: true }).click()
  await page.getByText('Connected to the pipeline').waitFor()

  const ask = await connectAssistant(page)
  const { id: projectId } = await ask('create_project', {
    name: 'Guest Book',
    premise: 'Guests of a small hotel leave a greeting.',
    sourceMode: 'import',
    repositoryUrl: pathToFileURL(remote).href,
  })
  const waits = () =>
    expect
      .poll(async () => (await ask('get_stages', { projectId })).stages[0])
      .toMatchObject({ status: 'needs_review' })
  const answers = [{ id: 'q1', question: 'Who uses this first?', answer: 'Hosts' }]
  const approve = async (act: (question: Page) => Promise<void>) => {
    const asked = page.context().waitForEvent('page')
    const answered = ask('approve_stage', { projectId, stage: 1 })
    const question = await Promise.race([asked, answered.then(answer => Promise.reject(answer))])
    await question.getByText(/“Cursor” is asking from outside the app/).waitFor()
    await act(question).catch(() => {}) // the window may be gone before the key is up
    return answered
  }
  expect(await ask('start_stage', { projectId, stage: 1 })).toMatchObject({ status: 'running' })
  await expect
    .poll(() => ask('answer_stage_questions', { projectId, answers }))
    .toMatchObject({ working: {} })
  await expect.poll(() => ask('get_artifacts', { projectId })).toMatchObject([{ fileName: 'brainstorm.md' }])
  const click = (name: string) => (question: Page) => question.getByRole('button', { name }).click()
  await approve(click('Approve'))
  await waits()

  await page.getByRole('link', { name: 'Projects' }).click()
  await page.getByRole('button', { name: 'Review SPEC.md' }).click()
  await page.getByRole('link', { name: 'Pipeline' }).first().click()
  const stage = page.getByRole('group', { name: /^01 · / })
  await stage.getByText('Needs review').waitFor()
  const denied = await approve(async question => {
    const { PICTURES: folder } = process.env
    if (folder) await question.screenshot({ path: join(folder, 'mcp-question.png') })
    await question.keyboard.press('Escape')
  })
  expect(denied.error).toEqual({ code: 'denied_by_user', message: 'The person denied the approval.' })
  expect(await approve(click('Approve'))).toMatchObject({ phase: 'approved' })
  await stage.getByText('Done').waitFor()
  await picture(page, 'mcp-approved')
  // Until then the application asks before it quits.
  await page.getByTitle('Open stage 01').click()
  await page.getByText('Merged into main').waitFor()
  const files = execFileSync('git', ['-C', remote, 'ls-tree', '-r', '--name-only', 'main'])
  expect(`${files}`).toContain('.vask/specs/SPEC.md')
  expect(await application.quit()).toBe(0)
})
