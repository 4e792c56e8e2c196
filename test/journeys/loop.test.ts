// A product that is live gets its next iteration: what it takes up, and what stays as it was.

import { expect, test } from 'vitest'
import { openBegunProject } from './begun-project'
import { picture } from './picture'

/**
 * Serves as the approved artifact, as the file in the repository, and later as the beginning of
 * the rewritten SPEC.
 */
const SPEC = '# Guest Book\n\nGuests leave a greeting.\n'
const PIPELINE_FILE = '.vask/pipeline.yaml'
/**
 * The name doubles as the id, so the names of phases have to differ.
 */
const phase = (name: string, ...stageIds: string[]) => ({
  id: name,
  name,
  stageIds,
  onFailure: { action: 'pause' as const, returnToStageId: null, maxAttempts: null },
})

// The pipeline has three stages: the approved premise is 01, features 02 and deploy_production 03.
// The loop re-enters at features, so iteration 2 begins at stage 02 and the premise is carried
// over.
test('a release leads to the next iteration, which takes up what was left out and what people asked for', async () => {
  const { application, programs, project, repository } = await openBegunProject({
    approved: { premise: ['SPEC.md', SPEC] },
    next: ['features', 'deploy_production'],
    loop: {
      reentryStageId: 'features',
      trigger: 'production_approval',
      carryOver: 'none',
      phases: [phase('Plan', 'premise', 'features'), phase('Ship', 'deploy_production')],
    },
    files: { 'README.md': '# Guest Book\n', '.vask/specs/SPEC.md': SPEC },
  })

  const { page } = application
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const openPipeline = () => page.getByRole('link', { name: 'Pipeline' }).first().click()
  // The locator is evaluated anew at each use, so it serves every run of the features stage: it
  // matches when PRODUCT.md can be approved.
  const approve = button('Approve PRODUCT.md').and(page.locator(':enabled'))

  await button('Generate features').first().click()
  await approve.waitFor()
  // Has to happen before the approval: the feature left out here is the one that the backlog lists
  // later as coming from Features.
  await page.getByRole('checkbox', { name: 'Move Host sign-in to the backlog' }).click()
  await approve.click()
  await page.getByText('03 · Deploy production').first().waitFor()

  // The product is released from another computer. The project is read again when its list is opened.
  const stage = `/projects/${project.id}/stages/3`
  // The three requests follow a run's course: it is started, handed over for review, and approved.
  // Their path ends in 3, the place of deploy_production in this pipeline.
  const run = await project.ask('POST', `${stage}/runs`, { trigger: 'user' })
  await project.ask('PATCH', `/runs/${run.id}`, { status: 'needs_review' })
  await project.ask('POST', `${stage}/approve`, { artifactVersions: [] })
  await page.getByRole('link', { name: 'Projects' }).click()
  await openPipeline()
  await page.getByText('Iteration 1 is complete.').waitFor()

  await page.getByTitle('Open the backlog').click()
  await page.getByRole('listitem', { name: 'Host sign-in' }).getByText('From Features').waitFor()

  await page.getByText('Incident', { exact: true }).click()
  await page.getByRole('textbox', { name: 'Title' }).fill('Greetings get lost')
  await page.keyboard.press('Enter')
  // The two are Host sign-in, moved here before the approval, and the incident just entered.
  // Neither belongs to an iteration yet.
  await page.getByText('2 open · 0 scheduled').waitFor()
  await picture(page, 'loop-backlog')
  await button('Close').click()

  await button('Start iteration 2').click()
  await page.getByRole('group', { name: 'Iteration 2' }).waitFor()
  await picture(page, 'loop-iteration')

  // Planned before the run starts, so that the agent's turn finds it. One entry takes up the
  // backlog item under an id, the other is new and has none.
  programs.planTurn(/iteration 2 adds to the live product/, [
    {
      write: '.vask/specs/features.json',
      content: JSON.stringify([{ id: 'host-sign-in', name: 'Host sign-in' }, { name: 'Safe greetings' }]),
    },
  ])

  await button('Open stage 02').click()
  await page.getByText('Shipped · 1 feature (iteration 1)').waitFor()
  await button('Generate features').first().click()
  await approve.waitFor()
  // The last turn is the run just finished. Its prompt must hold the incident, which shows that
  // the backlog reaches the agent.
  expect(programs.turns().at(-1)?.prompt).toContain('"title": "Greetings get lost"')

  // The SPEC stays as it was, unless somebody wants the backlog in it, too.
  await openPipeline()
  await page.getByRole('button', { name: /^01 · Premise/ }).click()
  await button('Open stage 01').click()
  await page.getByText('Carried over from iteration 1 · SPEC.md stays approved.').waitFor()

  // In this prompt the incident is a line of a list, not JSON as in the features run. The planned
  // turn appends a sentence to the old SPEC, so there is a real change to approve.
  programs.planTurn(/- Greetings get lost \(incident\)/, [
    { write: '.vask/specs/SPEC.md', content: `${SPEC}\nNo greeting gets lost.\n` },
  ])
  await button('Regenerate with the backlog').click()
  await button('Approve SPEC.md').and(page.locator(':enabled')).click()
  // PRODUCT.md was made from the earlier SPEC, so approving a new one makes the features stage
  // point out the difference.
  await page.getByText('SPEC.md changed after approval').waitFor()
  await picture(page, 'loop-after-spec')

  await page.getByLabel('Feedback for the next run').fill('Follow the new SPEC.')
  await button('Regenerate with feedback').click()
  await approve.waitFor()

  // A colleague changes the pipeline in the repository, once the file is there.
  const compareFiles = () =>
    page.evaluate(id => window.plovin!.pipeline.pipelineFileState(id, true), project.id)
  // Awaited before the `git show` below, which would fail if main had no such file.
  await compareFiles()
  const file = await repository.git('show', `main:${PIPELINE_FILE}`)
  // `replace` with a string changes the first match only, and nothing at all if the text is
  // absent; then there would be no stage change to review.
  await repository.commit({ [PIPELINE_FILE]: file.replace('name: Deploy production', 'name: Release') })
  await openPipeline()
  // Asked a second time, so that the application compares its pipeline with the commit made just
  // now.
  await compareFiles()

  await button('Review changes').click()
  await page.getByRole('list', { name: 'Stage changes' }).getByText('Deploy production → Release').waitFor()
  await picture(page, 'loop-pipeline-file')
  await button('Apply pipeline file').click()
  await page.getByRole('button', { name: /^03 · Release/ }).waitFor()
  await picture(page, 'loop-applied')

  expect(await application.quit()).toBe(0)
})
