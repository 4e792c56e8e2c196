// The user's own edits of the documents of stage 01. The new version is stored in the pipeline service first, and then
// brought into the checkout.

import { OS } from '../../../core/platform'
import { exact } from '../../../core/process'
import { about, fail, failureOf, ok, type Result } from '../../../core/result'
import {
  createArtifactVersion,
  getArtifactContent,
  getArtifactContentTagged,
  ownMemberId,
} from '../../../session'
import type { Artifact } from '../../../session/records'
import { withArtifact } from '../../common/documents'
import { line } from '../../common/log'
import { newestRun, workNow } from '../../common/record'
import { exclusive, start } from '../../common/work'
import { artifactEvent, updateCheckout } from './documents'
import { store } from './driver'
import { DOCUMENTS, latestArtifact, phaseOf, type Stage01Memory } from './memory'
import type { DocumentName, EditorDocument, Stage01Phase, Stage01View } from './records'

/** The phases in which each document can be edited. */
const EDITABLE: Record<DocumentName, Stage01Phase[]> = {
  'brainstorm.md': ['brainstorm_review'],
  'SPEC.md': ['spec_review', 'approved'],
}

const isDocument = (file: unknown): file is DocumentName => DOCUMENTS.some(name => name === file)

const NO_DOCUMENT = fail('validation_failed', 'Only brainstorm.md and SPEC.md can be edited here.')

function editableArtifact(record: Stage01Memory, file: DocumentName): Result<Artifact> {
  const artifact = latestArtifact(record, file)
  if (!artifact) return fail('invalid_state', `There is no ${file} to edit yet.`)
  if (EDITABLE[file].includes(phaseOf(record))) return ok(artifact)
  return fail('invalid_state', `${file} can’t be edited at this point of the stage.`)
}

export async function openEditor(projectId: string, file: unknown): Promise<Result<EditorDocument>> {
  if (!isDocument(file)) return NO_DOCUMENT
  const found = await store.recordOf(projectId)
  if (!found.ok) return found
  const record = found.data
  const artifact = editableArtifact(record, file)
  if (!artifact.ok) return artifact

  const read = await getArtifactContentTagged(artifact.data.id)
  if (!read.ok) return read
  await store.refresh(record)
  store.emit(record)
  return ok({ file, version: latestArtifact(record, file)?.currentVersion ?? 1, ...read.data })
}

export async function edit(
  projectId: string,
  file: unknown,
  text: unknown,
  etag: unknown,
): Promise<Result<Stage01View>> {
  if (!isDocument(file)) return NO_DOCUMENT
  const content = typeof text === 'string' ? text.replaceAll('\r\n', '\n') : ''
  if (!content.trim()) return fail('validation_failed', `${file} can’t be empty.`)
  return store.change(projectId, record => {
    const artifact = editableArtifact(record, file)
    if (!artifact.ok) return artifact
    record.error = null
    const ifMatch = typeof etag === 'string' ? etag : null
    const save = async () => {
      const saved = await storeVersion(record, artifact.data, file, content, ifMatch)
      if (saved.ok) await bringEditsIntoCheckout(record)
      return saved
    }
    return exclusive(store, record, save, workNow(`Saving ${file}…`))
  })
}

/** Stores the new text, unless somebody has made another version since the user opened theirs. */
async function storeVersion(
  record: Stage01Memory,
  artifact: Artifact,
  file: DocumentName,
  content: string,
  etag: string | null,
): Promise<Result<unknown>> {
  const stored = await getArtifactContent(artifact.id)
  if (!stored.ok) return stored
  if (stored.data === content) {
    return fail('unchanged', `That is ${file} v${artifact.currentVersion} as it is.`)
  }
  const version = { producedByRunId: null, content, note: 'Edited in Plovin' }
  const savedArtifact = await createArtifactVersion(artifact.id, version, { ifMatch: etag || null })
  if (!savedArtifact.ok) {
    if (!['precondition_failed', 'conflict'].includes(savedArtifact.error.code)) return savedArtifact
    await store.refresh(record)
    const newest = `v${latestArtifact(record, file)?.currentVersion}`
    const message = `${file} changed while you were editing it: ${newest} is the current version. Your text wasn’t saved — load ${newest} and make your change again.`
    return fail('conflict', message)
  }

  record.artifacts = withArtifact(record.artifacts, savedArtifact.data)
  record.pendingEdits = [...record.pendingEdits, file]
  const run = newestRun(record)
  const member = await ownMemberId()
  // `exact`: nothing in the id is hidden, even if a secret has the same text.
  const event = {
    ...artifactEvent(savedArtifact.data, file, content),
    by: 'user',
    ...(member && { member: exact(member) }),
  }
  if (run) store.log(record, run, [line.event(event)])
  return savedArtifact
}

/** Never fails: the record's error tells the user when the checkout couldn't be updated. */
async function bringEditsIntoCheckout(record: Stage01Memory): Promise<void> {
  const [file] = record.pendingEdits
  try {
    // The edit of an approved document may have opened the stage again, and then git has to put the files on its branch.
    const project = await store.refresh(record)
    if (!project.ok) {
      throw new Error(`Couldn’t read the stage from the Pipeline API: ${project.error.message}`)
    }
    await updateCheckout(record)
  } catch (error) {
    const version = file && `${file} v${latestArtifact(record, file)?.currentVersion}`
    const failure = failureOf(error)
    record.error = about(
      failure,
      `${version} is saved, but ${OS.thisDevice}’s checkout wasn’t updated: ${failure.message}`,
    )
  }
}

/** Tries once more to bring edits into the checkout. */
export function retryEdits(record: Stage01Memory): Result<Stage01View> {
  const [file] = record.pendingEdits
  return start(store, record, workNow(`Saving ${file}…`), {
    run: () => bringEditsIntoCheckout(record),
    failed: async ({ stopped: _, lost: __, ...failure }) => {
      record.error = failure
    },
  })
}
