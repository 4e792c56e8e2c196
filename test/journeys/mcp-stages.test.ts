// A coding assistant on this computer takes a product from its premise to an approved SPEC. For what can't be taken back, the
// application asks its user first.

import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { programDoubles } from '../doubles/programs'
import { openWorld, signIn, startApplication } from './application'
import { connectAssistant } from './assistant'
import { picture } from './picture'
import { installVask } from './tools'

test('an assistant starts a stage and answers for the user, who alone approves it', async () => {
  const world = await openWorld()
  const programs = programDoubles(join(world.folder, 'programs'), ['npm', 'claude'])
  installVask(programs)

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

  const answers = [{ id: 'q1', question: 'Who uses this first?', answer: 'Hosts' }]
  /** The assistant asks for the approval, and the user answers the question in its window. Gives what the assistant is told. */
  const askForApproval = async (answerQuestion: (question: Page) => Promise<void>) => {
    const opening = page.context().waitForEvent('page')
    const answer = ask('approve_stage', { projectId, stage: 1 })
    // An answer that comes without a question is a fault.
    const question = await Promise.race([opening, answer.then(early => Promise.reject(early))])
    await question.getByText(/“Cursor” is asking from outside the app/).waitFor()
    await answerQuestion(question).catch(() => {}) // The window may close before the click is over.
    return answer
  }

  expect(await ask('start_stage', { projectId, stage: 1 })).toMatchObject({ status: 'running' })
  await expect
    .poll(() => ask('answer_stage_questions', { projectId, answers }))
    .toMatchObject({ working: {} })
  await expect.poll(() => ask('get_artifacts', { projectId })).toMatchObject([{ fileName: 'brainstorm.md' }])

  const click = (name: string) => (question: Page) => question.getByRole('button', { name }).click()
  await askForApproval(click('Approve'))
  await expect
    .poll(async () => (await ask('get_stages', { projectId })).stages[0])
    .toMatchObject({ status: 'needs_review' })

  await page.getByRole('link', { name: 'Projects' }).click()
  await page.getByRole('button', { name: 'Review SPEC.md' }).click()
  await page.getByRole('link', { name: 'Pipeline' }).first().click()
  const stage = page.getByRole('group', { name: /^01 · / })
  await stage.getByText('Needs review').waitFor()

  const denied = await askForApproval(async question => {
    const { PICTURES: folder } = process.env
    if (folder) await question.screenshot({ path: join(folder, 'mcp-question.png') })
    await question.keyboard.press('Escape')
  })
  expect(denied.error).toEqual({ code: 'denied_by_user', message: 'The person denied the approval.' })

  expect(await askForApproval(click('Approve'))).toMatchObject({ phase: 'approved' })
  await stage.getByText('Done').waitFor()
  await picture(page, 'mcp-approved')
  // Until the merge is done, the application would ask before it quits.
  await page.getByTitle('Open stage 01').click()
  await page.getByText('Merged into main').waitFor()
  const files = execFileSync('git', ['-C', remote, 'ls-tree', '-r', '--name-only', 'main'])
  expect(`${files}`).toContain('.vask/specs/SPEC.md')
  expect(await application.quit()).toBe(0)
})
