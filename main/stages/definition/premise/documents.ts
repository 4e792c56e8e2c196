// The two documents of stage 01 are files in the checkout and artifacts in the pipeline service. Here new versions are
// brought from one to the other: from the agent to the service, and from people and other computers to the checkout.

import { commitFiles, readStageFile } from '../../../git'
import type { Run } from '../../../session/records'
import { digestOf, fileOf, isCopy, uploadDocument, withArtifact } from '../../common/documents'
import { line } from '../../common/log'
import { newestRun, pad2, targetOf } from '../../common/record'
import type { StageStore } from '../../common/store-types'
import { DOCUMENTS, documentPath, latestArtifact, phaseOf, type Stage01Memory } from './memory'
import type { DocumentName } from './records'

/** How long a document is, for the screen. The signs of Markdown don't count as words. */
export const measure = (text: string): { words: number; sections: number } => ({
  words: text
    .replace(/[#*_`>|-]/g, ' ')
    .split(/\s+/)
    .filter(Boolean).length,
  sections: text.match(/^##\s/gm)?.length ?? 0,
})

/** The line of the log for a new version of a document. */
export const artifactEvent = (
  { id, currentVersion }: { id: string; currentVersion: number },
  file: DocumentName,
  content: string,
) => ({
  type: 'artifact',
  file,
  artifactId: id,
  version: currentVersion,
  sha256: digestOf(content),
  ...measure(content),
})

/**
 * The document's text in the checkout. Null: there is none, or only the empty file or the zeros that a power cut leaves
 * behind.
 */
async function readFromCheckout(record: Stage01Memory, file: DocumentName): Promise<string | null> {
  const text = await readStageFile(targetOf(record), documentPath(file))
  return text?.replaceAll('\0', '').trim() ? text : null
}

/** The documents whose file is in the checkout, but has lost its text. */
export async function emptyDocuments(record: Stage01Memory): Promise<DocumentName[]> {
  const checks = DOCUMENTS.map(async file => {
    const isThere = (await readStageFile(targetOf(record), documentPath(file))) !== null
    return isThere && (await readFromCheckout(record, file)) === null ? [file] : []
  })
  const found = await Promise.all(checks)
  return found.flat()
}

/** Uploads what the agent has written, and answers the documents that have a new version. */
export async function uploadChangedDocuments(
  store: StageStore<'premise', Stage01Memory>,
  record: Stage01Memory,
  run: Run,
): Promise<{ file: DocumentName; content: string }[]> {
  const changed = []
  // The user may have talked the agent into writing the SPEC early. It stays in the checkout until the brainstorm is
  // approved.
  const isTooEarlyForSpec = phaseOf(record) === 'brainstorm_review'
  for (const file of DOCUMENTS) {
    if (isTooEarlyForSpec && file === 'SPEC.md') continue
    const content = await readFromCheckout(record, file)
    if (content === null || digestOf(content) === record.uploadedDigests[file].at(-1)) continue

    const artifact = latestArtifact(record, file)
    const isStored = artifact?.checksum === digestOf(content)
    // A text that is stored but not in the log comes from an earlier iteration: then it isn't new. Or a run of this one
    // has stored it and was cut off before it could write that into the log: then the log gets it now.
    if (isStored && !record.runs.some(({ id }) => id === artifact.producedByRunId)) continue

    const version = { file, content, note: `Run #${run.number}`, run }
    const saved = isStored ? artifact : await uploadDocument(record, artifact, version)
    record.artifacts = withArtifact(record.artifacts, saved)
    store.log(record, run, [line.event(artifactEvent(saved, file, content))])
    changed.push({ file, content })
  }
  return changed
}

/**
 * Brings versions into the checkout that were made elsewhere: by hand, by an upload, on another computer. A text in the
 * checkout that was never uploaded stays, for the agent to go on with. Only `forApproval` replaces it too: what is
 * merged must be what the user has read. The replaced text can still be found in the branch's history.
 */
export async function updateCheckout(record: Stage01Memory, { forApproval = false } = {}): Promise<void> {
  if (!record.checkout) return
  const target = targetOf(record)
  const run = newestRun(record)
  const prefix = `docs(stage-${pad2(record.stage.number)})`
  for (const file of DOCUMENTS) {
    const artifact = latestArtifact(record, file)
    if (!artifact) continue

    const path = documentPath(file)
    const text = await readFromCheckout(record, file)
    const digest = text === null ? null : digestOf(text)
    // Artifacts have marks in place of secrets: then the text in the checkout is a copy without having the same digest.
    const hasNewest =
      digest === artifact.checksum || (text !== null && isCopy((await fileOf(path, artifact)).content, text))
    const isNeverUploaded = !hasNewest && digest !== null && !record.uploadedDigests[file].includes(digest)
    const mayReplace = !isNeverUploaded || record.pendingEdits.includes(file)

    // For an approval, the newest text is committed even if it is there: it may have been written without a commit.
    if (forApproval || (!hasNewest && mayReplace)) {
      if (isNeverUploaded) {
        const subject = `${prefix}: ${file} as it was in the checkout`
        await commitFiles(target, { subject, run }, [{ path, content: text }])
      }
      const { content } = hasNewest ? { content: text } : await fileOf(path, artifact)
      const note = artifact.producedByRunId ? '' : ' (edited by hand)'
      const subject = `${prefix}: ${file} v${artifact.currentVersion}${note}`
      await commitFiles(target, { subject, run }, [{ path, content }])
    }
    record.pendingEdits = record.pendingEdits.filter(other => other !== file)
  }
}
