// Makes a direction of the user's own logo, with the rest of their brand around it.

import { withRoles } from '../../../core/bridge/brand'
import type { IdentityProposal, ProposedDirection } from './document'
import type { BrandKit, DesignTokens, LogoDirection } from './records'
import { lockTokens } from './tokens'

function kitTokens({ colors, headingFont, bodyFont }: BrandKit): DesignTokens {
  return {
    colors: withRoles(colors).map(color => ({ ...color, name: color.name || color.hex })),
    headingFont: headingFont?.family ?? 'Inter',
    headingWeight: headingFont?.weight ?? 700,
    bodyFont: bodyFont?.family ?? 'Inter',
    bodyWeight: bodyFont?.weight ?? 400,
    spacing: 8,
    radius: 6,
  }
}

/** For a brand that lacks nothing: no agent is asked, and the kit itself takes the place of its proposal. */
export const proposalFromKit = (kit: BrandKit): IdentityProposal => ({
  brief: { category: '', audience: '', tone: [] },
  samples: null,
  directions: [
    {
      id: 'A',
      name: 'Your brand',
      summary: '',
      rationale: null,
      markPrompt: '',
      markColors: [],
      tokens: kitTokens(kit),
    },
  ],
})

/** `kit` with what an agent has added to it. */
export function ownDirection(
  kit: BrandKit,
  { name, summary, rationale, tokens }: ProposedDirection,
): LogoDirection {
  if (!kit.logo) throw new Error('The brand kit has no logo.')
  return {
    id: 'A',
    name,
    summary,
    rationale,
    tokens: lockTokens(tokens, kit),
    // Other directions have a traced mark, from which their logos are drawn. Here the logo itself is given, as `svg`.
    mark: { size: 0, layers: [] },
    imageBy: 'upload',
    imageModel: null,
    svg: kit.logo.svg,
    svgDark: kit.logoDark?.svg ?? null,
    ...(kit.logo.oneColor && { svgOneColor: kit.logo.oneColor }),
  }
}
