/*
 * Pins down the text functions for design files, then the matching of screens to frames. A text
 * that is already marked has to come back to the letter, and what isn't a design has to give null
 * instead of throwing. Of the two comparisons, sameDocument looks at nodes and variables alone,
 * while isSameFile also looks at version, themes, imports and token.
 */
import { expect, test } from 'vitest'
import type { Screen } from '../screen-flow/records'
import { documentText, isSameFile, newDocument, sameDocument, withMarker } from './document'
import { matchFrames } from './read-back'
import type { Frame } from './scripts'

test('a document is marked for its project, and stays as it is otherwise', () => {
  const fresh = newDocument('p1')
  expect(withMarker(fresh, 'p1')).toBe(fresh)
  // Rendering would put the white space back, so getting `loose` itself shows that nothing was
  // written anew.
  const loose = fresh.replace(/\s+/g, '')
  expect(withMarker(loose, 'p1')).toBe(loose)
  expect(withMarker(loose, 'p2')).toBe(newDocument('p2'))
  expect(JSON.parse(withMarker('{"children":[1],"x":2}', 'p1') ?? '')).toEqual({
    children: [1],
    x: 2,
    variables: { 'plovin-project': { type: 'string', value: 'p1' } },
  })
  // Nested 100,000 levels deep, it makes JSON.stringify run out of stack, which orNull turns into
  // null.
  const deep = `{"children":${'['.repeat(100_000)}${']'.repeat(100_000)}}`
  for (const text of ['', 'no JSON', 'null', '7', '[]', '{"children":{}}', deep]) {
    expect(withMarker(text, 'p1'), text.slice(0, 20)).toBeNull()
  }
  // The added space gets past the shortcut for equal texts, so the contents are really compared.
  expect(sameDocument(deep, `${deep} `)).toBe(false)
})

test('what Pen.dev doesn’t tell comes from the file', () => {
  const file = '{"version":"2.18","fileToken":"t","themes":{"old":1},"imports":["a"],"children":[]}'
  const shown = { children: [{ id: 'a' }], variables: { b: 1 } }
  // Empty themes are left out, and `old` isn't taken over from the file.
  const text = documentText({ ...shown, themes: {} }, file)
  const expected = { version: '2.18', imports: ['a'], ...shown, fileToken: 't' }
  expect(text).toBe(`${JSON.stringify(expected, null, 2)}\n`)
  const themed = documentText({ ...shown, themes: { mode: ['dark'] } }, null)
  expect(JSON.parse(themed)).toEqual({ version: '2.20', themes: { mode: ['dark'] }, ...shown })
  expect([
    sameDocument(text, themed),
    isSameFile(text, themed),
    isSameFile(text, JSON.stringify(expected)),
  ]).toEqual([true, false, true])
  expect(sameDocument('{"children":[]}', '{"children":[],"variables":{}}')).toBe(true)
  expect(sameDocument(text, null)).toBe(false)
})

test('a frame answers to one screen at most', () => {
  const frame = (id: string, name: string, more: Partial<Frame> = {}): Frame => ({
    id,
    name,
    width: 10,
    height: 20,
    screen: null,
    reusable: false,
    ...more,
  })
  const screen = (id: string, nodeId: string, name: string): Screen => ({
    id,
    nodeId,
    name,
    purpose: '',
    features: [],
  })
  // Frame 1 is reusable, so it can't be a screen, even by its id. Frames 3 and 4 have the same
  // name but for case and outer spaces, and the first wins.
  const frames = [
    frame('1', 'Home', { reusable: true }),
    frame('2', 'Renamed', { screen: 'home' }),
    frame('3', ' CART '),
    frame('4', 'Cart'),
  ]
  const matched = (...screens: Screen[]) =>
    matchFrames(screens, frames).map(({ nodeId, found }) => (found ? nodeId : null))
  expect(matched(screen('home', '1', 'Home'), screen('cart', 'x', 'Cart'))).toEqual(['2', '3'])
  // The second takes the next kind of match, but no later frame of the same kind.
  expect(matched(screen('a', '2', ''), screen('home', '2', 'Cart'), screen('b', '', 'cart'))).toEqual([
    '2',
    '3',
    null,
  ])
})
