// The documents of a stage: as files in the checkout, and as artifacts in the pipeline service.

import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { redact } from '../../core/process'
import { createArtifact, createArtifactVersion } from '../../session'
import type { Artifact, Run } from '../../session/records'
import type { StageRecord } from './stage-record'

/** Of the text as the service keeps it, so that it compares with an artifact's checksum. */
export const digestOf = (text: string): string => createHash('sha256').update(redact(text)).digest('hex')

/** Taken right before an agent's turn, it tells whether the turn has written the file. */
export const stampOf = (path: string): Promise<string | null> =>
  stat(path, { bigint: true }).then(
    ({ ino, size, mtimeNs, ctimeNs }) => [ino, size, mtimeNs, ctimeNs].join(),
    () => null,
  )

export interface Upload {
  file: string
  content: string
  note: string
  /** Null: made by hand. */
  run: Run | null
}

/** The first becomes an artifact, each later one a version of it. */
export async function upload(
  { project, stage }: StageRecord,
  artifact: Artifact | null,
  { file, content, note, run }: Upload,
): Promise<Artifact> {
  const producedByRunId = run?.id ?? null
  const saved = artifact
    ? await createArtifactVersion(artifact.id, { producedByRunId, content, note })
    : await createArtifact(project.id, {
        stageNumber: stage.number,
        fileName: file,
        contentType: 'text/markdown',
        producedByRunId,
        content,
      })
  if (!saved.ok) throw new Error(`Couldn’t upload ${file}: ${saved.error.message}`)
  return saved.data
}

/** In place of its old copy. */
export const withArtifact = (artifacts: readonly Artifact[], artifact: Artifact): Artifact[] => [
  ...artifacts.filter(({ id }) => id !== artifact.id),
  artifact,
]

/** Of those that were not replaced by another file; the newest first. */
export const current = (artifacts: readonly Artifact[], stageNumber: number | undefined): Artifact[] =>
  artifacts
    .filter(artifact => artifact.stageNumber === stageNumber && artifact.approval !== 'superseded')
    .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))
