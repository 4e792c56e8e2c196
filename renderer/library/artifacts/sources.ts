/** What the rows tell besides the artifacts themselves: who made them, and the pull requests of the build. */
import { stageOfKind } from '../../../common/stage-kinds'
import type { Artifact, Project, Run, Stage } from '../../../main/session/records'
import type { PhaseView } from '../../../main/stages/build/phases/records'
import { type Producers, producerFromRun } from '../../projects/pipeline/artifacts/rows'
import { useApi } from '../../ui/data'
import { useGlance } from '../glance'

/** Asked for anew only when there is another version somewhere. */
export function useProducers(
  projectId: string,
  stages: readonly Stage[],
  artifacts: readonly Artifact[],
): Producers {
  const wanted = artifacts.filter(({ stageNumber, fileName }) =>
    producerFromRun(
      stages.find(({ number }) => number === stageNumber),
      fileName,
    ),
  )
  const { data, error } = useApi(
    'pipeline.artifactProducers',
    wanted.length > 0 &&
      (() =>
        window.plovin!.pipeline.artifactProducers(
          projectId,
          wanted.map(({ id }) => id),
        )),
    [projectId],
    { asOf: wanted.map(({ id, currentVersion }) => `${id}:${currentVersion}`).join() },
  )
  return data ?? (wanted.length && error === null ? null : {})
}

export type BuildRun = Pick<Run, 'number' | 'durationMs' | 'status'>

interface Build {
  phases: PhaseView[]
  run: BuildRun | null
}

/** The pull requests of iterations that are over. */
export function useEarlierPhases({ id, pipelineKind, iteration }: Project): readonly PhaseView[] {
  const { data } = useApi(
    'stage06.earlier',
    pipelineKind === 'loop' && iteration > 1 && (() => window.plovin!.stage06.earlier(id)),
    [id, iteration],
  )
  return data ?? NONE
}

const NONE: PhaseView[] = []

export function useImplementation({ id, stages, lastActivity }: Project) {
  const stage = stageOfKind(stages, 'implementation')
  const begun = stage != null && stage.status !== 'not_started'
  const { data, loading } = useGlance('stage06.phases', () => window.plovin!.stage06, {
    look: ({ phases, run }): Build => ({
      phases,
      run: run && { number: run.number, durationMs: run.durationMs, status: run.status },
    }),
    projectId: begun ? id : null,
    asOf: lastActivity,
  })
  return { stageNumber: stage?.number ?? 0, state: data, ready: !loading }
}
