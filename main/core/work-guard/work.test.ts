/*
 * Checks how reports from several probes are merged into one list of work, and how that list
 * becomes the question before a quit. The probes stay registered in the module, so a further test
 * in here would see them too.
 */
import { expect, test } from 'vitest'
import { quitQuestion } from './quit'
import { guardWork, workInFlight } from './work'

test('reports of one stage make one item, with everything that is known of it', () => {
  guardWork(() => [
    { projectId: 'prj_1', project: null, stage: 7, activity: 'Merging the stage branch' },
    { projectId: 'prj_2', project: null, stage: 7 },
  ])
  guardWork(() => [
    {
      projectId: 'prj_1',
      project: null,
      stage: 7,
      runId: 'run_1',
      workspaceId: 'wks_1',
      activity: 'Linting',
    },
    { projectId: 'prj_1', project: 'Shop', stage: 8 },
  ])
  // For stage 7 of `prj_1` the first report's activity wins, the second adds the run and its
  // workspace, and the name "Shop" comes from the report on stage 8.
  const work = workInFlight()
  expect(work).toMatchObject([
    { project: 'Shop', stage: 7, activity: 'Merging the stage branch', runId: 'run_1', workspaceId: 'wks_1' },
    { projectId: 'prj_2', project: null, stage: 7 },
    { project: 'Shop', stage: 8 },
  ])

  expect(quitQuestion(work)).toMatchObject({
    message: '3 pipeline stages are still running',
    detail:
      '• Stage 07 · Shop — Merging the stage branch\n• Stage 07\n• Stage 08 · Shop\n\n' +
      'Quitting Plovin now stops them and the step in progress is lost. The stages show as interrupted when you open Plovin again, and you can resume or try again from there.',
  })
  // The slice leaves one item, which turns the wording to the singular.
  expect(quitQuestion(work.slice(1, 2))).toMatchObject({
    message: 'A pipeline stage is still running',
    detail: expect.stringContaining(
      'stops it and the step in progress is lost. The stage shows as interrupted',
    ),
  })
})
