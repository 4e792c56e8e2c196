// What stage 03, the visual identity, shows of itself, what its screen sends, and what its run's log keeps.

import type { AuthoredView, Work } from '../../../core/bridge/stage-view'
import type { Artifact } from '../../../session/records'
import type { StoryLine } from '../records'

export type DirectionId = 'A' | 'B' | 'C'

/** "directions": three marks to choose from. "complete": what is missing around the user's own logo. "as_is": nothing. */
export type IdentityTask = 'directions' | 'complete' | 'as_is'

export type IdentityEngine = 'chatgpt' | 'claude_code' | 'opencode'

export interface IdentityBrief {
  brandName: string
  /** "Event ticketing". When it is empty, like the audience or the tone, the agent finds it out from the SPEC. */
  category: string
  audience: string
  tone: string[]
  constraints: string[]
}

export interface BrandColor {
  /** "Indigo", or empty: the user's own colors needn't have a name. */
  name: string
  /** "Primary", or empty when nobody has said what the color is for. */
  role: string
  /** "#0F7287" */
  hex: string
}

export interface BrandFont {
  family: string
  /** 100 to 900. */
  weight: number
}

/** A logo of the user's own, as SVG. */
export interface PickedLogo {
  fileName: string
  svg: string
  /** The hexes that it is drawn in. */
  colors: string[]
  /** "raster": it was traced from a picture. */
  from: 'svg' | 'raster'
  /** A drawing for the versions in one color. Without it they are made of `svg`, which stays recognizable in one color. */
  oneColor?: string
}

/** The brand that the user has already. */
export interface BrandKit {
  logo: PickedLogo | null
  logoDark: PickedLogo | null
  colors: BrandColor[]
  headingFont: BrandFont | null
  bodyFont: BrandFont | null
  notes: string
}

/** What a screen sends for a logo: the token of a file that was just picked, or that the last run's logo stays. Null: no logo. */
export type LogoInput = { token: string } | { keep: true } | null

export interface KitInput extends Omit<BrandKit, 'logo' | 'logoDark'> {
  logo: LogoInput
  logoDark: LogoInput
}

export interface DesignTokens {
  colors: BrandColor[]
  headingFont: string
  headingWeight: number
  bodyFont: string
  bodyWeight: number
  /** The spacing grid in pixels. */
  spacing: number
  /** The radius of corners, in pixels. */
  radius: number
}

/** All shapes of a mark that have the same color. */
export interface MarkLayer {
  /** The color's place in the tokens, or the hex of a color that they don't have. */
  color: number | string
  /** SVG path data. */
  d: string
}

/** One of the logos that the user can choose from, with its design tokens, as the log keeps it. */
export interface LogoDirection {
  id: DirectionId
  name: string
  summary: string
  rationale: string | null
  tokens: DesignTokens
  /** The traced mark; `size` is the side of its square view box. Empty for the user's own logo, which is in `svg`. */
  mark: { size: number; layers: MarkLayer[] }
  imageBy: 'plovin_platform' | 'chatgpt' | 'upload'
  imageModel: string | null
  /** Typefaces that people have brought along. They needn't be on Google Fonts. */
  ownFonts?: string[]
  /** The user's own logo, like the next two. */
  svg?: string
  svgDark?: string | null
  svgOneColor?: string
}

/** A logo's three versions, as SVG. */
export interface LogoSet {
  color: string
  /** In one dark color. */
  mono: string
  /** For dark backgrounds. */
  inverse: string
}

/** A direction as the screen shows it. */
export interface ShownDirection {
  id: DirectionId
  name: string
  summary: string
  rationale: string | null
  /** With the user's edits. */
  tokens: DesignTokens
  edited: boolean
  svg: LogoSet
  /** The dark color of the one-color versions. */
  ink: string
  imageBy: LogoDirection['imageBy']
}

export interface Deliverable {
  /** "logo.svg", "logo-mono.svg", "logo-inverse.svg" or "styleguide.md" */
  fileName: string
  content: string
  bytes: number
}

export interface IdentityRequest {
  brief?: IdentityBrief
  kit?: KitInput | null
  feedback?: string | null
  /** "selected": only the selected direction is made anew. */
  scope?: 'selected' | 'all'
  /** The direction that was selected on the screen: a colleague may have selected another since. */
  selected?: DirectionId | null
}

export type IdentityDecision =
  | { kind: 'select'; directionId: DirectionId }
  | { kind: 'tokens'; directionId: DirectionId; tokens: DesignTokens }

export interface Stage03Working extends Work {
  /** There were directions before this generation. */
  regenerating: boolean
  scope: 'selected' | 'all'
  /** The direction that is made anew, whichever is selected meanwhile; null: all of them. */
  direction: DirectionId | null
  /** What the user wants of a regeneration. */
  feedback: string | null
  task: IdentityTask
}

export type Stage03Phase = 'locked' | 'not_started' | 'review' | 'approved'

export interface Stage03View extends AuthoredView {
  /** "brand_kit": the user begins with a brand of their own. */
  mode: 'standard' | 'brand_kit'
  phase: Stage03Phase
  /** The first earlier stage that isn't done. */
  pendingStage: { number: number; name: string } | null
  working: Stage03Working | null
  /** The newest run's lines; oldest first. */
  log: StoryLine[]
  /** Whom the stage's settings ask for. */
  preferredEngine: IdentityEngine
  /**
   * Who worked on the run with the number `engineRun`, and why it wasn't the preferred one. Before anything was asked for, it is the
   * preferred one, and the number is null.
   */
  engine: IdentityEngine
  engineRun: number | null
  engineNote: string | null
  spec: Artifact | null
  product: Artifact | null
  /** The features document's file name, even before there is one. */
  featuresDoc: string
  brief: IdentityBrief
  /** The user's own brand, as the last run was given it. */
  kit: BrandKit | null
  /** Texts that show the typography. */
  samples: { heading: string; body: string } | null
  directions: ShownDirection[]
  selected: DirectionId | null
  /** The files of the selected direction, or of the first while none is selected. */
  deliverables: Deliverable[]
  artifacts: Record<string, Artifact>
  /** The deliverables differ from what was last saved. Never so once the stage is approved. */
  unsaved: boolean
  /** The last request came to nothing, since nobody here can draw its marks. */
  noImages: boolean
}
