// Two phases are built, as their user sees it. She clicks on nothing but what the screen offers at each stop.

import { expect, test } from 'vitest'
import { SPEC } from '../doubles/agents/sample-product.mjs'
import { openBegunProject } from './begun-project'
import { picture } from './picture'

const PRODUCT = '# PRODUCT.md — Guest book\n\n## Features\n\n#### Sign the book\n\n#### Host sign-in\n'
const feature = (id: string, name: string) => ({ id, name, effort: 'S' })
/**
 * Each phase takes one week, so its number is also its first week: phase 1 fills week 1, and phase
 * 2 starts in week 2 without a gap.
 */
const phaseOf = (number: number, name: string, features: object[]) => ({
  number,
  name,
  goal: null,
  weeks: 1,
  startWeek: number,
  features,
  exitCriteria: ['It works.'],
  risks: [],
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
/**
 * The Markdown texts are the same ones that `openBuild` gives as approved, so the repository and
 * the approvals agree. The phases themselves are only in the JSON.
 */
const FILES = {
  '.vask/specs/SPEC.md': SPEC,
  '.vask/specs/PRODUCT.md': PRODUCT,
  '.vask/specs/Build-plan.md': '# Build plan\n',
  '.vask/specs/build-plan.json': JSON.stringify(PLAN),
}

/** Afterwards the stage is open in which she can begin the build. */
const openBuild = () =>
  openBegunProject({
    approved: {
      premise: ['SPEC.md', SPEC],
      features: ['PRODUCT.md', PRODUCT],
      phase_breakdown: ['Build-plan.md', '# Build plan\n'],
    },
    next: ['implementation'],
    files: FILES,
  })

test('a plan becomes a product, phase by phase, also when the power goes', async () => {
  const { repository, programs, start, ...begun } = await openBuild()
  let { application } = begun
  let { page } = application
  // Reads `page` at the moment of the call. After a restart has replaced that variable, the same
  // helper finds buttons in the new window, whereas a locator made earlier would still belong to
  // the old one.
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })

  // The agent has a question about the first task, and is still at work on the second when the power goes.
  programs.planTurn(/^Implement VASK task VASK-1 /m, [
    { say: 'First.\n\nQUESTION: How long may a greeting be?' },
  ])
  // The space after the number keeps the pattern from matching VASK-20 too, and the `m` flag lets
  // the sentence begin at any line of the prompt. The last step keeps the turn from ending, so
  // there is unfinished work to interrupt.
  programs.planTurn(/^Implement VASK task VASK-2 /m, [
    { write: 'half.js', content: 'half\n' },
    { say: 'Half of it.' },
    { hang: true },
  ])

  const failedTests = 'Run npm test\n✗ greets guests\nError: expected “Welcome”\n1 failed'
  // One entry for each round of CI: the first fails with a log, which leads to the offer to fix
  // it, and the second lets the repaired phase go on to its review.
  repository.checks.push([{ name: 'test', conclusion: 'failure', log: failedTests }], [{ name: 'test' }])
  await button('Start implementation').first().click()

  await page.getByText('VASK-1 · Claude Code has a question').waitFor()
  await picture(page, 'implementation-question')
  await page.getByLabel('Message to the agent').fill('At most 200 letters.')
  await button('Send to agent').click()
  // This text comes after `half.js` in the planned turn. Once it is on the screen, the second task
  // is surely under way, and the kill hits it halfway.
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
  // GitHub may say only a little later that CI is over. This button waits for that.
  await button('Merge and approve').click()

  await page.getByText('Phase 2 · Host ready for review').waitFor()
  await button('Approve phase 2').click()
  await button('Merge and approve the stage').click()
  await page.getByText('Stage 04 approved').waitFor()
  await picture(page, 'implementation-done')
  expect(await application.quit()).toBe(0)

  // The base branch has the code of every task, in one merge for each phase, and nothing that doesn't belong there.
  const files = (await repository.git('ls-tree', '-r', '--name-only', 'main')).split('\n')
  expect(files).toEqual(
    expect.arrayContaining(['server.js', 'notes/vask-1.md', 'notes/vask-2.md', 'notes/vask-3.md']),
  )
  // Matches `.env` at the top or in any folder, such as `notes/.env`, but not `.env.example` or
  // `my.env`.
  expect(files.filter(file => /(?:^|\/)\.env$/.test(file))).toEqual([])
  // Looks for conflict markers left at the start of a line. `git grep` exits with 1 when it finds
  // nothing, and the `catch` turns that into the expected empty text. With `-l`, a failure shows
  // the names of the files.
  expect(await repository.git('grep', '-lE', '^(<{7}|>{7})( |$)', 'main').catch(() => '')).toBe('')

  const merges = await repository.git('log', '--merges', '--first-parent', '--format=%s', 'main')
  // The log begins with the newest, so phase 2 comes first. `--first-parent` leaves out merges
  // made inside a phase's own branch, and the list must have exactly these two entries.
  expect(merges.split('\n')).toEqual([
    expect.stringMatching(/^Merge phase 2 · Host /),
    expect.stringMatching(/^Merge phase 1 · Book /),
  ])
})

