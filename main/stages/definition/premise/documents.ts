// Keeps the two documents of stage 01 the same in the checkout and in the pipeline service.

import { commitFiles, readStageFile } from '../../../git'
import type { Run } from '../../../session/records'
import { digestOf, fileOf, isCopy, uploadDocument, withArtifact } from '../../common/documents'
import { line } from '../../common/log'
import { newestRun, pad2, targetOf } from '../../common/record'
import type { StageStore } from '../../common/store-types'
import { DOCUMENTS, latestArtifact, pathOf, phaseOf, type Stage01Memory } from './memory'
import type { DocumentName } from './records'

/** For the eye: what Markdown writes around the words doesn't count. */
export const measure = (text: string): { words: number; sections: number } => ({
  words: text
    .replace(/[#*_`>|-]/g, ' ')
    .split(/\s+/)
    .filter(Boolean).length,
  sections: text.match(/^##\s/gm)?.length ?? 0,
})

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

/** What the checkout has of each document. A power cut leaves empty files, or zeros: they are nobody's text. */
async function readDocument(record: Stage01Memory, file: DocumentName): Promise<string | null> {
  const text = await readStageFile(targetOf(record), pathOf(file))
  return text?.replaceAll('\0', '').trim() ? text : null
}

/** Those that are in the checkout with nothing in them. */
export async function emptied(record: Stage01Memory): Promise<DocumentName[]> {
  const found = DOCUMENTS.map(async file => {
    const isThere = (await readStageFile(targetOf(record), pathOf(file))) !== null
    return isThere && (await readDocument(record, file)) === null ? [file] : []
  })
  return (await Promise.all(found)).flat()
}

/** Gives those that have a new version. */
export async function uploadDocuments(
  store: StageStore<'premise', Stage01Memory>,
  record: Stage01Memory,
  run: Run,
): Promise<{ file: DocumentName; content: string }[]> {
  const changed = []
  // An agent may be talked into the SPEC. It counts once the brainstorm is approved, and stays in the checkout until then.
  const isEarly = phaseOf(record) === 'brainstorm_review'
  for (const file of DOCUMENTS) {
    if (isEarly && file === 'SPEC.md') continue
    const content = await readDocument(record, file)
    if (content === null || digestOf(content) === record.uploads[file].at(-1)) continue
    const artifact = latestArtifact(record, file)
    const isStored = artifact?.checksum === digestOf(content)
    // An earlier iteration has made it. Else it was stored, and the log doesn't know because something broke just then.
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
 * Brings versions into the checkout that were made elsewhere: by hand, by an upload, on another computer. A text that was
 * never uploaded stays as it is, for the agent to go on with. For an approval it doesn't: what is merged then must be what
 * the user has read, and the other text is kept in the branch's history.
 */
export async function bringIn(record: Stage01Memory, forApproval = false): Promise<void> {
  if (!record.checkout) return
  const target = targetOf(record)
  const run = newestRun(record)
  const stage = `docs(stage-${pad2(record.stage.number)})`
  for (const file of DOCUMENTS) {
    const artifact = latestArtifact(record, file)
    if (!artifact) continue
    const path = pathOf(file)
    const text = await readDocument(record, file)
    const digest = text === null ? null : digestOf(text)
    const isSame =
      digest === artifact.checksum || (text !== null && isCopy((await fileOf(path, artifact)).content, text))
    const isOld = isSame || digest === null || record.uploads[file].includes(digest)
    if (isSame ? forApproval : isOld || forApproval || record.edited.includes(file)) {
      if (!isOld) {
        await commitFiles(target, { subject: `${stage}: ${file} as it was in the checkout`, run }, [
          { path, content: text },
        ])
      }
      const { content } = isSame ? { content: text } : await fileOf(path, artifact)
      const how = artifact.producedByRunId ? '' : ' (edited by hand)'
      const subject = `${stage}: ${file} v${artifact.currentVersion}${how}`
      await commitFiles(target, { subject, run }, [{ path, content }])
    }
    record.edited = record.edited.filter(other => other !== file)
  }
}
