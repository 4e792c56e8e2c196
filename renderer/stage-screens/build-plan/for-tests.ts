/** What stage 05 shows of itself, for the tests of its screen. */
import type {
  CuratedPhase,
  CuratedPlan,
  ScopeFeature,
  Stage05View,
} from '../../../main/stages/build/plan/records'
import { artifactOf, runOf, stageOf, unwritten } from '../for-tests'

/**
 * Builders with defaults for features, phases, plans and the whole view, which a test overrides
 * through the last argument. They build on each other: phasesOf numbers the phases and lays them
 * end to end, planOf adds up their weeks, and planned puts such a plan into view05. Overrides are
 * spread one level deep, so a plan passed to planned replaces the whole sample plan.
 */
export const scopeFeature = (name: string, more: Partial<ScopeFeature> = {}): ScopeFeature => ({
  id: name.toLowerCase().replaceAll(/\W+/g, '-'),
  name,
  description: null,
  priority: 'Must',
  effort: 'M',
  ...more,
})

/** Each phase begins when the one before it ends. */
export function phasesOf(...phases: (Partial<CuratedPhase> & { name: string })[]): CuratedPhase[] {
  // Weeks count from 1. Phases of 3, 4 and 1 weeks begin in weeks 1, 4 and 8.
  let startWeek = 1
  return phases.map((phase, index) => {
    // The order matters: the given phase may override the defaults above it, even the number, but
    // startWeek comes after it and is always the computed one.
    const whole = {
      number: index + 1,
      goal: null,
      weeks: 2,
      features: [],
      exitCriteria: [],
      risks: [],
      edited: false,
      ...phase,
      startWeek,
    }
    // Adds the merged length, so a phase given without weeks counts with the default of 2.
    startWeek += whole.weeks
    return whole
  })
}

/**
 * The total follows from the phases, 3 + 4 + 1 = 8 for the sample plan, unless the overrides bring
 * their own.
 */
export const planOf = (phases: CuratedPhase[], more: Partial<CuratedPlan> = {}): CuratedPlan => ({
  summary: null,
  team: null,
  checkpoints: null,
  stack: [],
  phases,
  assumptions: [],
  unplanned: [],
  weeks: phases.reduce((sum, { weeks }) => sum + weeks, 0),
  ...more,
})

/**
 * The state before any plan: approved inputs, but no plan, no preview and no Build-plan.md. The
 * fields here come after those of unwritten(5) and replace them where both have one.
 */
export const view05 = (more: Partial<Stage05View> = {}): Stage05View => ({
  ...unwritten(5),
  pendingStage: null,
  approves: { what: 'The build plan', mark: 'plan-1' },
  activity: [],
  product: artifactOf('PRODUCT.md', 2, { approval: 'approved' }),
  featuresDoc: 'PRODUCT.md',
  design: artifactOf('DESIGN.md', 1, { approval: 'approved' }),
  spec: null,
  features: [],
  plan: null,
  begun: [],
  buildPlan: null,
  preview: null,
  unsaved: false,
  ...more,
})

/**
 * The IDs come from the names, "Wake-up call" giving 'wake-up-call', and the phases in planned
 * refer to features by these IDs. Renaming a feature here means changing its ID there.
 */
const FEATURES = [
  scopeFeature('Storm outlook', { description: 'Surge and tide in one curve, until tomorrow morning' }),
  scopeFeature('Level chart', { effort: 'L' }),
  scopeFeature('Harbour limits', { effort: 'S' }),
  scopeFeature('Duty rota', { priority: 'Should' }),
  scopeFeature('Wake-up call', { description: 'Rings until somebody answers', effort: 'XL' }),
  scopeFeature('Text message fallback', { priority: 'Could', effort: null }),
  scopeFeature('Report', { priority: 'Could', effort: 'S' }),
]

/** A plan in review: three phases, an assumption that nobody has confirmed. */
export function planned(more: Partial<Stage05View> = {}): Stage05View {
  // The same run serves as the latest one and as the only entry of the list, so the two can’t
  // disagree.
  const run = runOf(2, { status: 'needs_review' })
  return view05({
    stage: stageOf(5, { status: 'needs_review' }),
    phase: 'review',
    run,
    runs: [run],
    features: FEATURES,
    plan: planOf(
      phasesOf(
        {
          name: 'See the water',
          goal: 'The duty officer reads tonight’s level without calling anybody.',
          weeks: 3,
          features: ['storm-outlook', 'level-chart', 'harbour-limits'],
          exitCriteria: ['Both forecasts in one curve', 'Loads in two seconds on a phone'],
          risks: ['The storm office changes its format without notice'],
        },
        {
          name: 'Wake somebody',
          weeks: 4,
          features: ['duty-rota', 'wake-up-call'],
          exitCriteria: ['A call six hours before the peak'],
          edited: true,
        },
        { name: 'Show how it went', weeks: 1, features: ['report'] },
      ),
      {
        team: '2 developers',
        checkpoints: 'Every second Friday',
        stack: ['React', 'Node.js', 'PostgreSQL'],
        assumptions: [
          { id: 'a1', text: 'The harbours keep their own phone numbers.', confirmed: false },
          { id: 'a2', text: 'One tide table is enough for all three harbours.', confirmed: true },
        ],
      },
    ),
    buildPlan: artifactOf('Build-plan.md', 3),
    preview: '# Build plan\n\n## Phase 1 · See the water\n\nThree weeks.\n',
    costUsd: 0.84,
    ...more,
  })
}
