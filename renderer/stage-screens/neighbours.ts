/** The other stages of a project that a stage’s screen speaks of. */
import { kindOf, stageOfKind } from '../../common/stage-kinds'
import type { Stage, StageKind } from '../../main/session/records'

type Stages = readonly Stage[]

/** The number of the stage of that kind, when it comes later. */
export function stageAfter(stages: Stages, { number }: Stage, kind: StageKind): number | null {
  const found = stageOfKind(stages, kind)
  return found && found.number > number ? found.number : null
}

/** Whose result each kind works from, the nearest first. */
const WORKS_FROM: Partial<Record<StageKind, StageKind[]>> = {
  visual_identity: ['features', 'premise'],
  screen_flow: ['visual_identity', 'features', 'premise'],
  phase_breakdown: ['screen_flow', 'visual_identity', 'features', 'premise'],
  implementation: ['phase_breakdown'],
  testing: ['implementation'],
  deploy_test: ['testing'],
}
/** These work from whatever came right before, when the stage that they expect isn’t there. */
const TAKES_ANY: ReadonlySet<unknown> = new Set(['implementation', 'testing', 'deploy_test'])

export function upstreamOf(stages: Stages, stage: Stage): Stage | null {
  const kind = kindOf(stage)
  const found = (kind ? (WORKS_FROM[kind] ?? []) : [])
    .map(wanted => stageOfKind(stages, wanted))
    .find(each => each && each.number < stage.number)
  if (found) return found
  return (TAKES_ANY.has(kind) && stages.find(({ number }) => number === stage.number - 1)) || null
}

/** The later kinds whose scope the features set, as the sentences on the features’ screen name them. */
const SCOPED: Partial<Record<StageKind, string>> = {
  visual_identity: 'visual identity',
  screen_flow: 'screen flow',
  phase_breakdown: 'the build plan',
}

export const scopeOf = (stages: Stages, stage: Stage): string[] =>
  stages
    .filter(({ number }) => number > stage.number)
    .toSorted((a, b) => a.number - b.number)
    .flatMap(later => SCOPED[kindOf(later)!] ?? [])
