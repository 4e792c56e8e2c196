/** The rows of the artifacts' table: the stages' files with who made them, and the pull requests of the build. */
import { useMemo } from 'react'
import { stageOfKind } from '../../../common/stage-kinds'
import type { Artifact, Project, Run, Stage } from '../../../main/session/records'
import type { PhaseView } from '../../../main/stages/build/phases/records'
import { buildGroups, type Producers, producerFromRun } from '../../projects/pipeline/artifacts/rows'
import { useToolStatuses } from '../../projects/pipeline/stages/tool-statuses'
import { useApi } from '../../ui/data'
import { useGlance } from '../glance'

export function useArtifactGroups(project: Project, artifacts: readonly Artifact[]) {
  const { stages } = project
  const statuses = useToolStatuses()
  const producers = useProducers(project.id, stages, artifacts)
  const { stageNumber, build, isLoaded } = useImplementation(project)
  const earlierPhases = useEarlierPhases(project)
  const phases = useMemo(() => [...earlierPhases, ...(build?.phases ?? [])], [earlierPhases, build])
  const groups = useMemo(
    () => buildGroups(stages, artifacts, { stageNumber, phases }, producers, statuses),
    [stages, artifacts, stageNumber, phases, producers, statuses],
  )
  return {
    groups,
    /** The newest run of the build. */
    buildRun: build?.run ?? null,
    isLoaded,
  }
}

/**
 * Who has made the files that agents write. Null until that is loaded. It is only asked for again when one of the files has another
 * version.
 */
function useProducers(
  projectId: string,
  stages: readonly Stage[],
  artifacts: readonly Artifact[],
): Producers {
  const filesOfRuns = artifacts.filter(({ stageNumber, fileName }) => {
    const stage = stages.find(({ number }) => number === stageNumber)
    return producerFromRun(stage, fileName)
  })
  const ids = filesOfRuns.map(({ id }) => id)
  const { data, error } = useApi(
    'pipeline.artifactProducers',
    ids.length > 0 && (() => window.plovin!.pipeline.artifactProducers(projectId, ids)),
    [projectId],
    { asOf: filesOfRuns.map(({ id, currentVersion }) => `${id}:${currentVersion}`).join() },
  )
  if (data) return data
  const isLoading = ids.length > 0 && error === null
  return isLoading ? null : {}
}

const NO_PHASES: PhaseView[] = []

/** The build phases of iterations that are over, for their pull requests. */
function useEarlierPhases({ id, pipelineKind, iteration }: Project): readonly PhaseView[] {
  const { data } = useApi(
    'stage06.earlier',
    pipelineKind === 'loop' && iteration > 1 && (() => window.plovin!.stage06.earlier(id)),
    [id, iteration],
  )
  return data ?? NO_PHASES
}

export type BuildRun = Pick<Run, 'number' | 'durationMs' | 'status'>

interface Build {
  phases: PhaseView[]
  run: BuildRun | null
}

/** The build of the current iteration. Nothing is loaded until its stage has begun. */
function useImplementation({ id, stages, lastActivity }: Project) {
  const stage = stageOfKind(stages, 'implementation')
  const hasBegun = stage != null && stage.status !== 'not_started'
  const { data, loading } = useGlance('stage06.phases', () => window.plovin!.stage06, {
    extract: ({ phases, run }): Build => ({
      phases,
      run: run && { number: run.number, durationMs: run.durationMs, status: run.status },
    }),
    projectId: hasBegun ? id : null,
    asOf: lastActivity,
  })
  return { stageNumber: stage?.number ?? 0, build: data, isLoaded: !loading }
}
