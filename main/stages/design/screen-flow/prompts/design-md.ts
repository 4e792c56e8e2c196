// The part of a prompt that says how to write DESIGN.md, the design in words. It serves designs that the agent draws, and those that it
// imports.

import { DESIGN_MD } from '../inventory'

interface DesignMdRules {
  /** Where the values come from: "with the styleguide’s values normative" */
  values: string
  /** Whether components may have variants, as for hovering. */
  hasVariants: boolean
  /** What the section "Overview" has to hold: " (what the product is)" */
  overview?: string
  /** The name of the last section, with what it has to hold. */
  last: string
  /** The document whose language is used, as "SHOP.md". */
  language: string
}

export function designMdRules({ values, hasVariants, overview = '', last, language }: DesignMdRules): string {
  const variants = hasVariants ? '; variants are entries of their own, such as button-primary-hover' : ''
  return [
    `Then write ${DESIGN_MD} in the DESIGN.md format (Google Stitch, open source):`,
    `- YAML front matter between "---" lines: \`version: alpha\`, name, description, colors (token: "#RRGGBB", primary among them), typography (token: {fontFamily, fontSize, fontWeight, lineHeight}), rounded (sm, md, lg, full), spacing (xs to xl) and components (name: {backgroundColor, textColor, typography, rounded, padding, height}; values may reference tokens as "{colors.primary}"${variants}), ${values}.`,
    `- Then these "##" sections in this order: Overview${overview}, Colors, Typography, Layout (grid, spacing scale, breakpoints), Elevation & Depth, Shapes, Components, Do’s and Don’ts, and last ${last}.`,
    `- Write the prose in the language of ${language}.`,
  ].join('\n')
}
