/*
 * Checks that the names of the files are dropped, and that a patch without added or removed lines
 * gives an empty list.
 */
import { expect, test } from 'vitest'
import { patchLines } from './patch'

const HEAD = '--- SPEC.md\n+++ SPEC.md\n'

// "----" is a removed line "---", kept because it stands after the first "@@".
test.each([
  ['', []],
  [HEAD, []],
  [`${HEAD}@@ -1 +1 @@\n same\n`, []],
  [
    `${HEAD}@@ -1,3 +1,2 @@\n # Title\n----\n+text\n`,
    ['place @@ -1,3 +1,2 @@', 'same  # Title', 'removed ----', 'added +text'],
  ],
])('%j', (patch, lines) =>
  expect(patchLines(patch).map(({ kind, text }) => `${kind} ${text}`)).toEqual(lines),
)
