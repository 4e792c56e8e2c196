/** The documents that the stage builds from, in one line of its head. */
import type { Artifact, Stage } from '../../../main/session/records'
import { useArtifacts } from '../../ui/data'

type Document = Pick<Artifact, 'stageNumber' | 'fileName' | 'currentVersion' | 'approval'>

/** "Input: Build-plan.md v2 (approved)" */
export function inputLabel(artifacts: readonly Document[], fromStage: number | null): string | null {
  const documents = artifacts
    .filter(({ stageNumber, approval }) => stageNumber === fromStage && approval !== 'superseded')
    .toSorted((a, b) => a.fileName.localeCompare(b.fileName))
  if (!documents.length) return null
  const names = documents.map(({ fileName, currentVersion }) => `${fileName} v${currentVersion}`)
  const areApproved = documents.every(({ approval }) => approval === 'approved')
  return `Input: ${names.join(' · ')} (${areApproved ? 'approved' : 'not approved yet'})`
}

/** The documents are read again whenever `asOf` changes. */
export function useStageInput(
  projectId: string,
  upstream: Pick<Stage, 'number'> | null,
  asOf: string,
): string | null {
  const { data } = useArtifacts(projectId, { asOf })
  return inputLabel(data ?? [], upstream?.number ?? null)
}
