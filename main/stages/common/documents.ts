// The documents of a stage as the pipeline service keeps them: as artifacts with versions. The same documents are also files
// in the repository, and those belong to git (`commitFiles`, `readStageFile`).

import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { redact, redactedInTurns } from '../../core/process'
import type { StageFile } from '../../git'
import { createArtifact, createArtifactVersion, getArtifactContent, uploadBlob } from '../../session'
import type { Artifact, Run } from '../../session/records'
import type { StageRecord } from './record'

/** The digest of a text with its secrets hidden, as the service keeps it. It can be compared with an artifact's checksum. */
export const digestOf = (content: string | Uint8Array): string =>
  createHash('sha256')
    .update(typeof content === 'string' ? redact(content) : content)
    .digest('hex')

/** As `digestOf`, for content of many megabytes: it is worked through piece by piece, so that everything else goes on. */
export async function digestOfLong(content: string | Uint8Array): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of redactedInTurns(content)) hash.update(piece)
  return hash.digest('hex')
}

/**
 * A text that changes whenever the file is written. Compared before and after an agent's turn, it tells whether the
 * agent has written the file. Null: there is no file.
 */
export const stampOf = (path: string): Promise<string | null> =>
  stat(path, { bigint: true }).then(
    ({ ino, size, mtimeNs, ctimeNs }) => [ino, size, mtimeNs, ctimeNs].join(),
    () => null,
  )

interface Upload {
  file: string
  content: string | Uint8Array
  /** The content is too long for a request of its own, and is uploaded as a file first. */
  isLong?: boolean
  /** The media type. Without it: "text/markdown" */
  type?: string
  /** Says in the list of versions what is new: "Run #3" */
  note: string
  /** The run that has made the document. Null: a person has made it by hand. */
  run: Run | null
}

/** Stores a document: as a new version of `artifact`, or as a new artifact when there is none. */
export async function uploadDocument(
  { project, stage }: StageRecord,
  artifact: Artifact | null,
  { file, content, isLong = false, type = 'text/markdown', note, run }: Upload,
): Promise<Artifact> {
  const uploadError = (error: { message: string }) => new Error(`Couldn’t upload ${file}: ${error.message}`)

  let contentFields: { content: string } | { blobId: string }
  if (typeof content === 'string' && !isLong) {
    contentFields = { content }
  } else {
    const blob = await uploadBlob(file, type, content)
    if (!blob.ok) throw uploadError(blob.error)
    contentFields = { blobId: blob.data }
  }

  const producedByRunId = run?.id ?? null
  const savedArtifact = artifact
    ? await createArtifactVersion(artifact.id, { producedByRunId, note, ...contentFields })
    : await createArtifact(project.id, {
        stageNumber: stage.number,
        fileName: file,
        contentType: type,
        producedByRunId,
        ...contentFields,
      })
  if (!savedArtifact.ok) throw uploadError(savedArtifact.error)
  return savedArtifact.data
}

export interface DocumentText {
  name: string
  version: number
  content: string
}

/** Reads the newest version of an artifact. When that fails, the error has a sentence for people. */
export async function readDocument(artifact: Artifact): Promise<DocumentText>
export async function readDocument(artifact: Artifact | null): Promise<DocumentText | null>
export async function readDocument(artifact: Artifact | null): Promise<DocumentText | null> {
  if (!artifact) return null
  const { id, fileName: name, currentVersion: version } = artifact
  const content = await getArtifactContent(id)
  if (!content.ok) throw new Error(`Couldn’t read ${name}: ${content.error.message}`)
  return { name, version, content: content.data }
}

/** Reads the newest version of an artifact, to be written to this path of the repository. */
export async function fileOf(
  path: string,
  { id }: Pick<Artifact, 'id'>,
): Promise<StageFile & { content: string }> {
  const content = await getArtifactContent(id)
  if (!content.ok) throw new Error(content.error.message)
  return { path, content: content.data }
}

/**
 * Whether a text of the repository and the content of an artifact are the same document. The artifact has marks in
 * place of secrets, as "[redacted token]", and any text may stand in their place in the repository.
 */
export function isCopy(content: string, text: string): boolean {
  const [start = '', ...laterPieces] = content.split(/\[redacted [^\]\n]+\]/)
  const end = laterPieces.pop()
  if (end === undefined) return content === text
  if (!text.startsWith(start)) return false

  // All pieces between the marks have to stand in the text, one after the other.
  let position = start.length
  for (const piece of laterPieces) {
    const index = text.indexOf(piece, position)
    if (index < 0) return false
    position = index + piece.length
  }
  return text.length - end.length >= position && text.endsWith(end)
}

/** The list with this artifact in it, which takes the place of its older state. */
export const withArtifact = (artifacts: readonly Artifact[], artifact: Artifact): Artifact[] => [
  ...artifacts.filter(({ id }) => id !== artifact.id),
  artifact,
]

/** The artifacts of a stage that no other file has replaced. The newest comes first. */
export const currentArtifacts = (
  artifacts: readonly Artifact[],
  stageNumber: number | undefined,
): Artifact[] =>
  artifacts
    .filter(artifact => artifact.stageNumber === stageNumber && artifact.approval !== 'superseded')
    .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))
