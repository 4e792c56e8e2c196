/*
 * Checks how cleanTokens turns loosely written values into complete tokens, and how lockTokens
 * then lays a brand's kit over them. Unusable measures, weights and fonts fall back to defaults,
 * whereas too few usable colors make the whole result null.
 */
import { expect, test } from 'vitest'
import { KIT, TOKENS } from './fixtures'
import type { DesignTokens } from './records'
import { cleanTokens, lockTokens } from './tokens'

/**
 * Two valid colors are the minimum, so the rows below get tokens back and not null.
 */
const COLORS = [
  { hex: '#2f3bae', role: 'Primary' },
  { name: 'Paper', hex: '#fff' },
]

// Zero is refused for spacing but kept for radius, and 33 is just over the limit of 32 pixels. A
// `headingFont` of 42 still wins over the nested Lora, because only null or undefined gives way,
// and then becomes Inter.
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
  // Eleven colors go in and eight remain: the first two and six of the nine black ones.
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
  // Teal goes because the kit already has its hex; Coral, with the same role, stays. Grey has no
  // role that could clash.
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
