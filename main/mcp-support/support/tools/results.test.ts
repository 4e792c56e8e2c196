/*
 * Checks how results are cut to the room there is: at most three blocks of 39,000 characters,
 * 117,000 in all. Plain text goes through `textBlocks`, which divides it and shortens only what
 * exceeds the total; data goes through `jsonBlocks`, which tries `shrink` with ever tighter
 * limits. The inputs are sized to land exactly on or just beyond a border, so a changed limit
 * changes the expected numbers too.
 */
import { expect, test } from 'vitest'
import { givenArgs, projectIdOf } from './arguments'
import { cut, jsonBlocks, shrink, textBlocks } from './results'

const lengthsOf = (text: string) => textBlocks(text, 'ask for less').map(block => block.text.length)

// A line break at the cut begins the next block, hence 36,000 and 36,002. A break at 30,000 is
// below nine tenths of a block (35,100), so the cut is made at 39,000. The emoji take two places
// each after a single x, so the first block stops at 38,999.
test.each([
  ['nothing', '', [0]],
  ['as much as there is room for', 'x'.repeat(117_000), [39_000, 39_000, 39_000]],
  ['lines, which stay whole', `${'x'.repeat(36_000)}\n${'y'.repeat(36_000)}\n`, [36_000, 36_002]],
  ['lines that would leave too much room', `${'x'.repeat(30_000)}\n${'y'.repeat(30_000)}`, [39_000, 21_001]],
  [
    'lines that would need a fourth block',
    `${'x'.repeat(36_000)}\n`.repeat(3) + 'x'.repeat(8000),
    [39_000, 39_000, 38_003],
  ],
  ['characters of two halves', `x${'😀'.repeat(58_499)}`, [38_999, 39_000, 39_000]],
])('blocks of %s', (_, text, lengths) => {
  expect(lengthsOf(text)).toEqual(lengths)
  // Joined again, the blocks give the same text: dividing loses nothing.
  expect(
    textBlocks(text)
      .map(block => block.text)
      .join(''),
  ).toBe(text)
  expect(textBlocks(text).every(block => !/[\uD800-\uDBFF]$/.test(block.text))).toBe(true)
})

test('what is too long ends with a way to ask for less', () => {
  // One character too many costs 601, because 600 are given up as room for the note.
  const blocks = textBlocks('x'.repeat(117_001), 'ask for less')
  expect(blocks).toHaveLength(3)
  expect(blocks[2]?.text).toMatch(/x\n…truncated \(601 more characters\); ask for less\.$/)
})

test('a secret goes before the text is cut in its middle', () => {
  const token = `ghp_${'a1B2'.repeat(9)}`
  expect(cut(`${'x '.repeat(40)}${token} and more`, 100)).not.toContain('ghp_')
  // The token starts at 38,980 and is 40 long, so the border at 39,000 would fall in its middle.
  const text = `${'x '.repeat(19_490)}${token} ${'y '.repeat(10_000)}`
  expect(
    textBlocks(text)
      .map(block => block.text)
      .join(''),
  ).not.toContain('a1B2')
})

test('JSON is shortened as far as it takes', () => {
  expect(JSON.parse(jsonBlocks({ a: new Map([['b', new Set([1])]]) })[0]!.text)).toEqual({ a: { b: [1] } })
  expect(jsonBlocks(undefined)[0]?.text).toBe('null')
  const limits = { maxString: 8000, maxArray: 200 }
  const list = shrink(
    Array.from({ length: 250 }, (_, at) => at + 1),
    limits,
  ) as unknown[]
  // Of 250 items the first and last 100 stay, with the note between them: 201 entries, going on
  // with 151.
  expect([list.length, list[99], list[100], list[101]]).toEqual([201, 100, '… 50 more items …', 151])
  expect(shrink('x '.repeat(4001), limits)).toMatch(/x … \[2 more characters\]$/)

  const lines = Array.from({ length: 5000 }, (_, at) => ({ at, text: 'line '.repeat(20) }))
  const shortened = JSON.parse(
    jsonBlocks({ lines }, 'ask for a page')
      .map(block => block.text)
      .join(''),
  )
  expect(shortened.note).toBe(
    'Shortened to fit (strings over 8000 characters and lists over 200 items were cut); ask for a page.',
  )
  expect(shortened.data.lines).toHaveLength(201)

  const circle: Record<string, unknown> = { text: 'x' }
  // An object that contains itself ends at the depth limit instead of recursing forever.
  circle.self = circle
  expect(JSON.stringify(shrink(circle, limits))).toContain('[nested too deep]')
})

test('null and an empty text say nothing, and a project’s id is one', () => {
  expect(givenArgs({ ref: '', limit: null, stat: false, skip: 0 })).toEqual({ stat: false, skip: 0 })
  expect(projectIdOf({ projectId: 'prj_1' })).toBe('prj_1')
  expect(() => projectIdOf({ projectId: '../p1' })).toThrow('projectId has an unexpected format.')
})
