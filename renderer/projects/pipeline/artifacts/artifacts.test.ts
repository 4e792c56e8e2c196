/*
 * Checks how a project's artifacts become the grouped rows of a list, and how a single file gets
 * its type, producer and link. Most cases go through buildGroups, which joins stages, stored
 * files, build phases and the known producers into rows. The smaller functions, pullRow,
 * producerOf, typeLabel and fileUrl, are also called directly for their edge cases. The builders
 * below give complete enough defaults that a case states only what differs.
 */
import { expect, test } from 'vitest'
import type { Artifact, Stage } from '../../../../main/session/records'
import { fileUrl, typeLabel } from './files'
import { type BuildPhase, buildGroups, matchesFilter, producerOf, pullRow } from './rows'

const stage = (number: number, kind: Stage['kind'], more: Partial<Stage> = {}) =>
  ({ number, kind, name: `Stage of ${kind}`, status: 'done', tools: ['claude_code'], ...more }) as Stage

/**
 * The defaults yield "v3 · 12.4 KB" for a file without a description of its own: 12,700 bytes
 * divided by 1,024 is 12.4.
 */
const artifact = (fileName: string, more: Partial<Artifact> = {}) =>
  ({
    id: fileName,
    stageNumber: 1,
    fileName,
    contentType: 'application/octet-stream',
    currentVersion: 3,
    sizeBytes: 12_700,
    approval: 'approved',
    updatedAt: '2026-03-05T14:07:00.000Z',
    ...more,
  }) as Artifact

/**
 * The two tasks name three files, but "a" occurs twice, so the row has to say 2 files.
 */
const phase = (more: Partial<BuildPhase> = {}): BuildPhase => ({
  id: 'phs_2',
  number: 2,
  name: 'Check-in',
  status: 'review',
  pullRequest: { number: 14, state: 'open', draft: true },
  tasks: [{ files: ['a', 'b'] }, { files: ['a'] }],
  commits: [{ at: 'first' }, { at: 'last' }],
  startedAt: 'start',
  finishedAt: null,
  agent: 'opencode',
  ...more,
})

// Only what follows the last dot of the file name counts, in any case: "archive.tar.gz" is GZ. The
// dot in the folder "v1.2" is no extension, so the content type decides there. With no extension
// and a generic content type, the label is just "File".
test.each([
  ['notes.MD', 'application/octet-stream', 'Markdown'],
  ['archive.tar.gz', 'application/octet-stream', 'GZ'],
  ['Makefile', 'application/octet-stream', 'File'],
  ['v1.2/notes', 'text/plain', 'Text'],
  ['logo.svg', 'image/svg+xml', 'SVG'],
  ['report', 'application/problem+json', 'JSON'],
])('%s (%s) is %s', (fileName, contentType, type) => {
  expect(typeLabel({ fileName, contentType })).toBe(type)
})

test('files stand by stage, the known ones first, and pull requests after them', () => {
  // The input is out of order on purpose. Stage 12 is not among the stages, yet its file must not
  // get lost, so the group is named by its number. The phase without a pull request gives no row,
  // and phase 1 comes before phase 2 though it is passed last.
  const groups = buildGroups(
    [stage(1, 'premise'), stage(6, 'implementation')],
    [
      artifact('zeta.txt'),
      artifact('SPEC.md'),
      artifact('alpha.txt', { approval: 'superseded' }),
      artifact('brainstorm.md', { approval: 'pending' }),
      artifact('later.txt', { stageNumber: 12 }),
      artifact('repo.md', { stageNumber: 6 }),
    ],
    {
      stageNumber: 6,
      phases: [phase(), phase({ id: 'phs_3', number: 3, pullRequest: null }), phase({ number: 1 })],
    },
    { 'SPEC.md': { runId: null, engine: null }, 'zeta.txt': { runId: 'run_1', engine: 'gemini' } },
    null,
  )
  expect(groups.map(({ stage: number, name, rows }) => [number, name, rows.map(row => row.name)])).toEqual([
    [1, 'Stage of premise', ['brainstorm.md', 'SPEC.md', 'alpha.txt', 'zeta.txt']],
    [6, 'Stage of implementation', ['repo.md', 'PR #14 · Phase 1', 'PR #14 · Phase 2']],
    [12, 'Stage 12', ['later.txt']],
  ])
  const [first] = groups
  // The producers tell three cases apart. A file missing from the map is credited to its stage's
  // tool, an entry with neither run nor engine was uploaded by hand, and an entry with an engine
  // names that engine.
  expect(first!.rows.map(row => [row.description, row.producedBy, row.status])).toEqual([
    ['Problem, audience and differentiator', 'Claude Code', 'needs_review'],
    ['Personas, screens, flows and data model', 'Uploaded by hand', 'approved'],
    ['v3 · 12.4 KB', 'Claude Code', 'superseded'],
    ['v3 · 12.4 KB', 'Gemini', 'approved'],
  ])
  // SPEC.md and zeta.txt match. The superseded alpha.txt does not count as approved.
  expect(first!.rows.filter(row => matchesFilter(row, 'approved'))).toHaveLength(2)
  const last = groups[1]!.rows.at(-1)!
  // Phase 3 has no row of its own, but the row of phase 2 still points to it as the next one. The
  // check of kind narrows the row's type, and makes the test fail if the last row is no pull
  // request.
  expect(last.kind === 'pull' && last.nextPhase?.id).toBe('phs_3')
})

