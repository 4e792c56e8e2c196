// Puts the pipeline's documents into the folder in which a teammate works, and publishes those that it has changed. Nothing else leaves the
// folder.

import { createHash } from 'node:crypto'
import { lstat, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { kindOf } from '../../../common/stage-kinds'
import { uncapitalized } from '../../../common/texts'
import { whyHeld } from '../../../common/whose-turn'
import { retry } from '../../core/retry'
import { placeInside, readBytesInside, readInside } from '../../git'
import { reloadStage } from '../../pipeline'
import {
  createArtifactVersion,
  getArtifactContent,
  getArtifactContentTagged,
  getProject,
  idempotent,
  mayHaveArrived,
} from '../../session'
import type { Artifact } from '../../session/records'

const SPECS = '.vask/specs'
/** Where the documents may be. The repository's top folder is the last, since it may have another file of the same name. */
const FOLDERS = [SPECS, '.vask', '.vask/build', '']
const LARGEST_BYTES = 512 * 1024

/** A document in the teammate's folder, as it was at the beginning. */
interface TalkDocument {
  artifact: Artifact
  /** Its path in the folder. */
  path: string
  text: string
}

/** The document's path in the folder. Upper and lower case make no difference. Null: there is no such file. */
async function findArtifactFile(folder: string, fileName: string): Promise<string | null> {
  for (const place of FOLDERS) {
    const names = await readdir(join(folder, place)).catch((): string[] => [])
    const found = names.includes(fileName)
      ? fileName
      : names.find(name => name.toLowerCase() === fileName.toLowerCase())
    if (found) return place ? `${place}/${found}` : found
  }
  return null
}

/** Puts all text documents into the folder. If two have the same name, that of the teammate's own stage counts. */
export async function layOutDocuments(
  folder: string,
  artifacts: readonly Artifact[],
  stageNumber: number,
): Promise<TalkDocument[]> {
  const rankOf = (artifact: Artifact) => Number(artifact.stageNumber === stageNumber)
  const texts = artifacts
    .filter(
      ({ approval, contentType, sizeBytes, fileName }) =>
        approval !== 'superseded' &&
        contentType.startsWith('text/') &&
        sizeBytes <= LARGEST_BYTES &&
        !/[\\/]/.test(fileName),
    )
    .sort((one, other) => rankOf(other) - rankOf(one))

  const places = new Map<string, { artifact: Artifact; path: string }>()
  for (const artifact of texts) {
    const path = (await findArtifactFile(folder, artifact.fileName)) ?? `${SPECS}/${artifact.fileName}`
    const key = path.toLowerCase()
    if (!places.has(key)) places.set(key, { artifact, path })
  }

  const documents = await Promise.all(
    [...places.values()].map(({ artifact, path }) =>
      layOutDocument(folder, artifact, path).catch(() => null),
    ),
  )
  return documents.filter(document => document !== null)
}

/** Puts one document into the folder, if its present version isn't there already. Null: it can't be read, or a link is in its place. */
async function layOutDocument(
  folder: string,
  artifact: Artifact,
  path: string,
): Promise<TalkDocument | null> {
  const existing = await readBytesInside(folder, path)
  if (existing && createHash('sha256').update(existing).digest('hex') === artifact.checksum) {
    return { artifact, path, text: existing.toString('utf8') }
  }
  const current = await getArtifactContent(artifact.id)
  if (!current.ok) return null
  const file = await placeInside({ dir: folder, display: 'the copy' }, path)
  if ((await lstat(file).catch(() => null))?.isSymbolicLink()) return null
  await writeFile(file, current.data)
  return { artifact, path, text: current.data }
}

export interface Edits {
  /** The new versions, as "SPEC.md v4". */
  published: string[]
  /** Documents that couldn't be published, as "SPEC.md (somebody changed it meanwhile)". */
  refused: string[]
}

/** Publishes the documents that the teammate has changed. `name` is the teammate's. */
export async function publishTalkEdits(
  folder: string,
  documents: readonly TalkDocument[],
  { projectId, runId, name }: { projectId: string; runId: string | null; name: string },
): Promise<Edits> {
  const edits: Edits = { published: [], refused: [] }
  const changed: (TalkDocument & { edited: string })[] = []
  for (const document of documents) {
    const edited = await readInside(folder, document.path).catch(() => null)
    if (edited?.trim() && edited !== document.text) changed.push({ ...document, edited })
  }
  if (!changed.length) return edits

  const project = await getProject(projectId)
  const stages = project.ok ? project.data.stages : []
  for (const { artifact, text, edited } of changed) {
    const { id, fileName, stageNumber } = artifact
    const stage = stages.find(({ number }) => number === stageNumber)
    const refuse = (why: string) => edits.refused.push(`${fileName} (${why.replace(/\.$/, '')})`)
    // The stage's own agent is writing the document, or will go on with it after an answer.
    const heldReason = stage && whyHeld(stage)
    if (heldReason) {
      refuse(uncapitalized(heldReason))
      continue
    }

    const current = await getArtifactContentTagged(id)
    if (current.ok && current.data.content === edited) continue
    if (current.ok && current.data.content !== text) {
      refuse('somebody changed it meanwhile')
      continue
    }

    const version = { producedByRunId: runId, content: edited, note: `Talk · ${name}` }
    const saved = current.ok ? await createVersion(id, version, current.data.etag) : current
    if (saved.ok) edits.published.push(`${fileName} v${saved.data.currentVersion}`)
    else refuse(saved.error.code === 'conflict' ? 'somebody changed it meanwhile' : saved.error.message)
    // The stage still knows the earlier version.
    const kind = stage && kindOf(stage)
    if (saved.ok && kind) await reloadStage(kind, projectId)
  }
  return edits
}

const MOST_ATTEMPTS = 3
const PAUSE_MS = 2000

/**
 * Saves a new version. If only the service's answer was lost, the next attempt gets it again: otherwise the user would read that it wasn't
 * saved, and the folder with the text would be gone.
 */
function createVersion(
  id: string,
  version: Parameters<typeof createArtifactVersion>[1],
  ifMatch: string | null,
): ReturnType<typeof createArtifactVersion> {
  const key = idempotent()
  return retry(() => createArtifactVersion(id, version, { ifMatch, key }), {
    afterAnswer: (made, tries) =>
      !made.ok && mayHaveArrived(made.error) && tries < MOST_ATTEMPTS ? PAUSE_MS : null,
  })
}
