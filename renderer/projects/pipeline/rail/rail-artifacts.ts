/** What each stage has produced or is producing, with one line for each stage. */
import { shownStatus } from '../../../../common/whose-turn'
import type { Artifact, Stage } from '../../../../main/session/records'
import { statusOf } from '../artifacts/rows'

export interface RailArtifactRow {
  stage: number
  files: string
  status: 'Approved' | 'Needs review' | 'Generating'
}

export function railArtifacts(stages: readonly Stage[], artifacts: readonly Artifact[]): RailArtifactRow[] {
  // Superseded artifacts drop out before anything is counted, so a stage that has no others counts
  // as not having produced and can show as generating again.
  const current = artifacts.filter(({ approval }) => approval !== 'superseded')
  const producingNumbers = new Set(current.map(({ stageNumber }) => stageNumber))
  const producedRows = [...producingNumbers].map((stageNumber): RailArtifactRow => {
    const stageArtifacts = current.filter(artifact => artifact.stageNumber === stageNumber)
    const stage = stages.find(({ number }) => number === stageNumber)
    // One artifact that isn't approved holds back the whole line: with two approved out of three,
    // the stage still needs review.
    const isApproved = stageArtifacts.every(artifact => statusOf(artifact, stage) === 'approved')
    return {
      stage: stageNumber,
      files: stageArtifacts.map(({ fileName }) => fileName).join(' · '),
      status: isApproved ? 'Approved' : 'Needs review',
    }
  })

  // Goes by shownStatus and not by the stored status, because a stage stored as running may be
  // waiting for a person, and then nothing is being made.
  const generatingRows = stages
    .filter(({ number, artifactName }) => artifactName && !producingNumbers.has(number))
    .filter(stage => shownStatus(stage) === 'running')
    .map(
      ({ number, artifactName }): RailArtifactRow => ({
        stage: number,
        files: artifactName,
        status: 'Generating',
      }),
    )
  // No stage is in both lists, since the second skips the numbers found in the first. Sorting the
  // new array leaves the caller's arrays as they were.
  return [...producedRows, ...generatingRows].sort((a, b) => a.stage - b.stage)
}
