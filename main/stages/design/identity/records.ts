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
  /** Empty, like the audience and the tone: the agent finds it out from the SPEC. */
  category: string
  audience: string
  tone: string[]
  constraints: string[]
}

export interface BrandColor {
  /** May be empty. */
  name: string
  /** "Primary"; empty: nobody has said. */
  role: string
  /** "#0F7287" */
  hex: string
}

export interface BrandFont {
  family: string
  /** 100 to 900. */
  weight: number
}

/** A logo of the user's own. */
export interface PickedLogo {
  fileName: string
  svg: string
  colors: string[]
  from: 'svg' | 'raster'
  /** What its versions in one color are made of, where its own drawing would be lost. */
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

/** One that was just picked, or the one that the last run had. */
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

export interface MarkLayer {
  /** The place of the color in the tokens, or a color that they don't have. */
  color: number | string
  d: string
}

/** As the log keeps it. */
export interface LogoDirection {
  id: DirectionId
  name: string
  summary: string
  rationale: string | null
  tokens: DesignTokens
  /** The user's own logo has neither size nor layers. */
  mark: { size: number; layers: MarkLayer[] }
  imageBy: 'plovin_platform' | 'chatgpt' | 'upload'
  imageModel: string | null
  /** The user's own typefaces. */
  ownFonts?: string[]
  /** Only for the user's own logo. */
  svg?: string
  svgDark?: string | null
  svgOneColor?: string
}

export interface LogoSet {
  color: string
  mono: string
  inverse: string
}

/** As the screen shows it. */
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
  /** "selected": only the direction that is selected. */
  scope?: 'selected' | 'all'
  /** Which one that was on the screen: somebody else may have selected another by now. */
  selected?: DirectionId | null
}

export type IdentityDecision =
  | { kind: 'select'; directionId: DirectionId }
  | { kind: 'tokens'; directionId: DirectionId; tokens: DesignTokens }

export interface Stage03Working extends Work {
  /** There are directions already. */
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
  /** Whom the stage asks for. */
  preferredEngine: IdentityEngine
  /** Who worked on the run with the number `engineRun`, and why it wasn't the preferred one. */
  engine: IdentityEngine
  engineRun: number | null
  engineNote: string | null
  spec: Artifact | null
  product: Artifact | null
  /** The features document's file name, even before there is one. */
  featuresDoc: string
  brief: IdentityBrief
  /** That the last run was given. */
  kit: BrandKit | null
  /** Texts that show the typography. */
  samples: { heading: string; body: string } | null
  directions: ShownDirection[]
  selected: DirectionId | null
  /** For the selected direction, else for the first. */
  deliverables: Deliverable[]
  artifacts: Record<string, Artifact>
  /** The deliverables differ from what was last saved. */
  unsaved: boolean
  /** The last request couldn't begin: nobody here can draw its marks. */
  noImages: boolean
}
