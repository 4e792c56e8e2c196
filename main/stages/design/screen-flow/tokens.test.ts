/*
 * Renders a styleguide from fixed tokens and expects the parser to give the same values back, then
 * feeds it damaged or handwritten markdown. Results that come from the table of colors have null
 * for fonts and measures, which `unknown` supplies.
 */
import { expect, test } from 'vitest'
import { defaultBrief } from '../identity/brief'
import { DIRECTION } from '../identity/fixtures'
import { renderStyleguide } from '../identity/styleguide'
import { parseStyleguideTokens } from './tokens'

/**
 * The empty role makes the second color go by its name, and a radius of 0 must come back as 0, not
 * null.
 */
const tokens = {
  colors: [
    { name: 'Ink | deep_blue', role: 'Primary', hex: '#1D4ED8' },
    { name: 'Night', role: '', hex: '#111827' },
  ],
  headingFont: 'Lora',
  headingWeight: 700,
  bodyFont: 'Inter',
  bodyWeight: 400,
  spacing: 8,
  radius: 0,
}
const styleguide = renderStyleguide({
  brief: defaultBrief('Shop'),
  direction: DIRECTION,
  tokens,
  sizes: [1, 2, 3],
})
const unknown = { heading: null, body: null, spacing: null, radius: null }

test('an approved styleguide is read back', () => {
  expect(parseStyleguideTokens(styleguide)).toEqual({
    colors: [
      { role: 'primary', hex: '#1D4ED8' },
      { role: 'night', hex: '#111827' },
    ],
    heading: { family: 'Lora', weight: 700 },
    body: { family: 'Inter', weight: 400 },
    spacing: 8,
    radius: 0,
  })
  // With `\r\n`, the `\s*` before each `\n` in the heading's pattern takes up the `\r`.
  expect(parseStyleguideTokens(styleguide.replaceAll('\n', '\r\n'))?.spacing).toBe(8)
})

const block = (json: string) => `## Tokens\n\n\`\`\`json\n${json}\n\`\`\`\n`

// In the third case `#FFF` lacks six digits, "bold" turns into NaN and so into 400, and the
// spacing "8" is a string, which gives null.
test.each([
  [
    'the table has to do when somebody has broken the block',
    styleguide.replace('"font"', 'font'),
    {
      ...unknown,
      colors: [
        { role: 'primary', hex: '#1D4ED8' },
        { role: 'night', hex: '#111827' },
      ],
    },
  ],
  [
    'a name is used as it was written',
    '| Ink \\| deep\\_blue | — | #1d4ed8 | x |',
    { ...unknown, colors: [{ role: 'ink | deep_blue', hex: '#1D4ED8' }] },
  ],
  [
    'what isn’t a color, a font or a number is left out',
    block(
      '{"color":{"a":"#abcdef","b":"#FFF","c":"red"},"font":{"heading":{"family":" A  B ","weight":"bold"},"body":{}},"spacing":"8"}',
    ),
    { ...unknown, colors: [{ role: 'a', hex: '#ABCDEF' }], heading: { family: 'A B', weight: 400 } },
  ],
  ['without colors there is nothing', block('{"spacing":8}'), null],
])('%s', (_, markdown, found) => expect(parseStyleguideTokens(markdown)).toEqual(found))
