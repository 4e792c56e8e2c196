// The pipeline's documents in a teammate's copy: laid out as they are now, and published where the turn has changed them. Nothing
// else leaves the copy.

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
/** The repository may have a file of the same name that is none of the pipeline's: its own folder is asked last. */
const FOLDERS = [SPECS, '.vask', '.vask/build', '']
const LONGEST = 512 * 1024

/** A document as the turn began with it. */
interface LaidOut {
  artifact: Artifact
  /** In the copy. */
  path: string
  text: string
}

/** The path within the folder, whatever its letter case; null when there is no such file. */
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

/** Those of the teammate's own stage go first, where two have the same name. */
export async function layOut(
  folder: string,
  artifacts: readonly Artifact[],
  stageNumber: number,
): Promise<LaidOut[]> {
  const isOwn = (artifact: Artifact) => Number(artifact.stageNumber === stageNumber)
  const texts = artifacts
    .filter(
      ({ approval, contentType, sizeBytes, fileName }) =>
        approval !== 'superseded' &&
        contentType.startsWith('text/') &&
        sizeBytes <= LONGEST &&
        !/[\\/]/.test(fileName),
    )
    .sort((a, b) => isOwn(b) - isOwn(a))
  const places = new Map<string, { artifact: Artifact; path: string }>()
  for (const artifact of texts) {
    const path = (await findArtifactFile(folder, artifact.fileName)) ?? `${SPECS}/${artifact.fileName}`
    const key = path.toLowerCase()
    if (!places.has(key)) places.set(key, { artifact, path })
  }
  const laid = await Promise.all(
    [...places.values()].map(({ artifact, path }) => lay(folder, artifact, path).catch(() => null)),
  )
  return laid.filter(document => document !== null)
}

async function lay(folder: string, artifact: Artifact, path: string): Promise<LaidOut | null> {
  const there = await readBytesInside(folder, path)
  if (there && createHash('sha256').update(there).digest('hex') === artifact.checksum) {
    return { artifact, path, text: there.toString('utf8') }
  }
  const now = await getArtifactContent(artifact.id)
  if (!now.ok) return null
  const place = await placeInside({ dir: folder, display: 'the copy' }, path)
  if ((await lstat(place).catch(() => null))?.isSymbolicLink()) return null
  await writeFile(place, now.data)
  return { artifact, path, text: now.data }
}

export interface Edits {
  /** "SPEC.md v4" */
  published: string[]
  /** "SPEC.md (why not)" */
  refused: string[]
}

export async function publishTalkEdits(
  folder: string,
  documents: readonly LaidOut[],
  { projectId, runId, name }: { projectId: string; runId: string | null; name: string },
): Promise<Edits> {
  const edits: Edits = { published: [], refused: [] }
  const changed: (LaidOut & { edited: string })[] = []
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
    // The stage's agent is writing the same document, or goes on with it after an answer.
    const held = stage && whyHeld(stage)
    if (held) {
      refuse(uncapitalized(held))
      continue
    }
    const now = await getArtifactContentTagged(id)
    if (now.ok && now.data.content === edited) continue
    if (now.ok && now.data.content !== text) {
      refuse('somebody changed it meanwhile')
      continue
    }
    const version = { producedByRunId: runId, content: edited, note: `Talk · ${name}` }
    const made = now.ok ? await create(id, version, now.data.etag) : now
    if (made.ok) edits.published.push(`${fileName} v${made.data.currentVersion}`)
    else refuse(made.error.code === 'conflict' ? 'somebody changed it meanwhile' : made.error.message)
    const kind = stage && kindOf(stage)
    if (made.ok && kind) await reloadStage(kind, projectId)
  }
  return edits
}

const TRIES = 3
const PAUSE_MS = 2000

/** Where only the answer was lost, the next try gets it: "Not saved" would be wrong, and the copy is gone by then. */
function create(
  id: string,
  version: Parameters<typeof createArtifactVersion>[1],
  ifMatch: string | null,
): ReturnType<typeof createArtifactVersion> {
  const key = idempotent()
  return retry(() => createArtifactVersion(id, version, { ifMatch, key }), {
    afterAnswer: (made, tries) => (!made.ok && mayHaveArrived(made.error) && tries < TRIES ? PAUSE_MS : null),
  })
}
