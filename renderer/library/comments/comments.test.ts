/*
 * Tests the plain functions behind the comments without drawing anything: cutting Markdown into
 * sections, grouping a flat list of comments into threads, and wording a thread as feedback for a
 * stage. The thread tests share one factory for comments, so a case spells out just the fields
 * that it is about.
 */
import { describe, expect, test } from 'vitest'
import type { Comment } from '../../../main/pipeline/records'
import { splitSections } from './sections'
import { changeRequestText, threadsOf } from './threads'

describe('a document is cut at its larger headings', () => {
  const slugs = (...lines: string[]) => splitSections(lines.join('\n')).map(({ slug }) => slug)

  // In the first case "## Goals" takes "goals-2", so "## Goals 2", whose own slug is "goals-2" as
  // well, gets a second number: "goals-2-2". A title made of marks alone leaves no name and falls
  // back to "section". A null slug stands for text before the first heading.
  test.each([
    [
      'headings that repeat are told apart',
      ['# Goals', '## Goals', '## Goals 2'],
      ['goals', 'goals-2', 'goals-2-2'],
    ],
    [
      'accents, marks and signs leave the name',
      ['## Résumé (v2) ##', '## `*_`', '### Smaller'],
      ['resume-v2', 'section'],
    ],
    ['text before the first heading has none', ['Hello', '# World'], [null, 'world']],
    ['blank lines before it are no section', ['', '# World'], ['world']],
    [
      'code is no heading',
      ['```sh', '# comment', '```', '~~~', '```', '# code', '~~~', '# Real'],
      [null, 'real'],
    ],
    [
      'a fence isn’t ended by a shorter one, or one with a name',
      ['````', '```', '# a', '````js', '# b', '````', '# c'],
      [null, 'c'],
    ],
  ])('%s', (_, lines, expected) => expect(slugs(...lines)).toEqual(expected))

  // Sections are joined with the line break at which they were split. The source has to begin with
  // text here, since blank lines alone before the first heading are dropped.
  test('nothing of the text is lost', () => {
    const source = 'Intro\n\n# One\ntext\n## Two ##\n'
    expect(
      splitSections(source)
        .map(({ markdown }) => markdown)
        .join('\n'),
    ).toBe(source)
  })
})

/**
 * `minute` has to be a single digit, as the time is put together as text: 3 gives 14:03. Fields in
 * `more` replace the defaults.
 */
const comment = (id: string, minute: number, more: Partial<Comment> = {}): Comment => ({
  id,
  artifactId: 'a',
  text: `text of ${id}`,
  anchor: null,
  author: 'Ines',
  authorId: 'mbr_ines1234',
  parentId: null,
  version: 2,
  resolved: false,
  sentAsChangeRequest: false,
  runId: null,
  createdAt: `2026-03-05T14:0${minute}:00Z`,
  ...more,
})

// "late" answers "reply", which answers "root", so it lands under "root". The parent of "orphan"
// isn't in the list, so it begins a thread itself. The comments are passed oldest first because
// `threadsOf` keeps their order and doesn't sort.
test('replies stand under what they answer, whoever they answered in between', () => {
  const threads = threadsOf([
    comment('root', 1),
    comment('reply', 2, { parentId: 'root' }),
    comment('orphan', 3, { parentId: 'deleted' }),
    comment('late', 4, { parentId: 'reply' }),
  ])
  expect(threads.map(({ root, replies }) => [root.id, ...replies.map(({ id }) => id)])).toEqual([
    ['root', 'reply', 'late'],
    ['orphan'],
  ])
})

test('a change request says where the comment stands, what it is about and what was answered', () => {
  const root = comment('root', 1, { anchor: { section: 'who', line: null, quote: 'every Friday' } })
  const thread = { root, replies: [comment('reply', 2, { author: 'Jonas' })] }
  expect(changeRequestText(thread, 'SPEC.md', 'Who it is for')).toBe(
    [
      'Review comment on SPEC.md v2, section “Who it is for” from Ines:',
      'About: “every Friday”',
      'text of root',
      'Jonas replied: text of reply',
    ].join('\n'),
  )
  // Without a title, the section's slug from the anchor is used, and without quotation marks.
  expect(changeRequestText({ root, replies: [] }, 'SPEC.md', null)).toContain('v2, section who from')
})
