/** Replaces an artifact with a copy that the user has edited elsewhere. */
import { FileUp } from 'lucide-react'
import { useId, useState } from 'react'
import { LONGEST } from '../../../common/limits'
import { whyNoUpload } from '../../../common/whose-turn'
import type { ArtifactUploadPick } from '../../../main/pipeline/files/upload'
import type { Artifact, Stage } from '../../../main/session/records'
import { extOf } from '../../projects/pipeline/artifacts/files'
import { useAction } from '../../ui/data'
import { formatBytes, pad2 } from '../../ui/format'
import { Button, cx, Dialog, Field, FormButtons, InlineAlert, Input, Select } from '../../ui/kit'
import styles from './upload.module.css'

interface UploadVersionDialogProps {
  /** At least one. */
  artifacts: readonly Artifact[]
  stages: readonly Stage[]
  initialId: string | null
  onClose: () => void
  onUploaded: (artifact: Artifact) => void
}

export function UploadVersionDialog({
  artifacts,
  stages,
  initialId,
  onClose,
  onUploaded,
}: UploadVersionDialogProps) {
  // As it was when the dialog opened: what colleagues save meanwhile is told before it is replaced.
  const [choices] = useState(() =>
    artifacts.toSorted((a, b) => a.stageNumber - b.stageNumber || a.fileName.localeCompare(b.fileName)),
  )
  const [chosenId, setChosenId] = useState(initialId)
  const artifact = choices.find(({ id }) => id === chosenId) ?? choices[0]
  const [file, setFile] = useState<ArtifactUploadPick | null>(null)
  const [note, setNote] = useState('')
  /** The newer ones that an upload was told of. */
  const [newer, setNewer] = useState<Record<string, number>>({})
  const { busy, error, run, clear } = useAction<'pick' | 'upload'>()
  const group = useId()

  const stage = stages.find(({ number }) => number === artifact?.stageNumber)
  const held = stage && whyNoUpload(stage)
  const version = artifact ? Math.max(artifact.currentVersion, newer[artifact.id] ?? 0) : 0
  const mismatch = Boolean(artifact && file && extOf(file.name) !== extOf(artifact.fileName))
  const uploading = busy === 'upload'
  const ready = artifact && file && !mismatch && !held

  const pick = async () => {
    const answer = await run(
      'pick',
      () => window.plovin!.pipeline.pickArtifactFile(),
      'Couldn’t open the file picker.',
    )
    if (answer.ok && answer.data) setFile(answer.data)
  }
  const upload = async () => {
    if (!ready || busy) return
    const input = { file: file.token, note: note.trim() || null, replaces: version }
    const answer = await run(
      'upload',
      () => window.plovin!.pipeline.uploadArtifactVersion(artifact.id, input),
      'Couldn’t upload the file.',
    )
    if (answer.ok) return onUploaded(answer.data)
    const { code, data } = answer.error
    if (code === 'invalid_file') setFile(null)
    // The next click replaces what is there by now.
    if (typeof data?.currentVersion === 'number') setNewer({ ...newer, [artifact.id]: data.currentVersion })
  }

  return (
    <Dialog
      title="Upload a new version"
      subtitle="Replace an artifact with a copy you edited."
      busy={uploading}
      onClose={onClose}
      onSubmit={upload}
      footer={
        <FormButtons busy={uploading} onCancel={onClose} cancel={{ variant: 'ghost' }} disabled={!ready}>
          {uploading ? 'Uploading…' : `Upload v${version + 1}`}
        </FormButtons>
      }
    >
      <div className={styles.form}>
        <Field label="Artifact">
          <Select
            disabled={uploading}
            value={artifact?.id}
            onChange={event => {
              setChosenId(event.target.value)
              clear()
            }}
          >
            {choices.map(({ id, stageNumber, fileName, currentVersion }) => (
              <option key={id} value={id}>
                {pad2(stageNumber)} · {fileName} (v{Math.max(currentVersion, newer[id] ?? 0)})
              </option>
            ))}
          </Select>
        </Field>
        <fieldset aria-labelledby={group} className={styles.file}>
          <span id={group} className={styles.label}>
            File
          </span>
          <div className={styles.picked}>
            <Button icon={FileUp} loading={busy === 'pick'} disabled={uploading} onClick={pick}>
              {file ? 'Choose another…' : 'Choose file…'}
            </Button>
            {file ? (
              <>
                <span title={file.name} className={cx(styles.name, mismatch && styles.wrong)}>
                  {file.name}
                </span>
                <span className={styles.size}>{formatBytes(file.sizeBytes)}</span>
              </>
            ) : (
              <span className={styles.size}>No file chosen</span>
            )}
          </div>
          {mismatch && <p className={styles.mismatch}>{wanted(artifact!.fileName)}</p>}
        </fieldset>
        <Field label="What changed" hint="Optional">
          <Input
            maxLength={LONGEST.attachmentNote}
            disabled={uploading}
            placeholder="Fixed the persona list"
            value={note}
            onChange={event => setNote(event.target.value)}
          />
        </Field>
        {artifact &&
          (held ? (
            <InlineAlert tone="danger">{held}</InlineAlert>
          ) : (
            <InlineAlert tone="warning">{consequences(artifact, version, stages)}</InlineAlert>
          ))}
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      </div>
    </Dialog>
  )
}

function wanted(fileName: string) {
  const extension = extOf(fileName)
  const kind = extension ? `a .${extension} file` : 'a file of the same type'
  return `Pick ${kind}: ${fileName} keeps its name and type.`
}

function consequences(
  { fileName, stageNumber }: Pick<Artifact, 'fileName' | 'stageNumber'>,
  version: number,
  stages: readonly Stage[],
) {
  const laterRan = stages.some(({ number, status }) => number > stageNumber && status !== 'not_started')
  return [
    `${fileName} becomes v${version + 1} and stage ${pad2(stageNumber)} goes back to review.`,
    ...(laterRan ? ['Later stages that already ran are marked stale.'] : []),
    'The file in the project’s repository isn’t changed.',
  ].join(' ')
}
