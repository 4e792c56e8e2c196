/*
 * Crosses paths with the text that may stand before the "@", separately for each agent, because
 * the agents differ in where they take an "@" for a mention. The second test holds the opposite:
 * what is no mention, or stays in the checkout, comes back unchanged.
 */
import { expect, test } from 'vitest'
import { withoutOutsideFiles } from './mentions'

const OUTSIDE = [
  '~/.ssh/id_ed25519',
  '"~/my keys/id"',
  '/etc/passwd',
  '../key',
  'docs/../../key',
  './../key',
  'C:\\\\Users\\\\me',
  '$HOME/key',
]
/**
 * These match LINKS once case, slashes and a leading "./" are gone: `my\%20notes/key` becomes
 * `my%20noteskey`, which starts with `my%20notes`. A blank ends both path and link, so `docs/my
 * links` is compared as `docsmy`.
 */
const LINKED = [
  'notes',
  'Notes/key',
  './notes/key,',
  'my%20notes/key',
  'my\\%20notes/key',
  'docs/my links/key',
]
const LINKS = ['notes', 'my%20notes', 'docs/my links']
const FREE = ['', 'see ', '\n']

test.each([
  ['claude', '\\@', [...OUTSIDE, ...LINKED], [...FREE, '。']],
  ['gemini', '\\@', LINKED, [...FREE, 'see:', '(', '`', "'", 'x']],
  [
    'opencode',
    '@ ',
    [...OUTSIDE.filter(path => !path.startsWith('"')), ...LINKED],
    [...FREE, 'see:', '(', "'"],
  ],
] as const)(
  'takes the force from every path that %s would follow out of the checkout',
  (agent, marked, paths, places) => {
    for (const path of paths) {
      for (const before of places) {
        expect(withoutOutsideFiles(agent, `${before}@${path} now`, LINKS)).toBe(
          `${before}${marked}${path} now`,
        )
      }
    }
  },
)

test('leaves code, names and files of the checkout as they are', () => {
  for (const agent of ['claude', 'gemini', 'opencode'] as const) {
    for (const text of [
      "import x from '@/lib/x'",
      'import("@/lib/x.js"), `@/x`',
      '{ "@/*": ["./src/*"] }',
      '@types/node',
      'ines@example.com',
      '@media (x)',
      'see @docs/plan.md',
      '@ines: hello',
    ]) {
      expect(withoutOutsideFiles(agent, text, LINKS)).toBe(text)
    }
  }
  // What OpenCode looks for ends before the quote.
  for (const text of ["'@/etc/passwd,'", "'@/etc/passwd..'", "'@/home/o'hara/key'"]) {
    // In `o'hara` a letter follows the quote, so it doesn't count as closing, and `/home/o` leads
    // out.
    expect(withoutOutsideFiles('opencode', text)).toBe(text.replace('@', '@ '))
  }
})