test('one click leads on wherever the build stops', async () => {
  const { repository, programs, start, project, ...begun } = await openBuild()
  let { application } = begun
  let { page } = application
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })

  programs.planTurn(/^Implement VASK task VASK-1 /m, [{ say: 'BLOCKED: The mail service needs a key.' }])
  programs.planTurn(/^Implement VASK task VASK-2 /m, [{ fail: 'It broke.' }])
  // One check with two conclusions in turn: it fails first, and can succeed when CI runs again for
  // the same pull request.
  repository.checks.push([{ name: 'test', conclusion: ['failure', 'success'] }])

  await button('Start implementation').first().click()
  await page.getByText('The mail service needs a key.').first().waitFor()

  // With this switched on, the build halts after the retried VASK-1, and that is why `Continue to
  // VASK-2` is there to click.
  await page.getByRole('switch', { name: 'Stop after each task' }).click()
  await button('Retry').click()
  await button('Continue to VASK-2').click()
  await page.getByText('The task failed').waitFor()

  // A colleague has changed what the first task has written.
  await repository.commit({ 'notes/vask-1.md': '# Another book\n' })
  await button('Skip task').click()
  // The dialog's button has the same name as the one that opened it, so it must be sought inside
  // the dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Skip task' }).click()
  await button('Fix with Claude Code').click()
  await page.getByText('Phase 1 · Book ready for review').waitFor()

  await button('PR #1 report').click()
  await button('Re-run CI').click()
  await page.getByText('PR #1 can be merged').waitFor()
  await page.keyboard.press('Escape')

  // Planned before phase 1 is merged, because the merge lets the next phase begin. The task is
  // recognised by its title, whatever its number.
  programs.planTurn(/^Implement VASK task VASK-\d+ — Host sign-in/m, [{ say: 'Half of it.' }, { hang: true }])

  await button('Approve phase 1').click()
  await button('Merge and approve').click()
  await page.getByText('Half of it.').waitFor()
  await application.kill()

  // Her other computer has gone on with it meanwhile.
  const [run] = await project.ask('GET', `/projects/${project.id}/stages/4/runs`)
  // Sent to the services directly while the application is dead, so the run belongs to another
  // device when she returns. That is what brings up `Continue here` and the question whether to
  // stop the other one.
  await project.ask('POST', `/runs/${run.id}/drive`, { device: 'dev_elsewhere', takeOver: true })

  application = await start()
  page = application.page
  await button('Open').click()
  await page.getByTitle('Open stage 04').click()
  await button('Continue here').click()
  await button('Stop it and continue here').click()

  await button('Finish phase 2').click()
  await button('Re-run CI').click()
  await page.getByText('PR #2 can be merged').waitFor()
  expect(await application.quit()).toBe(0)
})
