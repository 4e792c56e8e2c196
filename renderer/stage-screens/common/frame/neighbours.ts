/** The stage whose screen is open, and the others of its project that the screen speaks of. */
import { createContext, useContext } from 'react'
import { stageAfter as nextStage } from '../../../../common/iterations'
import { kindOf, stageOfKind } from '../../../../common/stage-kinds'
import type { Stage, StageKind } from '../../../../main/session/records'

type Stages = readonly Stage[]

export interface Neighbours {
  /** The stage whose screen is open, as the project's pipeline has it. */
  stage: Stage
  /** The stage where the work goes on after this one. */
  next: Stage | null
  /** The stage whose result this one works from. */
  upstream: Stage | null
  /** The number of the premise stage. */
  premise: number | null
  /** The numbers of the testing stage and of the one that deploys to test, when they come later. */
  testing: number | null
  deployTest: number | null
  /** The later stages whose scope the features set, in words, as "screen flow". */
  scope: readonly string[]
}

export const neighboursOf = (stages: Stages, stage: Stage): Neighbours => ({
  stage,
  next: nextStage(stages, stage.number),
  upstream: upstreamOf(stages, stage),
  premise: stageOfKind(stages, 'premise')?.number ?? null,
  testing: laterNumberOf(stages, stage, 'testing'),
  deployTest: laterNumberOf(stages, stage, 'deploy_test'),
  scope: scopeOf(stages, stage),
})

/** Null until the pipeline is known. */
export const OpenStageContext = createContext<Neighbours | null>(null)

export const useNeighbours = () => useContext(OpenStageContext)!

function laterNumberOf(stages: Stages, { number }: Stage, kind: StageKind): number | null {
  const stage = stageOfKind(stages, kind)
  return stage && stage.number > number ? stage.number : null
}

/** The kinds whose results each kind can work from. The first one that the pipeline has is taken. */
const WORKS_FROM: Partial<Record<StageKind, StageKind[]>> = {
  visual_identity: ['features', 'premise'],
  screen_flow: ['visual_identity', 'features', 'premise'],
  phase_breakdown: ['screen_flow', 'visual_identity', 'features', 'premise'],
  implementation: ['phase_breakdown'],
  testing: ['implementation'],
  deploy_test: ['testing'],
}

/** These work from whatever stage comes right before them, when the pipeline lacks the one that they expect. */
const WORKS_FROM_ANY: ReadonlySet<unknown> = new Set(['implementation', 'testing', 'deploy_test'])

export function upstreamOf(stages: Stages, stage: Stage): Stage | null {
  const kind = kindOf(stage)
  const expectedKinds = (kind && WORKS_FROM[kind]) || []
  const expected = expectedKinds
    .map(expectedKind => stageOfKind(stages, expectedKind))
    .find(candidate => candidate && candidate.number < stage.number)
  if (expected) return expected
  if (!WORKS_FROM_ANY.has(kind)) return null
  return stages.find(({ number }) => number === stage.number - 1) ?? null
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
