// Two phases are built as a user sees it, who clicks on nothing but what the screen offers at each stop.

import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { SPEC } from '../doubles/agents/sample-product.mjs'
import { startGitHub } from '../doubles/github'
import { programDoubles } from '../doubles/programs'
import { openWorld, signIn, startApplication, type World } from './application'
import { asElsewhere } from './as-elsewhere'

const root = join(import.meta.dirname, '..', '..')
const docs = join(root, 'docs')
const picture = (page: Page, name: string) =>
  process.env.PICTURES ? page.screenshot({ path: join(docs, `${name}.png`) }) : undefined

/** While checks run, GitHub is asked every half minute. */
const LONG = { timeout: 120_000 }

const PRODUCT = '# PRODUCT.md — Guest book\n\n## Features\n\n#### Sign the book\n\n#### Host sign-in\n'
const feature = (id: string, name: string) => ({ id, name, effort: 'S' })
const phaseOf = (number: number, name: string, features: object[]) => ({
  ...{ number, name, goal: null, weeks: 1, startWeek: number, features },
  ...{ exitCriteria: ['It works.'], risks: [] },
})
const PLAN = {
  phases: [
    phaseOf(1, 'Book', [
      feature('sign-the-book', 'Sign the book'),
      feature('old-greetings', 'Old greetings'),
    ]),
    phaseOf(2, 'Host', [feature('host-sign-in', 'Host sign-in')]),
  ],
}
const FILES = {
  '.vask/specs/SPEC.md': SPEC,
  '.vask/specs/PRODUCT.md': PRODUCT,
  '.vask/specs/Build-plan.md': '# Build plan\n',
  '.vask/specs/build-plan.json': JSON.stringify(PLAN),
}

/** Everything before the build was approved on another computer of hers. */
async function plannedElsewhere(world: World, page: Page) {
  const { templateId } = await page.evaluate(async () => {
    const kinds = ['premise', 'features', 'phase_breakdown', 'implementation'] as const
    const { templates } = window.plovin!
    const created = await templates.create({
      ...{ name: 'Straight to code', description: '', isDefault: false, kind: 'linear', loop: null },
      stages: kinds.map(kind => ({
        ...{ id: kind, kind, name: kind === 'implementation' ? 'Build' : kind, artifactName: '' },
        ...{ tools: ['claude_code'], gate: 'approval', maxAttempts: 3, mode: null },
      })),
    })
    if (!created.ok) throw new Error(created.error.message)
    await templates.publish(created.data.id)
    return { templateId: created.data.id }
  })
  const ask = await asElsewhere(world.services)
  const repository = {
    repositoryName: 'acme/guest-book',
    repositoryUrl: 'https://github.com/acme/guest-book',
  }
  const project = await ask('POST', '/projects', {
    ...{ name: 'Guest Book', premise: 'Guests leave a greeting.', templateId },
    source: { mode: 'existing', ...repository },
  })
  const documents = {
    1: ['SPEC.md', SPEC],
    2: ['PRODUCT.md', PRODUCT],
    3: ['Build-plan.md', '# Build plan\n'],
  }
  for (const [stage, [fileName, content]] of Object.entries(documents)) {
    const stages = `/projects/${project.id}/stages/${stage}`
    const run = await ask('POST', `${stages}/runs`, { trigger: 'user' })
    const artifact = await ask('POST', `/projects/${project.id}/artifacts`, {
      ...{ stageNumber: Number(stage), fileName, contentType: 'text/markdown', content },
      producedByRunId: run.id,
    })
    await ask('PATCH', `/runs/${run.id}`, { status: 'needs_review' })
    await ask('POST', `${stages}/approve`, { artifactVersions: [{ artifactId: artifact.id, version: 1 }] })
  }
  return { id: String(project.id), ask }
}

/** She is signed in, and about to begin the build. */
async function prepare() {
  const world = await openWorld()
  const github = await startGitHub({
    folder: join(world.folder, 'github'),
    log: join(world.folder, 'github.log'),
  })
  onTestFinished(() => github.close())
  const repository = await github.addRepository('acme/guest-book', FILES)
  repository.looksUntilDone = 0
  const programs = programDoubles(join(world.folder, 'programs'), ['npm', 'claude'])
  execFileSync(process.execPath, [join(root, 'vask/bin/vask.js'), 'install', '--quiet'], {
    env: programs.env,
  })
  const start = () => startApplication({ world, env: { ...github.env, ...programs.env } })
  const application = await start()
  const { page } = application
  await signIn(page, 'ines@halden.example', 'Halden Works')
  await page.getByRole('heading', { name: 'No projects yet' }).waitFor()
  await page.evaluate(async () => {
    const { integrations } = window.plovin!
    for (const answer of [
      await integrations.testConnection('claude_code'),
      await integrations.mcpAuthorize('github'),
    ])
      if (!answer.ok) throw new Error(answer.error.message)
  })
  const project = await plannedElsewhere(world, page)
  await page.getByRole('link', { name: 'Templates' }).click()
  await page.getByRole('link', { name: 'Projects' }).click()
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  await page.getByTitle('Open stage 04').click()
  return { world, repository, programs, start, application, project }
}

