/*
 * Feeds made-up agent events to a `TurnTracker` and checks what a screen would get from it:
 * terminal lines, files, steps and token counts. Most tests go through `use`, which sends a tool
 * call and then, if given, its result under the same id, since the tracker pairs the two by id.
 * The last test checks `outcomeLine` by itself.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { TurnEvent } from '../turn'
import { outcomeLine } from './outcome'
import { TurnTracker } from './tracker'

/**
 * Shared by all tests, so no two calls in a tracker have the same id.
 */
let calls = 0

/** A tool call, and its result when there is one. */
function use(
  tracker: TurnTracker,
  name: string,
  input: object,
  result?: { content?: unknown; is_error?: boolean; tool_use_result?: unknown },
): boolean {
  const id = `t${++calls}`
  tracker.feed({ type: 'assistant', message: { content: [{ type: 'tool_use', id, name, input }] } })
  if (!result) return true
  const { tool_use_result, ...rest } = result
  const item = { type: 'tool_result', tool_use_id: id, ...rest }
  // `tool_use_result` belongs to the event and not to the item, because the tracker reads it from
  // there.
  return tracker.feed({ type: 'user', message: { content: [item] }, tool_use_result })
}

const textsOf = (tracker: TurnTracker) => tracker.lines.map(({ text }) => text)

test('shows what the agent does as a small terminal', () => {
  // Earlier lines are shown but never handed out again, which is why `drain` below gives one line
  // fewer than `lines` holds.
  const tracker = new TurnTracker('/c', [{ kind: 'info', text: 'Earlier' }])
  const say = (text: string): TurnEvent => ({
    type: 'assistant',
    message: { content: [{ type: 'text', text }] },
  })
  tracker.feed({ type: 'system', subtype: 'init', model: 'sonnet' })
  // Blank lines don't count towards the limit of three, so "four" is the one left out.
  tracker.feed(say('  One\n\n two \nthree\nfour'))
  // Only "Done." survives: the closed JSON block, both instruction lines in either case, and the
  // block without an end are all dropped.
  tracker.feed(
    say('```json\n{ "tasks": 1 }\n```\nCOMMIT: add login\nblocked: no\nDone.\n```plovin-questions\n{'),
  )
  use(tracker, 'Write', { file_path: '/c/src/a.ts', content: '\n  a  \n\nb\nc\nd' }, { content: 'ok' })
  use(tracker, 'NotebookEdit', { notebook_path: '/other/n.ipynb', new_source: 'x' })
  // Both lines of this output tell a result, and the last one wins.
  use(
    tracker,
    'Bash',
    { command: '\nnpm test\n' },
    { tool_use_result: { stdout: 'Tests: 12 passed\nDone in 3s', stderr: '' } },
  )
  // The mark in the output is taken off before the tracker adds its own, so it doesn't appear
  // twice.
  use(tracker, 'Bash', { command: 'x' }, { content: [{ type: 'text', text: '✗ it broke' }], is_error: true })
  use(tracker, 'Grep', { pattern: 'x' }, { content: '\n No match \n', is_error: true })
  use(tracker, 'WebFetch', { url: 'https://x.y' })
  use(tracker, 'WebSearch', { query: 'how' })
  tracker.info('Committing')
  expect(textsOf(tracker)).toEqual([
    'Earlier',
    'One',
    'two',
    'three',
    'Done.',
    '● Write src/a.ts',
    '  + a',
    '  + b',
    '  + c',
    '● Edit /other/n.ipynb',
    '  + x',
    '● Bash: npm test',
    '  ✓ Done in 3s',
    '● Bash: x',
    '  ✗ it broke',
    '● Grep',
    '  ✗ No match',
    '● Fetch https://x.y',
    '● Search “how”',
    'Committing',
  ])
  expect([...tracker.files]).toEqual(['src/a.ts', '/other/n.ipynb'])
  expect(tracker.model).toBe('sonnet')
  expect(tracker.drain()).toHaveLength(tracker.lines.length - 1)
  expect(tracker.drain()).toEqual([])
})

test('files in a checkout that a link leads to are in it', () => {
  // The temporary folder may itself be reached through a link, and the last path below is compared
  // in full.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tracker-')))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'disk'))
  symlinkSync(join(folder, 'disk'), join(folder, 'shop'))
  const tracker = new TurnTracker(join(folder, 'shop'))
  // The first path goes by the real folder, the second by the link, and the third lies outside the
  // checkout, so it stays absolute.
  for (const path of ['disk/a.ts', 'shop/b.ts', 'c.ts']) {
    use(tracker, 'Write', { file_path: join(folder, path), content: '' }, { content: 'ok' })
  }
  expect([...tracker.files]).toEqual(['a.ts', 'b.ts', join(folder, 'c.ts')])
})

