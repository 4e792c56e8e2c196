// The documents of a stage, as artifacts in the pipeline service. Its files in the repository are git's: `commitFiles` and
// `readStageFile`.

import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { redact, redactedInTurns } from '../../core/process'
import type { StageFile } from '../../git'
import { createArtifact, createArtifactVersion, getArtifactContent, uploadBlob } from '../../session'
import type { Artifact, Run } from '../../session/records'
import type { StageRecord } from './record'

/** The digest of a text as the service keeps it, so that it compares with an artifact's checksum. */
export const digestOf = (content: string | Uint8Array): string =>
  createHash('sha256')
    .update(typeof content === 'string' ? redact(content) : content)
    .digest('hex')

/** The same for a text that may have many megabytes, while everything else goes on. */
export async function digestOfLong(content: string | Uint8Array): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of redactedInTurns(content)) hash.update(piece)
  return hash.digest('hex')
}

/** Taken right before an agent's turn, it tells whether the turn has written the file. */
export const stampOf = (path: string): Promise<string | null> =>
  stat(path, { bigint: true }).then(
    ({ ino, size, mtimeNs, ctimeNs }) => [ino, size, mtimeNs, ctimeNs].join(),
    () => null,
  )

interface Upload {
  file: string
  content: string | Uint8Array
  /** The content is too long to go as a text. */
  isLong?: boolean
  /** "text/markdown" when left out. */
  type?: string
  note: string
  /** Null: made by hand. */
  run: Run | null
}

/** The first becomes an artifact, each later one a version of it. */
export async function upload(
  { project, stage }: StageRecord,
  artifact: Artifact | null,
  { file, content, isLong = false, type = 'text/markdown', note, run }: Upload,
): Promise<Artifact> {
  const refused = (error: { message: string }) => new Error(`Couldn’t upload ${file}: ${error.message}`)
  let stored: { content: string } | { blobId: string }
  if (typeof content === 'string' && !isLong) {
    stored = { content }
  } else {
    const blob = await uploadBlob(file, type, content)
    if (!blob.ok) throw refused(blob.error)
    stored = { blobId: blob.data }
  }
  const producedByRunId = run?.id ?? null
  const saved = artifact
    ? await createArtifactVersion(artifact.id, { producedByRunId, note, ...stored })
    : await createArtifact(project.id, {
        stageNumber: stage.number,
        fileName: file,
        contentType: type,
        producedByRunId,
        ...stored,
      })
  if (!saved.ok) throw refused(saved.error)
  return saved.data
}

export interface DocumentText {
  name: string
  version: number
  content: string
}

/** An artifact's newest version. Throws with a sentence for people. */
export async function readDocument(artifact: Artifact): Promise<DocumentText>
export async function readDocument(artifact: Artifact | null): Promise<DocumentText | null>
export async function readDocument(artifact: Artifact | null): Promise<DocumentText | null> {
  if (!artifact) return null
  const { id, fileName: name, currentVersion: version } = artifact
  const content = await getArtifactContent(id)
  if (!content.ok) throw new Error(`Couldn’t read ${name}: ${content.error.message}`)
  return { name, version, content: content.data }
}

/** The same as a file of the repository. */
export async function fileOf(
  path: string,
  { id }: Pick<Artifact, 'id'>,
): Promise<StageFile & { content: string }> {
  const content = await getArtifactContent(id)
  if (!content.ok) throw new Error(content.error.message)
  return { path, content: content.data }
}

/**
 * Whether an artifact's content is this text of the repository: it has marks in place of secrets, which may be closed here.
 * The repository keeps its own text then.
 */
export function isCopy(content: string, text: string): boolean {
  const [first = '', ...others] = content.split(/\[redacted [^\]\n]+\]/)
  const last = others.pop()
  if (last === undefined) return content === text
  let at = text.startsWith(first) ? first.length : -1
  for (const piece of others) {
    const found = at < 0 ? -1 : text.indexOf(piece, at)
    at = found < 0 ? -1 : found + piece.length
  }
  return at >= 0 && text.length - last.length >= at && text.endsWith(last)
}

/** In place of its old copy. */
export const withArtifact = (artifacts: readonly Artifact[], artifact: Artifact): Artifact[] => [
  ...artifacts.filter(({ id }) => id !== artifact.id),
  artifact,
]

/** The artifacts that no other file has replaced; the newest first. */
export const current = (artifacts: readonly Artifact[], stageNumber: number | undefined): Artifact[] =>
  artifacts
    .filter(artifact => artifact.stageNumber === stageNumber && artifact.approval !== 'superseded')
    .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))
