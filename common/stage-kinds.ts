// The kinds of stages, and what is true of each: main process, screens and services decide by it alike. What a kind
// does in its own way is its own business; what others have to ask for stands in its row.

import { pad2 } from './texts'

/**
 * In the order of the standard pipeline. A stage whose record doesn't say its kind has the one in the place of its
 * number, so they keep their places.
 */
export const STAGE_KINDS = [
  'premise',
  'features',
  'visual_identity',
  'screen_flow',
  'phase_breakdown',
  'implementation',
  'testing',
  'deploy_test',
  'validation',
  'deploy_production',
] as const
export type StageKind = (typeof STAGE_KINDS)[number]

/** The special ways in which some kinds may work. */
export const STAGE_MODES = ['landing', 'brand_kit', 'single_page', 'import', 'quick'] as const
export type StageMode = (typeof STAGE_MODES)[number]

/** What lets a finished stage pass. */
export const GATE_MODES = ['approval', 'auto', 'pause_on_failure'] as const
export type GateMode = (typeof GATE_MODES)[number]

/** What isn't so for a kind is left out of its row. */
interface StageTraits {
  /** What a new stage of this kind has, in the standard pipeline too. */
  usual: { name: string; artifactName: string; tools: readonly string[]; gate: GateMode; maxAttempts: number }
  /** Without one, it works in the usual way. */
  modes: readonly StageMode[]
  makes: 'documents' | 'code' | 'findings' | 'deployment'
  /** Which phase of a loop it belongs to, unless somebody arranges it otherwise. */
  phase: 'Plan' | 'Design' | 'Build' | 'Test' | 'Deploy'
  /** Later iterations keep its documents, unless a loop says otherwise. */
  isForFirstIteration?: true
  /**
   * A person's approval of the stage before it queues its run. All others are then begun by their driver or by a person, and
   * queued only when that stage passes by itself.
   */
  followsApproval?: true
  /** An approval may come with a note, which is kept. */
  keepsNote?: true
  /** What failed is mended and tried again right there: no earlier stage gets the work back. */
  keepsFailures?: true
  /** When one of its tools is away it finds another way, or says itself what it needs. */
  worksWithoutTools?: true
  /** Logins and addresses may be on its screen: support takes no picture of it. */
  showsSecrets?: true
}

const APPROVED = { gate: 'approval', maxAttempts: 1 } as const
const HOSTING = ['docker', 'nginx_proxy_manager', 'cloudflare'] as const

const TRAITS = {
  premise: {
    usual: { name: 'Premise / Need', artifactName: 'SPEC.md', tools: ['claude_code', 'vask'], ...APPROVED },
    modes: ['landing'],
    makes: 'documents',
    phase: 'Plan',
    isForFirstIteration: true,
  },
  features: {
    usual: { name: 'Features', artifactName: 'PRODUCT.md', tools: ['claude_code'], ...APPROVED },
    modes: [],
    makes: 'documents',
    phase: 'Plan',
  },
  visual_identity: {
    usual: { name: 'Visual identity', artifactName: 'styleguide.md', tools: ['chatgpt'], ...APPROVED },
    modes: ['brand_kit'],
    makes: 'documents',
    phase: 'Design',
    isForFirstIteration: true,
    worksWithoutTools: true,
  },
  screen_flow: {
    usual: { name: 'Screen flow', artifactName: 'design.pen', tools: ['pen_dev'], ...APPROVED },
    modes: ['single_page', 'import'],
    makes: 'documents',
    phase: 'Design',
    isForFirstIteration: true,
    worksWithoutTools: true,
  },
  phase_breakdown: {
    usual: {
      name: 'Phase breakdown',
      artifactName: 'Build-plan.md',
      tools: ['plovin_platform'],
      ...APPROVED,
    },
    modes: [],
    makes: 'documents',
    phase: 'Build',
    keepsNote: true,
  },
  implementation: {
    usual: {
      name: 'Implementation',
      artifactName: 'Pull requests',
      tools: ['claude_code', 'vask'],
      ...APPROVED,
    },
    modes: [],
    makes: 'code',
    phase: 'Build',
    keepsNote: true,
  },
  testing: {
    usual: {
      name: 'Testing',
      artifactName: 'Build-result.md',
      tools: ['lint_typecheck', 'semgrep', 'sonarqube', 'playwright'],
      gate: 'pause_on_failure',
      maxAttempts: 2,
    },
    modes: ['quick'],
    makes: 'findings',
    phase: 'Test',
    followsApproval: true,
    keepsNote: true,
  },
  deploy_test: {
    usual: {
      name: 'Deploy to test environment',
      artifactName: 'Test URL',
      tools: HOSTING,
      gate: 'auto',
      maxAttempts: 1,
    },
    modes: [],
    makes: 'deployment',
    phase: 'Deploy',
    followsApproval: true,
    keepsNote: true,
    showsSecrets: true,
  },
  validation: {
    usual: {
      name: 'Automated validation',
      artifactName: 'Validation-report.md',
      tools: ['playwright', 'claude_code'],
      ...APPROVED,
    },
    modes: [],
    makes: 'findings',
    phase: 'Deploy',
    keepsNote: true,
    keepsFailures: true,
    showsSecrets: true,
  },
  deploy_production: {
    usual: { name: 'Deploy to production', artifactName: 'Production URL', tools: HOSTING, ...APPROVED },
    modes: [],
    makes: 'deployment',
    phase: 'Deploy',
    keepsFailures: true,
    showsSecrets: true,
  },
} as const satisfies Record<StageKind, StageTraits>

/** The kinds that make this, for tables that need a row for each of them. */
export type KindsThatMake<What extends StageTraits['makes']> = {
  [Kind in StageKind]: (typeof TRAITS)[Kind]['makes'] extends What ? Kind : never
}[StageKind]

/** Undefined for no kind, and for one that only a newer version knows. */
export const traitsOf = (kind: StageKind | null | undefined): StageTraits | undefined =>
  kind ? TRAITS[kind] : undefined

export const makes = (kind: StageKind | null | undefined, ...what: StageTraits['makes'][]): boolean =>
  what.some(each => each === traitsOf(kind)?.makes)

/** A new one, with what its kind usually has. */
export function usualStage(kind: StageKind, id: string = kind) {
  const { name, artifactName, tools, gate, maxAttempts } = TRAITS[kind].usual
  return { id, kind, name, artifactName, tools: [...tools], gate, maxAttempts, mode: null }
}

/** The stages that the pipeline of a new workspace has. */
export const standardPipeline = () => STAGE_KINDS.map(kind => usualStage(kind))

/** What tells of which kind a stage is. */
interface Kinded {
  number: number
  kind?: StageKind | null
}

export const kindOf = ({ kind, number }: Kinded): StageKind | null => kind || STAGE_KINDS[number - 1] || null

export const stageOfKind = <S extends Kinded>(stages: readonly S[], kind: StageKind): S | null =>
  stages.find(stage => kindOf(stage) === kind) ?? null

/** "stage 06": by the project's own count, which leaves out what its template lacks. Without such a stage, by the usual one. */
export const stageCalled = (stages: readonly Kinded[], kind: StageKind): string =>
  `stage ${pad2(stageOfKind(stages, kind)?.number ?? STAGE_KINDS.indexOf(kind) + 1)}`

/**
 * Whether an AI teammate owns a stage. What they own is kept as numbers, and each means the kind that has it in the
 * standard pipeline: templates number their stages freely.
 */
export const ownsStage = (owns: 'all' | readonly number[], stage: Kinded): boolean =>
  owns === 'all' || owns.some(number => STAGE_KINDS[number - 1] === kindOf(stage))