test('files that are read one after the other share a line, until it was handed out', () => {
  const tracker = new TurnTracker('/c')
  const read = (...names: string[]) => {
    for (const name of names) use(tracker, 'Read', { file_path: `/c/${name}` }, { content: 'text' })
  }
  read('a', 'b', 'c', 'd', 'e')
  expect(textsOf(tracker)).toEqual(['● Read a, b, c… (5 files)'])
  // Handing out the line closes it: "f" has to begin a new one, though no other tool came between.
  expect(tracker.drain()).toHaveLength(1)
  read('f', 'g')
  use(tracker, 'Grep', {})
  read('h')
  expect(textsOf(tracker).slice(1)).toEqual(['● Read f, g (2 files)', '● Grep', '● Read h'])
})

test('follows the steps that the agent has planned', () => {
  const tracker = new TurnTracker('/c')
  const chips = () => tracker.claudeSteps().map(({ key, label, status }) => `${key} ${label} ${status}`)
  use(tracker, 'TaskCreate', { subject: 'Plan' }, { tool_use_result: { task: { id: 7 } } })
  // The id comes from the sentence here, and the label from the description, as there is no
  // subject.
  use(tracker, 'TaskCreate', { description: 'x'.repeat(60) }, { content: 'Task #8 created' })
  // Without a result the step has no id, so its place in the list, 3, serves for its key and for
  // the update below.
  use(tracker, 'TaskCreate', {})
  use(tracker, 'TaskUpdate', { taskId: '7', status: 'completed', subject: 'Planned' })
  use(tracker, 'TaskUpdate', { taskId: 3, status: 'in_progress' })
  expect(chips()).toEqual(['c7 Planned done', `c8 ${'x'.repeat(47)}… pending`, 'c3 Step active'])
  tracker.stepsChanged = false
  // "nobody" is neither an id nor a place, so nothing changes and the flag stays false.
  use(tracker, 'TaskUpdate', { taskId: 'nobody', status: 'deleted' })
  expect(tracker.stepsChanged).toBe(false)
  use(tracker, 'TaskUpdate', { taskId: '8', status: 'deleted' })
  expect(tracker.stepsChanged).toBe(true)
  expect(chips()).toHaveLength(2)
  // This replaces the whole list and numbers it from 1. A status that isn't known counts as
  // pending.
  use(tracker, 'TodoWrite', {
    todos: [
      { content: 'A', status: 'completed' },
      { activeForm: 'B', status: '?' },
    ],
  })
  expect(chips()).toEqual(['c1 A done', 'c2 B pending'])
  tracker.completeSteps()
  expect(chips()[1]).toBe('c2 B done')
  expect(tracker.lines).toEqual([])
})

test('counts each message once, also those of helpers, which it doesn’t show', () => {
  const tracker = new TurnTracker('/c')
  const message = (id: string, output_tokens: number, parent_tool_use_id?: string): TurnEvent => ({
    type: 'assistant',
    parent_tool_use_id,
    message: {
      id,
      usage: {
        input_tokens: 10,
        cache_creation_input_tokens: 1,
        cache_read_input_tokens: 999,
        output_tokens,
      },
      content: [{ type: 'text', text: 'Hi' }],
    },
  })
  // Message "a" counts 12, then 4 more to reach 16, and its lower third count adds nothing. The
  // helper's "b" adds 15, which makes 31. Tokens read from the cache are left out.
  for (const event of [message('a', 1), message('a', 5), message('a', 2), message('b', 4, 'tool')]) {
    tracker.feed(event)
  }
  expect(tracker.tokens).toBe(31)
  expect(tracker.lines).toHaveLength(3)
  // The turn's own total of 20 is below what was counted already, and the larger number stays.
  tracker.feed({ type: 'result', usage: { input_tokens: 20 } })
  expect(tracker.tokens).toBe(31)
})

test('stays small, and stands events of any form', () => {
  const tracker = new TurnTracker('/c')
  use(tracker, 'Read', { file_path: 'a' })
  // With the line for "a" that makes 451 lines, so the oldest 51 go and number 50 comes first.
  for (let at = 0; at < 450; at++) tracker.info(`${at}${'x'.repeat(200)}`)
  expect(tracker.lines).toHaveLength(400)
  expect(tracker.lines[0]?.text).toMatch(/^50x+…$/)
  expect(tracker.lines[0]?.text).toHaveLength(160)
  use(tracker, 'Read', { file_path: 'b' })
  expect(tracker.lines.at(-1)?.text).toBe('● Read b')
  // There is nothing to expect here: the test fails if one of these shapes makes `feed` throw.
  for (const message of [
    undefined,
    null,
    'x',
    { content: 'x' },
    { content: [null, 1, { type: 'tool_use' }] },
  ]) {
    for (const type of ['assistant', 'user', 'result', 'system', 'other']) tracker.feed({ type, message })
  }
})

// In the fourth case twelve lines follow the count, which puts it just outside the twelve that are
// searched, so the very last line is taken. In the fifth, an earlier line that tells a result is
// preferred to a later one that doesn't.
test.each([
  ['', null],
  ['one\ntwo\n\n', 'two'],
  ['✔ 3 tests\nbye', '3 tests'],
  [`5 problems\n${'a\n'.repeat(12)}`, 'a'],
  ['Compiled in 2s\nlistening on 3000', 'Compiled in 2s'],
])('of %j it shows %j', (output, line) => expect(outcomeLine(output)).toBe(line))
