// What agents are told of DESIGN.md, the design in words: the same for one that they draw and one that they find.

import { DESIGN_MD } from '../inventory'

interface DesignMdRules {
  /** "with the styleguide’s values normative" */
  values: string
  hasVariants: boolean
  /** What follows the name of the section. */
  overview?: string
  /** The last section, with what stands in it. */
  last: string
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
