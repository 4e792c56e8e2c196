// Writes the styleguide of the direction on show. Stage 04 reads the styleguide back: the heading "Tokens" with its JSON, and
// the table of colors, so these keep their form.

import { kb } from '../../../../common/amounts'
import { literal, literalLine, table } from '../../common/markdown'
import { idOf, uniqueId } from '../../common/text'
import { briefLines } from './brief'
import type { DesignTokens, IdentityBrief, LogoDirection } from './records'
import { inkOf } from './render-logos'

interface Styleguide {
  brief: IdentityBrief
  direction: LogoDirection
  /** The user's, where they have edited the direction's own. */
  tokens: DesignTokens
  /** The logo files' sizes in bytes: in color, in one color, and for dark backgrounds. */
  sizes: readonly [color: number, mono: number, inverse: number]
}

export function renderStyleguide({ brief, direction, tokens, sizes }: Styleguide): string {
  const { headingFont, headingWeight, bodyFont, bodyWeight, spacing, radius } = tokens
  const sections = [
    `# styleguide.md — ${literal(brief.brandName)}`,
    `> ${originOf(direction)}`,
    ...(direction.rationale ? [literalLine(direction.rationale)] : []),
    '## Logo',
    logoTable(direction, tokens, sizes),
    [
      '- Minimum size: 16 px tall on screen.',
      '- Clear space: at least a quarter of the mark’s height on every side.',
      '- Don’t recolor, stretch, rotate, outline or add effects to the mark.',
    ].join('\n'),
    '## Color',
    table(
      ['Token', 'Role', 'Hex'],
      tokens.colors.map(({ name, role, hex }) => [literal(name), literal(role) || '—', `\`${hex}\``]),
    ),
    '## Typography',
    table(
      ['Use', 'Family', 'Weight'],
      [
        ['Headings', headingFont, headingWeight],
        ['Body', bodyFont, bodyWeight],
      ],
    ),
    ...sourceOfFonts(direction, tokens),
    '## Layout',
    `- Spacing grid: ${spacing} px (use multiples of ${spacing}).\n- Corner radius: ${radius} px.`,
    '## Tokens',
    `\`\`\`json\n${JSON.stringify(tokensJson(tokens), null, 2)}\n\`\`\``,
    '## Brief',
    briefLines(brief, literal).join('\n'),
  ]
  return `${sections.join('\n\n')}\n`
}

/** Says which fonts are on Google Fonts: those that the agent has proposed. People may have bought theirs. */
function sourceOfFonts(
  { tokens: proposed, ownFonts = [] }: LogoDirection,
  { headingFont, bodyFont }: DesignTokens,
): string[] {
  const agentsFonts = [proposed.headingFont, proposed.bodyFont].filter(family => !ownFonts.includes(family))
  const googleFonts = [headingFont, bodyFont].filter(family => agentsFonts.includes(family))
  if (googleFonts.length === 2) return ['Both families are on Google Fonts.']
  return googleFonts.map(family => `${family} is on Google Fonts.`)
}

function originOf({ id, name, summary, svg }: LogoDirection): string {
  const look = summary ? ` — ${literal(summary)}` : ''
  return svg === undefined
    ? `Direction ${id} · ${literal(name)}${look}. Generated in Plovin Arbenza and approved by the team; stage 04 turns these tokens into the screen flow.`
    : `The brand’s own logo${look}, with its kit completed in Plovin Arbenza and approved by the team; stage 04 turns these tokens into the screens.`
}

function logoTable(
  { svg, svgDark }: LogoDirection,
  tokens: DesignTokens,
  [color, mono, inverse]: Styleguide['sizes'],
): string {
  const ink = inkOf(tokens)
  const surface = tokens.colors.find(({ role }) => /surface|background/i.test(role))?.hex ?? '#FFFFFF'
  const asSupplied = svg === undefined ? '' : ' — the brand’s logo as supplied'
  const onDark = svgDark ? 'The brand’s version for dark backgrounds' : 'White knockout'
  return table(
    ['File', 'Use', 'Size'],
    [
      ['`logo.svg`', `Full color, on light backgrounds (${surface} or white)${asSupplied}`, kb(color)],
      ['`logo-mono.svg`', `Single color (${ink}), for one-color print, favicons and watermarks`, kb(mono)],
      ['`logo-inverse.svg`', `${onDark}, on dark backgrounds (${ink} or darker)`, kb(inverse)],
    ],
  )
}

/** The styleguide's block of JSON. Colors are named by their roles, and two with the same role still get two names. */
function tokensJson({
  colors,
  headingFont,
  headingWeight,
  bodyFont,
  bodyWeight,
  spacing,
  radius,
}: DesignTokens) {
  const color: Record<string, string> = {}
  for (const { name, role, hex } of colors) {
    const usedNames = new Set(Object.keys(color))
    color[uniqueId(idOf(role || name, 'color'), usedNames)] = hex
  }
  return {
    color,
    font: {
      heading: { family: headingFont, weight: headingWeight },
      body: { family: bodyFont, weight: bodyWeight },
    },
    spacing,
    radius,
  }
}
