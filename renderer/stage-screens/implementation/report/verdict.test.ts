/*
 * Checks the wording of a pull request’s verdict from plain data, without rendering anything. Each
 * row starts from the default report, overrides the fields that matter and compares the resulting
 * words. The first table covers the overall standing, where the first matching condition wins; the
 * second covers the three aspects, picked by their position in the list.
 */
import { expect, test } from 'vitest'
import type { PullRequestReport } from '../../../../main/stages/build/pull-request/records'
import { blockedReport, reportOf } from '../for-tests'
import { aspectsOf, standingOf } from './verdict'

const unreviewed = { review: { approvals: 0, changesRequested: 0, unread: 'GitHub answered 502.' } }
/**
 * Overrides are merged into the default ci, so a row names just what differs and still has a
 * complete object.
 */
const ci = (more: Partial<PullRequestReport['ci']>) => ({ ci: { ...reportOf().ci, ...more } })

// The columns are label, part of the sentence, overrides and fixer. The Closed and Fixing rows
// also carry problems, which proves that both are decided before Blocked.
test.each<[string, string, Partial<PullRequestReport>, string | null]>([
  ['Merged', 'PR #18 is merged.', { state: 'merged' }, null],
  [
    'Closed',
    'reopen it to approve phase 2',
    { state: 'closed', problems: ['PR #18 was closed on GitHub'] },
    null,
  ],
  ['Fixing', 'Claude Code is fixing PR #18.', { problems: ['Behind main'] }, 'Claude Code'],
  ['Blocked', 'can’t be approved until', { problems: ['Behind main'] }, null],
  ['Checking', 'GitHub is still checking PR #18.', { mergeable: 'unknown' }, null],
  ['Checking', 'GitHub is still checking PR #18.', ci({ state: 'pending' }), null],
  ['Unknown', 'how the checks of PR #18 went', ci({ state: 'none', unread: 'GitHub answered 502.' }), null],
  ['Unknown', 'whether reviewers of PR #18 want changes', unreviewed, null],
  ['Ready', 'approve phase 2 to merge it', {}, null],
])('a pull request is %s: %s', (label, says, more, fixer) => {
  const standing = standingOf(reportOf(more), fixer)
  expect(standing.label).toBe(label)
  expect(standing.sentence).toContain(says)
})

const file = { path: 'a.ts', hunks: 1, reason: '', lockfile: false }

// The number is an index into aspectsOf: 0 for mergeability, 1 for CI, 2 for review. Reordering
// that list breaks these rows.
test.each<[number, string, Partial<PullRequestReport>]>([
  [0, 'No conflicts, with main', {}],
  [0, 'Conflicts, with main', { mergeable: 'conflicts' }],
  [0, '1 conflict, with main', { mergeable: 'conflicts', conflicts: [file] }],
  [0, 'Behind main, 1 commit to merge in', { mergeable: 'behind', behindBy: 1 }],
  [0, 'Behind main, update the branch first', { mergeable: 'behind', behindBy: null }],
  [1, 'All 3 passing, GitHub Actions · 3m 04s', {}],
  [1, '2 passing, 1 skipped, GitHub Actions · 3m 04s', ci({ skipped: 1 })],
  [1, 'All skipped, GitHub Actions · 3m 04s', ci({ skipped: 3 })],
  [1, '1 of 3 failing, GitHub Actions · 3m 04s', blockedReport()],
  [
    1,
    'Not started yet, on the latest commit',
    ci({ state: 'pending', total: 0, provider: null, durationMs: null }),
  ],
  [1, 'Not read, GitHub answered 502.', ci({ state: 'none', unread: 'GitHub answered 502.' })],
  [2, 'Awaiting you, draft · 0 approvals', { draft: true }],
  [2, 'Not read, GitHub answered 502.', unreviewed],
  [2, 'Approved, 1 approval', { review: { approvals: 1, changesRequested: 0 } }],
  [2, 'Changes requested, 2 reviewers', { review: { approvals: 1, changesRequested: 2 } }],
])('the aspect %i says: %s', (index, words, more) => {
  // Value and note are joined with a comma, so “Behind main, 1 commit to merge in” checks both at
  // once.
  const { value, note } = aspectsOf(reportOf(more))[index]!
  expect(`${value}, ${note}`).toBe(words)
})
