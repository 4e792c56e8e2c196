/** What a stage of a template can be: its kinds with their defaults, their modes, its gates, attempts and tools. */
import { MODES_OF } from '../../../common/stage-kinds'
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

export interface StageKindEntry extends Omit<TemplateStage, 'id' | 'mode'> {
  /** Tells the kind from the others where one is picked. */
  note: string
}

const kind = (
  id: StageKind,
  name: string,
  artifactName: string,
  tools: string[],
  note: string,
  gate: GateMode = 'approval',
  maxAttempts = 1,
): StageKindEntry => ({ kind: id, name, artifactName, tools, gate, maxAttempts, note })

const HOSTING = ['docker', 'nginx_proxy_manager', 'cloudflare']

/** In the order of the standard pipeline, in which they are also offered. */
export const STAGE_KINDS: readonly StageKindEntry[] = [
  kind('premise', 'Premise / Need', 'SPEC.md', ['claude_code', 'vask'], 'Expands the premise into SPEC.md'),
  kind('features', 'Features', 'PRODUCT.md', ['claude_code'], 'Features to include or leave out'),
  kind('visual_identity', 'Visual identity', 'styleguide.md', ['chatgpt'], 'Logo directions and styleguide'),
  kind('screen_flow', 'Screen flow', 'design.pen', ['pen_dev'], 'Screens and design tokens'),
  kind(
    'phase_breakdown',
    'Phase breakdown',
    'Build-plan.md',
    ['plovin_platform'],
    'Build plan, phase by phase',
  ),
  kind(
    'implementation',
    'Implementation',
    'Pull requests',
    ['claude_code', 'vask'],
    'One pull request per phase',
  ),
  kind(
    'testing',
    'Testing',
    'Build-result.md',
    ['lint_typecheck', 'semgrep', 'sonarqube', 'playwright'],
    'Lint, typecheck, scans and UI tests',
    'pause_on_failure',
    2,
  ),
  kind(
    'deploy_test',
    'Deploy to test environment',
    'Test URL',
    HOSTING,
    'Preview deploy with a smoke test',
    'auto',
  ),
  kind(
    'validation',
    'Automated validation',
    'Validation-report.md',
    ['playwright', 'claude_code'],
    'Every requirement checked on the test URL',
  ),
  kind(
    'deploy_production',
    'Deploy to production',
    'Production URL',
    HOSTING,
    'Release after pre-flight and a typed DEPLOY',
  ),
]

export const KIND_IDS: ReadonlySet<string> = new Set(STAGE_KINDS.map(entry => entry.kind))

/** What a template's stage may name. */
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

/** What the kinds that have modes do without one. */
const USUAL: Partial<Record<StageKind, string>> = {
  premise: 'Brainstorm and SPEC for a product.',
  visual_identity:
    'Agents design three logo directions with their colors and typography (a brand kit can still be added).',
  screen_flow: 'Designs every screen in Pen.dev and the flows between them.',
  testing: 'Lint, typecheck, unit tests, build, the scans the stage lists and an LLM review.',
}

export interface ModeOption extends Omit<ModeWords, 'short'> {
  mode: StageMode | null
}

/** The ways in which a stage of this kind can work; none to choose from for most kinds. */
export function modeOptions(of: StageKind): ModeOption[] {
  const modes = MODES_OF[of]
  if (!modes) return []
  return [
    { mode: null, label: 'Standard', note: USUAL[of] ?? 'The kind’s usual work.' },
    ...modes.map(mode => ({ mode, label: MODE_META[mode].label, note: MODE_META[mode].note })),
  ]
}

export interface GateWords {
  /** In lists. */
  pill: string
  /** As a choice. */
  option: string
  tone: StatusTone
  icon: KitIcon
}

const gate = (badge: 'approval_gate' | 'auto_continue' | 'pause_on_failure', option?: string): GateWords => {
  const { label, tone, icon } = BADGE_VARIANTS[badge]
  return { pill: label, option: option ?? label, tone, icon }
}

export const GATE_META: Record<GateMode, GateWords> = {
  approval: gate('approval_gate', 'Require approval'),
  auto: gate('auto_continue'),
  pause_on_failure: gate('pause_on_failure'),
}

/** As they are offered. */
export const GATE_ORDER: readonly GateMode[] = ['approval', 'auto', 'pause_on_failure']
export const GATE_IDS: ReadonlySet<string> = new Set(GATE_ORDER)

export const ATTEMPT_OPTIONS = [
  { value: 1, label: 'Don’t retry' },
  { value: 2, label: 'Up to 2 attempts' },
  { value: 3, label: 'Up to 3 attempts' },
] as const

/** Unique enough within one template: the time, and six characters of chance. */
export const freshId = (prefix: string) =>
  `${prefix}_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 8)}`

export const newStageId = () => freshId('stg')

function stageFrom({ note, ...defaults }: StageKindEntry, id: string): TemplateStage {
  return { id, ...defaults, tools: [...defaults.tools], mode: null }
}

/** A new stage with its kind's defaults. */
export const stageOfKind = (of: StageKind) =>
  stageFrom(STAGE_KINDS.find(entry => entry.kind === of) ?? STAGE_KINDS[0]!, newStageId())

/** Stands in where the workspace's templates can't be had. */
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
  stages: STAGE_KINDS.map(entry => stageFrom(entry, entry.kind)),
  usage: { projectCount: 0, projects: [] },
  version: 0,
  createdAt: '',
  updatedAt: '',
  updatedBy: null,
}
