/** The stage whose screen is open, and the others of its project that the screen speaks of. */
import { createContext, useContext } from 'react'
import { stageAfter as comesAfter } from '../../../../common/iterations'
import { kindOf, stageOfKind } from '../../../../common/stage-kinds'
import type { Stage, StageKind } from '../../../../main/session/records'

type Stages = readonly Stage[]

export interface Neighbours {
  /** As the project's pipeline shows it. */
  stage: Stage
  /** Where the work goes on. */
  next: Stage | null
  /** Whose result the stage works from. */
  upstream: Stage | null
  /** The number of the premise stage. */
  premise: number | null
  /** The numbers of the testing stage and of the one that deploys to test, when they come later. */
  testing: number | null
  deployTest: number | null
  /** What the features of the stage decide about, in words. */
  scope: readonly string[]
}

export const neighboursOf = (stages: Stages, stage: Stage): Neighbours => ({
  stage,
  next: comesAfter(stages, stage.number),
  upstream: upstreamOf(stages, stage),
  premise: stageOfKind(stages, 'premise')?.number ?? null,
  testing: laterOf(stages, stage, 'testing'),
  deployTest: laterOf(stages, stage, 'deploy_test'),
  scope: scopeOf(stages, stage),
})

/** Null until the pipeline is known. */
export const OpenStageContext = createContext<Neighbours | null>(null)

export const useNeighbours = () => useContext(OpenStageContext)!

function laterOf(stages: Stages, { number }: Stage, kind: StageKind): number | null {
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
