/*
 * Checks how `parseIdentity` turns an agent's text into a proposal, or into null when a wanted
 * direction can't be read. The cases build entries with `direction`, send them through JSON and
 * compare the ids, the cut texts or the mark's colors that come back.
 */
import { describe, expect, test } from 'vitest'
import { parseIdentity } from './document'
import { SHAPE } from './prompts'

const COLORS = [
  { hex: '#2f3bae', role: 'Primary' },
  { name: 'Paper', hex: '#fff' },
]
const direction = (more: object = {}) => ({ markPrompt: 'A door', colors: COLORS, ...more })
/**
 * Only an id's first letter counts, in upper case: 'a' is read as A and 'Bravo' as B.
 */
const [a, b, c] = ['a', 'Bravo', 'C'].map(id => direction({ id }))

describe('the proposal', () => {
  // The last column joins the ids in the order returned, and is undefined for null. Without a
  // scope, [c, a, b] comes back as ABC. In the bare list, the fourth entry has no id by its place,
  // so it is dropped.
  test.each<[string, unknown, Parameters<typeof parseIdentity>[1], string | undefined]>([
    ['in any order', { directions: [c, a, b] }, null, 'ABC'],
    ['a bare list, by their places', [1, 2, 3, 4].map(() => direction()), null, 'ABC'],
    ['one twice', { directions: [a, a, b] }, null, undefined],
    ['the wanted one', { directions: [direction({ id: 'A', colors: [] }), b] }, 'B', 'B'],
    ['another than the wanted one', { directions: [a] }, 'B', undefined],
    ['one without a mark', { directions: [a, b, direction({ id: 'C', markPrompt: ' ' })] }, null, undefined],
    ['one with a single color', { directions: [a, b, { ...c, colors: COLORS.slice(1) }] }, null, undefined],
    ['no list', { directions: 'A, B and C' }, null, undefined],
    ['no objects', { directions: [null, 'B', 3] }, null, undefined],
  ])('%s', (_, document, scope, ids) => {
    const text = JSON.stringify(document)
    for (const written of [text, `\`\`\`json\n${text}\n\`\`\``]) {
      const read = parseIdentity(written, scope)
      expect(read?.directions.map(({ id }) => id).join('')).toBe(ids)
    }
  })

  test('nothing in it is longer than the screens can show', () => {
    const long = 'long '.repeat(500)
    // JSON leaves out an undefined key, so the 'A door' of `a` is gone and the prompt must come
    // from `mark_prompt`.
    const texts = { name: long, summary: long, rationale: long, mark_prompt: long, markPrompt: undefined }
    const brief = { category: long, audience: ['no text'], tone: 'a,b,c,d,e,f,g' }
    const document = { brief, samples: { heading: long }, directions: [{ ...a, ...texts }] }
    const read = parseIdentity(JSON.stringify(document), 'A')
    expect(read).toMatchObject({
      brief: { category: long.slice(0, 160), audience: '', tone: ['a', 'b', 'c', 'd', 'e', 'f'] },
      samples: null,
      directions: [
        {
          name: long.slice(0, 40),
          summary: long.slice(0, 80),
          rationale: long.slice(0, 600),
          markPrompt: long.slice(0, 2000),
        },
      ],
    })
  })

  // #C00 is written out as #CC0000. Where no visible color is given, the palette steps in, and its
  // own #fff is dropped too.
  test.each([
    [['#FFF', '#fafafa', '#C00'], ['#CC0000']],
    [['#FFF', 'red'], ['#2F3BAE']],
    ['#C00', ['#2F3BAE']],
  ])('a mark is never drawn in what can’t be seen on white: %j', (markColors, seen) =>
    expect(
      parseIdentity(JSON.stringify([direction({ markColors })]), 'A')?.directions[0]?.markColors,
    ).toEqual(seen),
  )

  test('the shape that the agent is shown is one that can be read', () =>
    expect(parseIdentity(SHAPE, 'A')).toMatchObject({
      samples: { heading: 'Doors open in a tap' },
      directions: [{ markColors: ['#2F3BAE', '#FF6B5E'], tokens: { headingFont: 'Sora' } }],
    }))
})
