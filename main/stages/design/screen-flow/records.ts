// What stage 04, the screen flow, shows of itself, what its screen sends, and what its files and its run's log keep.

import type { AuthoredView, Work } from '../../../core/bridge/stage-view'
import type { Artifact } from '../../../session/records'
import type { ProductFeature } from '../../definition/features/records'
import type { StoryLine } from '../records'

export type DesignTool = 'pen_dev' | 'figma'

/** Where an imported design comes from. */
export interface DesignSource {
  toolId: DesignTool
  /** For people: the file's name, or for Figma the link or "The file open in Figma". */
  label: string
  link: string | null
  /** The page, section or frame in Figma that the link points at: "12:34" */
  nodeId: string | null
}

/** A design tool that a design can be imported from. */
export interface ImportOption {
  toolId: DesignTool
  name: string
  ready: boolean
  /** Why nothing can be imported from it now. Null: something can. */
  reason: string | null
}

export type ImportInput =
  /** The token of a document that was picked. */
  { toolId: 'pen_dev'; file: string } | { toolId: 'figma'; link: string | null }

/** What a person can ask the designer for. */
export type ScreenScope =
  | { kind: 'all'; feedback: string | null }
  /** These screens are drawn anew. */
  | { kind: 'screens'; screenIds: string[]; feedback: string }
  /** One more screen, for the features with these ids. */
  | { kind: 'add'; name: string; purpose: string; features: string[] }
  /** What the screens don't cover yet. */
  | { kind: 'gaps' }

export type DesignScope = ScreenScope | { kind: 'import'; source: DesignSource }

/** A screen as the repository's inventory lists it. */
export interface Screen {
  id: string
  /** The screen's frame in the design. */
  nodeId: string
  name: string
  purpose: string
  /** Ids of the features that it serves. */
  features: string[]
}

/**
 * "empty": nothing is drawn in the frame. "unseen": no picture of it could be made. "unlisted": no agent has listed it as a screen,
 * perhaps since the agent was stopped.
 */
export type Doubt = 'empty' | 'unseen' | 'unlisted'

export interface ShownScreen extends Screen {
  /** The design has a frame for it. */
  found: boolean
  /** Why that frame can't be taken for the finished screen. */
  doubt?: Doubt
  /** The frame's size, in pixels. */
  width: number | null
  height: number | null
}

/** A way through the product. */
export interface Flow {
  id: string
  name: string
  /** Ids of screens, in order. */
  steps: string[]
  /** Ids of features. */
  features: string[]
}

/** A feature that no screen shows, or not to its end. */
export interface Gap {
  featureId: string
  screenId: string | null
  note: string
}

/** A width that the screens are designed for, in pixels. */
export interface Breakpoint {
  name: string
  width: number
}

/** What `.vask/design/screens.json` holds. */
export interface ScreensInventory<S extends Screen = Screen> {
  screens: S[]
  flows: Flow[]
  gaps: Gap[]
  components: string[]
  breakpoints: Breakpoint[]
}

export interface StyleguideTokens {
  colors: { role: string; hex: string }[]
  heading: { family: string; weight: number } | null
  body: { family: string; weight: number } | null
  spacing: number | null
  radius: number | null
}

export interface PenStatus {
  installed: boolean
  running: boolean
  /** The design file, as people read it. */
  document: string | null
  /** Whether the file holds what Pen.dev shows. Null: nobody has looked yet. */
  saved: boolean | null
}

export interface Stage04Working extends Work {
  scope: DesignScope['kind']
  /** The screens that are drawn anew, when it isn't all of them. */
  screenIds: string[]
}

export type Stage04Phase = 'locked' | 'not_started' | 'review' | 'approved'

export interface Stage04View extends AuthoredView {
  /** "single_page": sections in place of screens. "import": the design exists already. */
  mode: 'flow' | 'single_page' | 'import'
  source: DesignSource | null
  /** The tools whose designs can be imported. */
  sources: ImportOption[]
  phase: Stage04Phase
  /** The first earlier stage that isn't done. */
  pendingStage: { number: number; name: string } | null
  working: Stage04Working | null
  /** The newest run's lines; oldest first. */
  log: StoryLine[]
  product: Artifact | null
  /** The features document's file name, even before there is one. */
  featuresDoc: string
  styleguide: Artifact | null
  features: ProductFeature[]
  screens: ShownScreen[]
  flows: Flow[]
  /** Also one for each feature that has no screen at all. */
  gaps: Gap[]
  /** How many features have all their screens. */
  covered: number
  components: string[]
  breakpoints: Breakpoint[]
  tokens: StyleguideTokens | null
  /** The text of DESIGN.md. */
  designMd: string | null
  artifacts: Record<string, Artifact>
  /** The design or DESIGN.md differs from what was last saved. */
  unsaved: boolean
  pen: PenStatus
  /** Grows with every new set of thumbnails. */
  thumbsVersion: number
  /** The design tool that wasn't there when the last run needed it. */
  failedTool: DesignTool | null
}
