import { describe, expect, test } from 'vitest'
import { cleanTokens, lockTokens, parseIdentity, renderLogos } from './document'
import { SHAPE } from './prompts'
import type { DesignTokens } from './records'
import { DIRECTION, KIT, TOKENS } from './testing'

const COLORS = [
  { hex: '#2f3bae', role: 'Primary' },
  { name: 'Paper', hex: '#fff' },
]
const direction = (more: object = {}) => ({ markPrompt: 'A door', colors: COLORS, ...more })
const [a, b, c] = ['a', 'Bravo', 'C'].map(id => direction({ id }))

describe('the proposal', () => {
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

describe('tokens', () => {
  test.each<[Record<string, unknown>, Partial<DesignTokens>]>([
    [{}, { headingFont: 'Inter', headingWeight: 700, bodyWeight: 400, spacing: 8, radius: 6 }],
    [
      { spacing: '0', radius: '12px' },
      { spacing: 8, radius: 12 },
    ],
    [
      { spacing: 33, radius: 40 },
      { spacing: 8, radius: 6 },
    ],
    [{ radius: 0 }, { radius: 0 }],
    [
      { headingWeight: 'bold', bodyWeight: 450 },
      { headingWeight: 700, bodyWeight: 500 },
    ],
    [
      { headingWeight: 950, bodyWeight: '649' },
      { headingWeight: 700, bodyWeight: 600 },
    ],
    [
      { typography: { heading: { font: "'Lora'", weight: 600 }, body: { font: 'Inter; }' } } },
      { headingFont: 'Lora', headingWeight: 600, bodyFont: 'Inter' },
    ],
    [{ headingFont: 42, typography: { heading: { font: 'Lora' } } }, { headingFont: 'Inter' }],
    [{ bodyFont: 'url(x)' }, { bodyFont: 'Inter' }],
  ])('%j', (written, tokens) => expect(cleanTokens({ colors: COLORS, ...written })).toMatchObject(tokens))

  test('two colors at least, and a color without a name is called by its value', () => {
    expect(cleanTokens({ colors: [{ hex: '#000' }, { hex: 'black' }] })).toBe(null)
    expect(cleanTokens({ colors: [...COLORS, ...Array(9).fill({ hex: '#000' })] })?.colors).toEqual([
      { name: '#2F3BAE', role: 'Primary', hex: '#2F3BAE' },
      { name: 'Paper', role: '', hex: '#FFFFFF' },
      ...Array(6).fill({ name: '#000000', role: '', hex: '#000000' }),
    ])
  })

  test('what the brand has stays, and only what it lacks is added', () => {
    const proposed = {
      ...TOKENS,
      colors: [
        ...TOKENS.colors,
        { name: 'Teal', role: 'Accent', hex: '#0F7287' },
        { name: 'Coral', role: 'Accent', hex: '#FF6B5E' },
        { name: 'Grey', role: '', hex: '#888888' },
      ],
    }
    const locked = lockTokens(proposed, KIT)
    expect(locked).toMatchObject({ headingFont: 'Lora', bodyFont: 'Inter' })
    expect(locked.colors.map(({ name, role }) => `${name} ${role}`)).toEqual([
      '#101010 Text',
      'Snow Surface',
      'Sea Primary',
      'Coral Accent',
      'Grey ',
    ])
    expect(lockTokens(TOKENS, { ...KIT, colors: [] }).colors).toEqual(TOKENS.colors)
    expect(lockTokens(TOKENS, null)).toBe(TOKENS)
  })
})

test('a mark follows its palette, in three versions', () => {
  const fills = (svg: string) => Array.from(svg.matchAll(/fill="([^"]+)"/g), ([, fill]) => fill)
  const edited = { ...TOKENS, colors: TOKENS.colors.with(0, { name: '', role: '', hex: '#008800' }) }
  const logos = renderLogos(DIRECTION, edited, 'A & B <"x">')
  expect([logos.color, logos.mono, logos.inverse].map(fills)).toEqual([
    ['#008800', '#FF0000'],
    ['#14172B', '#14172B'],
    ['#FFFFFF', '#FFFFFF'],
  ])
  const name = 'A &amp; B &lt;&quot;x&quot;&gt;'
  expect(logos.color).toContain(`aria-label="${name}"><title>${name}</title><path fill="#008800"`)
  // A palette that has no dark color, and lacks the mark's.
  const light = { ...TOKENS, colors: [] }
  expect(fills(renderLogos(DIRECTION, light, 'Shop').color)).toEqual(['#111111', '#FF0000'])
})