test('a plan becomes a product, phase by phase, also when the power goes', async () => {
  const { repository, programs, start, ...begun } = await prepare()
  let { application } = begun
  let { page } = application
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })

  // A question on the first task, and the second one takes longer than the power lasts.
  programs.planTurn(/^Implement VASK task VASK-1 /m, [
    { say: 'First.\n\nQUESTION: How long may a greeting be?' },
  ])
  programs.planTurn(/^Implement VASK task VASK-2 /m, [
    { write: 'half.js', content: 'half\n' },
    { say: 'Half of it.' },
    { hang: true },
  ])
  const log = 'Run npm test\n✗ greets guests\nError: expected “Welcome”\n1 failed'
  repository.checks.push([{ name: 'test', conclusion: 'failure', log }], [{ name: 'test' }])
  await button('Start implementation').first().click()

  await page.getByText('VASK-1 · Claude Code has a question').waitFor()
  await picture(page, 'implementation-question')
  await page.getByLabel('Message to the agent').fill('At most 200 letters.')
  await button('Send to agent').click()
  await page.getByText('Half of it.').waitFor()
  await application.kill()

  application = await start()
  page = application.page
  await button('Open stage 04').click()
  await button('Resume').waitFor()
  await picture(page, 'implementation-interrupted')
  await button('Resume').click()
  const fix = button('Fix with Claude Code')
  await fix.waitFor()
  await picture(page, 'implementation-report')
  await fix.click()
  await page.getByText('Phase 1 · Book ready for review').waitFor()
  await picture(page, 'implementation-review')
  await button('Approve phase 1').click()
  await button('Merge and approve').click()

  await page.getByText('Phase 2 · Host ready for review').waitFor()
  await button('Approve phase 2').click()
  await button('Merge and approve the stage').click()
  await page.getByText('Stage 04 approved').waitFor()
  await picture(page, 'implementation-done')
  expect(await application.quit()).toBe(0)

  // The base branch has the code of every task, in one merge a phase, and nothing that doesn't belong there.
  const files = (await repository.git('ls-tree', '-r', '--name-only', 'main')).split('\n')
  expect(files).toEqual(
    expect.arrayContaining(['server.js', 'notes/vask-1.md', 'notes/vask-2.md', 'notes/vask-3.md']),
  )
  expect(files.filter(file => /(?:^|\/)\.env$/.test(file))).toEqual([])
  expect(await repository.git('grep', '-lE', '^(<{7}|>{7})( |$)', 'main').catch(() => '')).toBe('')
  const merges = await repository.git('log', '--merges', '--first-parent', '--format=%s', 'main')
  expect(merges.split('\n')).toEqual([
    expect.stringMatching(/^Merge phase 2 · Host /),
    expect.stringMatching(/^Merge phase 1 · Book /),
  ])
}, 600_000)

test('one click leads on wherever the build stops', async () => {
  const { repository, programs, start, project, ...begun } = await prepare()
  let { application } = begun
  let { page } = application
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  programs.planTurn(/^Implement VASK task VASK-1 /m, [{ say: 'BLOCKED: The mail service needs a key.' }])
  programs.planTurn(/^Implement VASK task VASK-2 /m, [{ fail: 'It broke.' }])
  repository.checks.push([{ name: 'test', conclusion: ['failure', 'success'] }])

  await button('Start implementation').first().click()
  await page.getByText('The mail service needs a key.').first().waitFor()
  await page.getByRole('switch', { name: 'Stop after each task' }).click()
  await button('Retry').click()
  await button('Continue to VASK-2').click()
  await page.getByText('The task failed').waitFor()
  // A colleague has changed what the first task has written.
  await repository.commit({ 'notes/vask-1.md': '# Another book\n' })
  await button('Skip task').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Skip task' }).click()
  await button('Fix with Claude Code').click()
  await page.getByText('Phase 1 · Book ready for review').waitFor()
  await button('PR #1 report').click()
  await button('Re-run CI').click()
  await page.getByText('PR #1 can be merged').waitFor(LONG)
  await page.keyboard.press('Escape')

  programs.planTurn(/^Implement VASK task VASK-\d+ — Host sign-in/m, [{ say: 'Half of it.' }, { hang: true }])
  await button('Approve phase 1').click()
  await button('Merge and approve').click()
  await page.getByText('Half of it.').waitFor()
  await application.kill()
  // Her other computer has gone on with it meanwhile.
  const [run] = await project.ask('GET', `/projects/${project.id}/stages/4/runs`)
  await project.ask('POST', `/runs/${run.id}/drive`, { device: 'dev_elsewhere', takeOver: true })
  application = await start()
  page = application.page
  await button('Open').click()
  await page.getByTitle('Open stage 04').click()
  await button('Continue here').click()
  await button('Finish phase 2').click()
  await button('Re-run CI').click()
  await page.getByText('PR #2 can be merged').waitFor(LONG)
  expect(await application.quit()).toBe(0)
}, 600_000)
