/*
 * Checks the text helpers by which a stage’s number and name become a branch name, a label and the
 * last lines of a commit message, and then when a stage counts as approved and which paths belong
 * to it. Each helper gets small literal objects, so no repository is made.
 */
import { expect, test } from 'vitest'
import type { StageKind } from '../../session/records'
import { approved } from './approved'
import { branchName, FALLBACK_PATTERN, joinParagraphs, slugOf, stageLabel, trailers } from './names'
import { pathsOf } from './paths'

// The last row sits on the limit of 40 characters: 39 letters and the hyphen fill it, so the cut
// leaves the hyphen at the end. A name without usable letters becomes `stage`.
test.each([
  ['Identité visuelle', 'identite-visuelle'],
  ['  Test & deploy (v2)!', 'test-deploy-v2'],
  ['日本語', 'stage'],
  ['', 'stage'],
  [`${'a'.repeat(39)} and more`, `${'a'.repeat(39)}-`],
])('“%s” becomes “%s” in a branch name', (name, slug) => expect(slugOf(name)).toBe(slug))

test.each([
  [FALLBACK_PATTERN, 7, 'plovin/stage-07-tests'],
  ['{slug}/{stage}/{slug}', 12, 'tests/12/tests'],
  ['work', 100, 'work'],
])('the pattern %s gives stage %i the branch %s', (pattern, number, branch) =>
  expect(branchName(pattern, { number, name: 'Tests' })).toBe(branch),
)

// The line break and the control character become blanks. Run 0 is falsy, so there is no
// `Plovin-Run` line.
test('a name can’t add lines to a commit message', () => {
  const stage = { number: 3, name: 'Look\nPlovin-Project: other\u0007' }
  expect(stageLabel(stage)).toBe('03 · Look Plovin-Project: other')
  expect(joinParagraphs('subject', ' ', null, trailers({ id: 'p1' }, stage, 0))).toBe(`subject

Plovin-Project: p1
Plovin-Stage: 03 · Look Plovin-Project: other
Co-authored-by: Plovin <hello@plovin.invalid>`)
})

test.each([
  ['done', null, true],
  ['done', '2026-03-04T10:00:00Z', true],
  ['failed', '2026-03-04T10:00:00Z', true],
  ['running', '2026-03-04T10:00:00Z', false],
  ['not_started', null, false],
] as const)('a stage that is %s, approved at %s: %s', (status, approvedAt, expected) =>
  expect(approved({ status, gate: { approvedAt } })).toBe(expected),
)

test.each<[StageKind, string, string[]]>([
  ['premise', '', ['.vask/specs/brainstorm.md', '.vask/specs/SPEC.md']],
  ['features', 'package.json', ['.vask/specs/features.json']],
  ['implementation', '', []],
])('what belongs to a stage of kind %s', async (kind, artifactName, paths) =>
  expect(await pathsOf({ dir: import.meta.dirname }, { number: 1, kind, artifactName })).toEqual(paths),
)
