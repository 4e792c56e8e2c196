/** What a stage of a template can be: its kinds with their defaults, their modes, its gates, attempts and tools. */
import { standardPipeline, traitsOf, usualStage } from '../../../common/stage-kinds'
import type {
  GateMode,
  PipelineTemplate,
  StageKind,
  StageMode,
  TemplateStage,
} from '../../../main/session/records'
import { TOOL_CATALOG } from '../../integrations/catalog/tools'
import { BADGE_VARIANTS, type StatusTone } from '../../ui/kit/display/status'
import type { KitIcon } from '../../ui/kit/icon'

/** Stands below a kind's name where the user picks one. */
export const KIND_NOTE: Record<StageKind, string> = {
  premise: 'Expands the premise into SPEC.md',
  features: 'Features to include or leave out',
  visual_identity: 'Logo directions and styleguide',
  screen_flow: 'Screens and design tokens',
  phase_breakdown: 'Build plan, phase by phase',
  implementation: 'One pull request per phase',
  testing: 'Lint, typecheck, scans and UI tests',
  deploy_test: 'Preview deploy with a smoke test',
  validation: 'Every requirement checked on the test URL',
  deploy_production: 'Release after pre-flight and a typed DEPLOY',
}

/** The tools that a template's stage may name. */
export const TOOL_IDS: ReadonlySet<string> = new Set(TOOL_CATALOG.map(tool => tool.id))

interface ModeWords {
  label: string
  /** Within a line of facts. */
  short: string
  note: string
}

export const MODE_META: Record<StageMode, ModeWords> = {
  landing: {
    label: 'Landing page',
    short: 'landing page',
    note: 'The brainstorm and SPEC are about one page: the offer, the audience and the call to action.',
  },
  brand_kit: {
    label: 'Start from your brand',
    short: 'your brand',
    note: 'Starts from the logo, colors, fonts and notes the user uploads; agents generate only what’s missing.',
  },
  single_page: {
    label: 'One page in sections',
    short: 'one page',
    note: 'Designs a single page as a stack of sections, the hero with the call to action first.',
  },
  import: {
    label: 'Import a design',
    short: 'import',
    note: 'Designs nothing: brings in an existing design from a Design tool (Pen.dev or Figma).',
  },
  quick: {
    label: 'Lint, typecheck and UI tests',
    short: 'quick checks',
    note: 'Runs only lint, typecheck and the Playwright UI tests: no unit tests, build, scans or LLM review.',
  },
}

/** What a stage does in its standard mode. Only kinds that have other modes as well are here. */
const STANDARD_NOTE: Partial<Record<StageKind, string>> = {
  premise: 'Brainstorm and SPEC for a product.',
  visual_identity:
    'Agents design three logo directions with their colors and typography (a brand kit can still be added).',
  screen_flow: 'Designs every screen in Pen.dev and the flows between them.',
  testing: 'Lint, typecheck, unit tests, build, the scans the stage lists and an LLM review.',
}

interface ModeOption extends Omit<ModeWords, 'short'> {
  mode: StageMode | null
}

/** The ways in which a stage of this kind can work. Empty for most kinds, which have only one. */
export function modeOptions(kind: StageKind): ModeOption[] {
  const { modes = [] } = traitsOf(kind) ?? {}
  if (!modes.length) return []
  return [
    { mode: null, label: 'Standard', note: STANDARD_NOTE[kind] ?? 'The kind’s usual work.' },
    ...modes.map(mode => ({ mode, label: MODE_META[mode].label, note: MODE_META[mode].note })),
  ]
}

interface GateWords {
  /** The text of its pill in lists. */
  pill: string
  /** Its text where the user chooses a gate. */
  option: string
  tone: StatusTone
  icon: KitIcon
}

const gateWords = (
  badge: 'approval_gate' | 'auto_continue' | 'pause_on_failure',
  option?: string,
): GateWords => {
  const { label, tone, icon } = BADGE_VARIANTS[badge]
  return { pill: label, option: option ?? label, tone, icon }
}

export const GATE_META: Record<GateMode, GateWords> = {
  approval: gateWords('approval_gate', 'Require approval'),
  auto: gateWords('auto_continue'),
  pause_on_failure: gateWords('pause_on_failure'),
}

export const ATTEMPT_OPTIONS = [
  { value: 1, label: 'Don’t retry' },
  { value: 2, label: 'Up to 2 attempts' },
  { value: 3, label: 'Up to 3 attempts' },
] as const

/** Made of the time and six random characters, which is unique enough within one template. */
export const freshId = (prefix: string) =>
  `${prefix}_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 8)}`

export const newStageId = () => freshId('stg')

/** A new stage with its kind's defaults. A kind that this version doesn't know gives a premise. */
export const newStage = (kind: StageKind): TemplateStage =>
  usualStage(traitsOf(kind) ? kind : 'premise', newStageId())

/** Used where the workspace's templates can't be loaded. */
export const BUILT_IN_STANDARD: PipelineTemplate = {
  id: 'standard',
  name: 'Standard MVP',
  description: 'Premise to production with approval gates',
  status: 'published',
  isDefault: true,
  builtIn: true,
  builtInKey: 'standard',
  kind: 'linear',
  loop: null,
  stages: standardPipeline(),
  usage: { projectCount: 0, projects: [] },
  version: 0,
  createdAt: '',
  updatedAt: '',
  updatedBy: null,
}
