/*
 * Checks which earlier stage `upstreamOf` picks for a stage that goes on from validation, using
 * small pipelines in which only kind, status and number are filled in.
 */
import { expect, test } from 'vitest'
import type { Project, Stage, StageKind, StageStatus } from '../../session/records'
import { upstreamOf } from './record'

test.each<[string, number | null, ...[StageKind, StageStatus][]]>([
  ['the stage of that kind', 1, ['validation', 'done'], ['testing', 'done']],
  ['that one first', 1, ['validation', 'running'], ['testing', 'not_started']],
  ['whatever still has to be approved behind it', 2, ['validation', 'done'], ['testing', 'needs_review']],
  ['without one, the stage right before', 2, ['features', 'done'], ['testing', 'done']],
  ['nothing', null],
])('a stage goes on with %s', (_what, number, ...before) => {
  // The stage under test stands right after `before`. The validation behind it must not be picked:
  // with nothing before, the answer is null although a validation exists.
  const allStages: [StageKind, StageStatus][] = [
    ...before,
    ['deploy_production', 'not_started'],
    ['validation', 'done'],
  ]
  const stages = allStages.map(([kind, status], index) => ({ kind, status, number: index + 1 }) as Stage)
  const project = { stages } as Project
  expect(upstreamOf({ project, stage: stages[before.length]! }, 'validation')?.number ?? null).toBe(number)
})
