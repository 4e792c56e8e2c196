/*
 * Checks the texts and yes-or-no answers that the pipeline file's cards and dialogs are built
 * from. The functions are pure, so the tests pass in small partial records and compare the
 * sentences that come back. The builders below fill in neutral defaults, and a test overrides just
 * the fields that decide its case. Much of what is checked is precedence: which of several fields
 * wins when more than one could supply the text.
 */
import { expect, test } from 'vitest'
import type { PipelineFileState } from '../../../main/pipeline/pipeline-file/records'
import type { ChangePlan, PlannedChange, Project } from '../../../main/session/records'
import {
  applyDisabledReason,
  applyLabel,
  detachNote,
  fallbackNote,
  fileNotice,
  fileStep,
  isVersioned,
  planLine,
  repositoryFileSummary,
  reviewSubtitle,
  shownIssues,
} from './words'

const state = (more: Partial<PipelineFileState>) =>
  ({ unsupported: false, base: 'main', status: 'in_sync', synced: null, ...more }) as PipelineFileState
/**
 * The changes carry nothing but their kind, which is enough to count them and to tell moves from
 * the rest.
 */
const plan = (changes: PlannedChange['change'][], restarts: number[] = []) =>
  ({
    previousTemplate: null,
    fromVersion: null,
    stageCount: { from: 10, to: 11 },
    changes: changes.map(change => ({ change })),
    restarts,
    blocked: [],
  }) as unknown as ChangePlan
const project = (more: Partial<Project>) =>
  ({ templateId: null, templateName: null, templateVersion: null, pipelineFile: null, ...more }) as Project
const followed = project({ templateId: 't', templateName: 'Standard MVP', templateVersion: 4 })
/**
 * Serves both as a state's synced record and as a project's pipelineFile. Its source,
 * "repository", is what makes fromFile true for a project without a template.
 */
const synced = { source: 'repository', digest: 'd', commit: null, at: '' } as const

// For file_changed, synced picks between the two titles: without it the file is new to the
// project, with it the file was edited. The unsupported flag wins over any status.
test.each([
  [state({ status: 'file_changed', synced }), 'Pipeline file changed'],
  [state({ status: 'file_changed' }), 'Pipeline file in the repository'],
  [state({ status: 'conflict' }), 'Pipeline changed in both places'],
  [state({ status: 'invalid' }), 'Pipeline file has problems'],
  [state({ status: 'invalid', unsupported: true }), undefined],
  [state({ status: 'project_changed' }), undefined],
  [null, undefined],
])('%o asks: %s', (file, title) => expect(fileNotice(file)?.title).toBe(title))

test('a notice names the branch when it is known', () => {
  const told = (base: string | null) => fileNotice(state({ status: 'invalid', base }))?.description
  expect(told('main')).toContain('read .vask/pipeline.yaml on main. Fix')
  expect(told(null)).toContain('read .vask/pipeline.yaml. Fix')
})

// Moves don't count as changed stages: an update and a move give "1 stage changes". Two moves
// alone count as zero, but since the plan isn't empty the text is "The stages move". Restarts in a
// row, 3 to 5, become a range, while 3 and 7 are named one by one.
test.each([
  [plan(['moved', 'moved']), 'The stages move.'],
  [plan(['updated', 'moved'], [3, 4, 5]), '1 stage changes; 03–05 would start over.'],
  [plan(['added', 'removed'], [3, 7]), '2 stages change; 03 and 07 would start over.'],
  [plan([]), 'The stages stay as they are.'],
])('%o reads %s', (given, line) => expect(planLine(given)).toBe(line))

test('the review tells where the pipeline comes from', () => {
  const given = plan([], [3, 6])
  // The plan has neither a previous template nor a fromVersion here, so the name and v4 both come
  // from the project.
  expect(reviewSubtitle(given, followed, 'main')).toBe(
    'Standard MVP v4 → .vask/pipeline.yaml · 10 → 11 stages · on main',
  )
  const previousTemplate = { name: 'Old', version: null }
  // Name and version fall back separately: "Old" comes from the previous template, but its version
  // is null, so fromVersion supplies the 2.
  expect(fileStep({ ...given, previousTemplate, fromVersion: 2 }, followed)).toBe(
    'Old v2 → .vask/pipeline.yaml',
  )
  // A project that already follows the file is "Current pipeline", even when the plan names a
  // previous template.
  expect(fileStep({ ...given, previousTemplate }, project({ pipelineFile: synced }))).toBe(
    'Current pipeline → .vask/pipeline.yaml',
  )
  expect(applyLabel(given)).toBe('Apply and restart 03, 06')
  expect(detachNote(followed)).toContain('stops following Standard MVP:')
  expect(detachNote(project({}))).toBeNull()
})

test('what keeps the file from being applied is told, the first reason first', () => {
  const blocked = { ...plan([]), blocked: [{ stageNumber: 3, reason: 'Stage 03 is running.' }] }
  // Each case removes the reason that won before it: offline, then busy, then no plan, then a
  // blocked stage. Undefined means that the button is enabled.
  expect([
    applyDisabledReason(false, blocked, true),
    applyDisabledReason(true, blocked, true),
    applyDisabledReason(true, null, false),
    applyDisabledReason(true, blocked, false),
    applyDisabledReason(true, plan([]), false),
  ]).toEqual([
    'Needs an internet connection',
    'Working…',
    'Review the changes first',
    'Stage 03 is running.',
    undefined,
  ])
})

test('a pipeline is versioned when the file is there, or was', () => {
  expect(isVersioned(followed, state({ status: 'missing' }))).toBe(false)
  expect(isVersioned(followed, state({ status: 'conflict' }))).toBe(true)
  expect(isVersioned(project({ pipelineFile: synced }), null)).toBe(true)
  // An unsupported state wins even over a project that has a pipelineFile recorded.
  expect(isVersioned(project({ pipelineFile: synced }), state({ unsupported: true }))).toBe(false)
})

test('of many problems the first three are told', () => {
  const issue = { field: 'spec.stages', issue: 'required', line: 3 }
  // Of four issues three are shown and one is counted. Repeated issues are not merged, and a null
  // line leaves out the brackets.
  expect(shownIssues([issue, { ...issue, line: null }, issue, issue])).toEqual({
    lines: ['spec.stages (line 3): required', 'spec.stages: required', 'spec.stages (line 3): required'],
    more: 1,
  })
  // Without the lower bound of zero, an empty list would give -3.
  expect(shownIssues([]).more).toBe(0)
})

test('a repository’s file is summed up before there is a project', () => {
  const file = { content: '', name: 'Ours', stageCount: 1, warnings: [] }
  expect(repositoryFileSummary({ ...file, status: 'valid', kind: 'loop' })).toBe('Ours · Loop · 1 stage')
  expect(fallbackNote(null)).toBe(
    'The project uses the workspace’s default template. Fix the file and Plovin shows it as a change to review.',
  )
})
