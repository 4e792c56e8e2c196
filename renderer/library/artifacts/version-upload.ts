/** What the user has chosen in the dialog that replaces an artifact, and the upload itself. */
import { useState } from 'react'
import { whyNoUpload } from '../../../common/whose-turn'
import type { ArtifactUploadPick } from '../../../main/pipeline/files/upload'
import type { Artifact, Stage } from '../../../main/session/records'
import { extOf } from '../../projects/pipeline/artifacts/files'
import { useAction } from '../../ui/data'

export interface VersionUploadOptions {
  /** The artifacts that can be replaced. There is at least one. */
  artifacts: readonly Artifact[]
  stages: readonly Stage[]
  /** The artifact that is chosen at first. Null: the first of the list. */
  initialId: string | null
  onUploaded: (artifact: Artifact) => void
}

export function useVersionUpload({ artifacts, stages, initialId, onUploaded }: VersionUploadOptions) {
  // The list stays as it was when the dialog opened. When a colleague has saved a newer version since, the service refuses
  // the upload once and tells that version, so that nobody replaces it unseen.
  const [choices] = useState(() =>
    artifacts.toSorted((a, b) => a.stageNumber - b.stageNumber || a.fileName.localeCompare(b.fileName)),
  )
  const [newerVersions, setNewerVersions] = useState<Record<string, number>>({})
  const versionOf = ({ id, currentVersion }: Artifact) => Math.max(currentVersion, newerVersions[id] ?? 0)

  const [chosenId, setChosenId] = useState(initialId)
  const artifact = choices.find(({ id }) => id === chosenId) ?? choices[0]
  const stage = stages.find(({ number }) => number === artifact?.stageNumber)
  const blockedReason = stage && whyNoUpload(stage)

  const [file, setFile] = useState<ArtifactUploadPick | null>(null)
  const [note, setNote] = useState('')
  const hasWrongType = Boolean(artifact && file && extOf(file.name) !== extOf(artifact.fileName))
  const isReady = artifact && file && !hasWrongType && !blockedReason

  const { busy, error, run, clear } = useAction<'pick' | 'upload'>()

  function chooseArtifact(id: string) {
    setChosenId(id)
    clear()
  }

  async function pickFile() {
    const answer = await run(
      'pick',
      () => window.plovin!.pipeline.pickArtifactFile(),
      'Couldn’t open the file picker.',
    )
    if (answer.ok && answer.data) setFile(answer.data)
  }

  async function upload() {
    if (!isReady || busy) return
    const input = { file: file.token, note: note.trim() || null, replaces: versionOf(artifact) }
    const answer = await run(
      'upload',
      () => window.plovin!.pipeline.uploadArtifactVersion(artifact.id, input),
      'Couldn’t upload the file.',
    )
    if (answer.ok) return onUploaded(answer.data)

    const { code, data } = answer.error
    if (code === 'invalid_file') setFile(null)
    // Now the user has read of the newer version. The next click replaces it.
    if (typeof data?.currentVersion === 'number') {
      setNewerVersions({ ...newerVersions, [artifact.id]: data.currentVersion })
    }
  }

  return {
    choices,
    versionOf,
    artifact,
    chooseArtifact,
    /** Why the artifact can't be replaced now. */
    blockedReason,
    file,
    pickFile,
    /** Whether the file is of another type than the artifact. */
    hasWrongType,
    note,
    setNote,
    isReady,
    upload,
    busy,
    error,
  }
}

export type VersionUpload = ReturnType<typeof useVersionUpload>
