/** What each stage has handed over, in one line a stage. */
import { shownStatus } from '../../../../common/whose-turn'
import type { Artifact, Stage } from '../../../../main/session/records'
import { statusOf } from '../artifacts/rows'

export interface RailArtifactRow {
  stage: number
  files: string
  status: 'Approved' | 'Needs review' | 'Generating'
}

export function railArtifacts(stages: readonly Stage[], artifacts: readonly Artifact[]): RailArtifactRow[] {
  const current = artifacts.filter(({ approval }) => approval !== 'superseded')
  const numbers = new Set(current.map(({ stageNumber }) => stageNumber))
  const produced = [...numbers].map((number): RailArtifactRow => {
    const own = current.filter(({ stageNumber }) => stageNumber === number)
    const stage = stages.find(each => each.number === number)
    const approved = own.every(artifact => statusOf(artifact, stage) === 'approved')
    return {
      stage: number,
      files: own.map(({ fileName }) => fileName).join(' · '),
      status: approved ? 'Approved' : 'Needs review',
    }
  })
  const generating = stages
    .filter(stage => shownStatus(stage) === 'running' && stage.artifactName && !numbers.has(stage.number))
    .map(
      ({ number, artifactName }): RailArtifactRow => ({
        stage: number,
        files: artifactName,
        status: 'Generating',
      }),
    )
  return [...produced, ...generating].sort((a, b) => a.stage - b.stage)
}
