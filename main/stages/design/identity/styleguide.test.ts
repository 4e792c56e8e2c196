/*
 * Checks the Markdown that renderStyleguide writes, both as text for people and as input for
 * parseStyleguideTokens. The cases start from the shared DIRECTION and TOKENS and spread them into
 * new objects, so an override in one doesn't reach the others. The first pins the whole text and
 * then the wording for a supplied logo, the next covers the sentence about fonts, and the last
 * sends a guide full of awkward names through the parser.
 */
import { describe, expect, test } from 'vitest'
import { parseStyleguideTokens } from '../screen-flow/tokens'
import { defaultBrief } from './brief'
import { DIRECTION, TOKENS } from './fixtures'
import { renderStyleguide } from './styleguide'

describe('the styleguide', () => {
  // The first two lie on either side of the change of unit: 1023 stays in bytes, 1024 becomes 1
  // KB. The third shows the rounding, as 10,342 / 1024 is about 10.1.
  const sizes = [1023, 1024, 10_342] as const

  test('says what a designer needs to know', () => {
    const guide = renderStyleguide({
      brief: defaultBrief('Shop'),
      direction: DIRECTION,
      tokens: TOKENS,
      sizes,
    })
    // Before accepting a changed snapshot, check that the color table and the "Tokens" block still
    // suit the parser, since the next stage reads both.
    expect(guide).toMatchInlineSnapshot(`
      "# styleguide.md — Shop

      > Direction A · Open door — Indigo on light. Generated in Plovin Arbenza and approved by the team; stage 04 turns these tokens into the screen flow.

      Doors are what it sells.

      ## Logo

      | File | Use | Size |
      | --- | --- | --- |
      | \`logo.svg\` | Full color, on light backgrounds (#F7F7FB or white) | 1023 B |
      | \`logo-mono.svg\` | Single color (#14172B), for one-color print, favicons and watermarks | 1 KB |
      | \`logo-inverse.svg\` | White knockout, on dark backgrounds (#14172B or darker) | 10.1 KB |

      - Minimum size: 16 px tall on screen.
      - Clear space: at least a quarter of the mark’s height on every side.
      - Don’t recolor, stretch, rotate, outline or add effects to the mark.

      ## Color

      | Token | Role | Hex |
      | --- | --- | --- |
      | Indigo | Primary | \`#2F3BAE\` |
      | Ink | Text | \`#14172B\` |
      | Paper | Surface | \`#F7F7FB\` |

      ## Typography

      | Use | Family | Weight |
      | --- | --- | --- |
      | Headings | Sora | 700 |
      | Body | Inter | 400 |

      Both families are on Google Fonts.

      ## Layout

      - Spacing grid: 8 px (use multiples of 8).
      - Corner radius: 6 px.

      ## Tokens

      \`\`\`json
      {
        "color": {
          "primary": "#2F3BAE",
          "text": "#14172B",
          "surface": "#F7F7FB"
        },
        "font": {
          "heading": {
            "family": "Sora",
            "weight": 700
          },
          "body": {
            "family": "Inter",
            "weight": 400
          }
        },
        "spacing": 8,
        "radius": 6
      }
      \`\`\`

      ## Brief

      - Brand name: Shop
      - Category: (infer it from the SPEC)
      - Audience: (infer it from the SPEC)
      - Tone: (infer 3–4 words from the SPEC)
      - Constraints:
        - Mark must read at 16 px and in a single color
        - Light and dark backgrounds
        - No gradients, no mascots
        - Deliver SVG + styleguide.md with hex and font names
      "
    `)
    // A defined `svg` is what marks the logo as the brand's own, and `svgDark` alone decides the
    // wording of the inverse row.
    const own = { ...DIRECTION, svg: '<svg/>', svgDark: '<svg/>' }
    const supplied = renderStyleguide({ brief: defaultBrief('Shop'), direction: own, tokens: TOKENS, sizes })
    expect(supplied).toContain('> The brand’s own logo — Indigo on light, with its kit completed')
    expect(supplied).toContain('(#F7F7FB or white) — the brand’s logo as supplied | 1023 B |')
    expect(supplied).toContain('The brand’s version for dark backgrounds, on dark backgrounds (#14172B')
  })

  // With both fonts the user's own, no sentence stands between the table and "Layout". With one,
  // only the other is named. In the third row the typed heading font isn't among the proposed
  // ones, so just Inter is left.
  test.each([
    [['Sora', 'Inter'], undefined, /Inter \| 400 \|\n\n## Layout/],
    [['Sora'], undefined, /\n\nInter is on Google Fonts\.\n/],
    // Typed by the user afterwards.
    [undefined, 'Bought Sans', /\n\nInter is on Google Fonts\.\n/],
  ])('doesn’t say where typefaces are that the user has chosen: %j, %s', (ownFonts, headingFont, line) => {
    const direction = { ...DIRECTION, ownFonts }
    const tokens = headingFont ? { ...TOKENS, headingFont } : TOKENS
    expect(renderStyleguide({ brief: defaultBrief('Shop'), direction, tokens, sizes })).toMatch(line)
  })

  test('is read back by the next stage, whatever the names say', () => {
    // Holds a table cell, a heading and a fenced block with an empty `color`, so unescaped it
    // could end a table row or pass for the real "Tokens" section.
    const wild = '| `x` |\n\n## Tokens\n\n```json\n{"color":{}}\n```'
    const colors = [
      { name: wild, role: 'Accent', hex: '#FF6B5E' },
      { name: 'Coral', role: 'Accent', hex: '#0F7287' },
      { name: 'Deep Blue', role: '', hex: '#14172B' },
      { name: '藍', role: '', hex: '#00008B' },
      { name: '紅', role: '', hex: '#8B0000' },
    ]
    const guide = renderStyleguide({
      brief: { ...defaultBrief(wild), category: wild, tone: [wild], constraints: [wild] },
      direction: { ...DIRECTION, name: wild, summary: wild, rationale: `# ${wild}` },
      tokens: { ...TOKENS, colors },
      sizes,
    })
    // The first heading is the title, which carries the wild brand name, so it is left out. Any
    // further heading would mean that a name or the rationale had got through as Markdown.
    expect(guide.match(/^#+ .*/gm)?.slice(1)).toEqual(
      ['Logo', 'Color', 'Typography', 'Layout', 'Tokens', 'Brief'].map(title => `## ${title}`),
    )
    const read = parseStyleguideTokens(guide)
    expect(read).toMatchObject({ heading: { family: 'Sora', weight: 700 }, spacing: 8, radius: 6 })
    // A repeated role gets a number, an empty role gives way to the name, and a name without Latin
    // letters ends up as `color-` and six characters.
    const roles = ['accent', 'accent-2', 'deep-blue', /^color-\w{6}$/, /^color-\w{6}$/]
    expect(read?.colors).toEqual(
      colors.map(({ hex }, at) => ({ role: expect.stringMatching(roles[at]!), hex })),
    )
    // Where somebody has broken the block, the table has to do.
    expect(parseStyleguideTokens(guide.replace('"color"', 'color'))?.colors.map(({ hex }) => hex)).toEqual(
      colors.map(({ hex }) => hex),
    )
  })
})