test('an approval doesn’t count while its stage is back in review, and the producer waits for its run', () => {
  const stages = [
    stage(1, 'premise', { status: 'needs_review' }),
    // The next iteration has nothing to review yet.
    stage(2, 'features', { status: 'not_started' }),
    stage(7, 'testing'),
  ]
  const artifacts = [
    artifact('SPEC.md'),
    artifact('PRODUCT.md', { stageNumber: 2 }),
    artifact('Build-result.md', { stageNumber: 7 }),
  ]
  // The fourth argument is null, so the producers aren't known yet and the rows show "…". That
  // differs from a map that lacks the file. The testing stage's result needs no map, and is from
  // Plovin at once.
  const rows = buildGroups(stages, artifacts, null, null, null).flatMap(group => group.rows)
  expect(rows.map(row => [row.status, row.producedBy])).toEqual([
    ['needs_review', '…'],
    ['approved', '…'],
    ['approved', 'Plovin'],
  ])
})

// The engine changes the producer of the logo but not in the same way for the style guide: by
// claude_code, only the logo is from the platform. Without an engine, the stage's own tool,
// chatgpt, is named.
test.each([
  ['logo.svg', 'claude_code', 'Plovin Platform'],
  ['styleguide.md', 'claude_code', 'Claude Code'],
  ['logo.svg', 'chatgpt', 'ChatGPT'],
  ['styleguide.md', null, 'ChatGPT'],
])('%s of the identity, by %s, is from %s', (file, engine, producer) => {
  expect(producerOf(stage(3, 'visual_identity', { tools: ['chatgpt'] }), file, engine, null)).toBe(producer)
})

// The date is the end of the phase if there is one, else its last commit, else its start. A closed
// pull request wins over the phase's status, which is still "review" in that case. Without tasks
// the file count is left out.
test.each([
  [{}, 'Check-in · draft, 2 files', 'needs_review', 'last'],
  [{ status: 'merged', tasks: [], finishedAt: 'end' }, 'Check-in · draft', 'approved', 'end'],
  [
    { pullRequest: { number: 14, state: 'closed', draft: false } },
    'Check-in · closed, 2 files',
    'closed',
    'last',
  ],
  [{ status: 'building', commits: [] }, 'Check-in · draft, 2 files', 'in_progress', 'start'],
] as const)('the pull request of a phase with %j', (more, description, status, updatedAt) => {
  expect(pullRow(6, phase(more as Partial<BuildPhase>), null, 'Claude Code')).toMatchObject({
    description,
    status,
    updatedAt,
  })
})

test('a file is linked on the branch that it is on', () => {
  const git = {
    base: 'main',
    branch: 'plovin/stage-01-#1',
    exists: true,
    merged: false,
    branchUrl: 'https://github.com/halden/tidewatch/commits/plovin%2Fstage-01',
  }
  const root = 'https://github.com/halden/tidewatch/blob'
  // The "#" in the branch has to become %23, or the browser would take the rest for a fragment.
  // The slashes stay, since they are part of the path.
  expect(fileUrl(git, 'SPEC.md')).toBe(`${root}/plovin/stage-01-%231/.vask/specs/SPEC.md`)
  // Once merged, the file is linked on the base branch. The folder depends on the file: specs for
  // SPEC.md, identity for the logo.
  expect(fileUrl({ ...git, merged: true }, 'logo.svg')).toBe(`${root}/main/.vask/identity/logo.svg`)
  // A file name without a known place in the repository gets no link, even though the branch
  // exists.
  expect(fileUrl(git, 'notes.md')).toBeNull()
  expect(fileUrl(null, 'SPEC.md')).toBeNull()
})
