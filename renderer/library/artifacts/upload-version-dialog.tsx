/** Replaces an artifact with a copy that the user has edited elsewhere. */
import { FileUp } from 'lucide-react'
import { useId } from 'react'
import { LONGEST } from '../../../common/limits'
import type { Artifact, Stage } from '../../../main/session/records'
import { extOf } from '../../projects/pipeline/artifacts/files'
import { formatBytes, pad2 } from '../../ui/format'
import { Button, cx, Dialog, Field, FormButtons, InlineAlert, Input, Select } from '../../ui/kit'
import styles from './upload.module.css'
import { useVersionUpload, type VersionUpload, type VersionUploadOptions } from './version-upload'

/**
 * The upload options go through untouched to `useVersionUpload`. The dialog itself handles only
 * `onClose`, so closing after a successful upload is up to the caller's `onUploaded`.
 */
interface UploadVersionDialogProps extends VersionUploadOptions {
  onClose: () => void
}

/**
 * All choices, the file, the note and the errors are held by `useVersionUpload`; the dialog only
 * draws them and submits through `form.upload`. That function returns early while the form isn't
 * ready or something is busy.
 */
export function UploadVersionDialog({ onClose, ...options }: UploadVersionDialogProps) {
  const form = useVersionUpload(options)
  const { choices, versionOf, artifact, blockedReason } = form
  // `versionOf` takes the larger of the listed version and one that the service told when it
  // refused an upload. With a listed 3 the button says "Upload v4"; after a refusal that tells 4,
  // it says "Upload v5" and the warning below changes with it.
  const version = artifact ? versionOf(artifact) : 0
  // Only the upload locks the artifact and the note. While the file picker is open, `busy` is
  // 'pick' and both can still be edited.
  const isUploading = form.busy === 'upload'

  // A blocked stage shows its reason in place of the consequences, since nothing would be
  // replaced. An error of the last attempt is shown in addition to either of them.
  return (
    <Dialog
      title="Upload a new version"
      subtitle="Replace an artifact with a copy you edited."
      busy={isUploading}
      unsaved={form.note.trim() !== ''}
      onClose={onClose}
      onSubmit={form.upload}
      footer={
        <FormButtons
          busy={isUploading}
          onCancel={onClose}
          cancel={{ variant: 'ghost' }}
          disabled={!form.isReady}
        >
          {isUploading ? 'Uploading…' : `Upload v${version + 1}`}
        </FormButtons>
      }
    >
      <div className={styles.form}>
        <Field label="Artifact">
          <Select
            disabled={isUploading}
            value={artifact?.id}
            onChange={event => form.chooseArtifact(event.target.value)}
          >
            {choices.map(choice => (
              <option key={choice.id} value={choice.id}>
                {pad2(choice.stageNumber)} · {choice.fileName} (v{versionOf(choice)})
              </option>
            ))}
          </Select>
        </Field>
        <FileField form={form} />
        <Field label="What changed" hint="Optional">
          <Input
            maxLength={LONGEST.attachmentNote}
            disabled={isUploading}
            placeholder="Fixed the persona list"
            value={form.note}
            onChange={event => form.setNote(event.target.value)}
          />
        </Field>
        {blockedReason && <InlineAlert tone="danger">{blockedReason}</InlineAlert>}
        {artifact && !blockedReason && (
          <InlineAlert tone="warning">{consequences(artifact, version, options.stages)}</InlineAlert>
        )}
        {form.error && <InlineAlert tone="danger">{form.error}</InlineAlert>}
      </div>
    </Dialog>
  )
}

/**
 * Picking again replaces the file, but a pick that yields nothing leaves the earlier one in place.
 * A file with another extension stays on show, marked as wrong, while `isReady` keeps the upload
 * disabled.
 */
function FileField({ form: { artifact, file, pickFile, hasWrongType, busy } }: { form: VersionUpload }) {
  const labelId = useId()
  // `artifact!` holds in the mismatch text because `hasWrongType` is only true when there is both
  // an artifact and a file.
  return (
    <fieldset aria-labelledby={labelId} className={styles.file}>
      <span id={labelId} className={styles.label}>
        File
      </span>
      <div className={styles.picked}>
        <Button icon={FileUp} loading={busy === 'pick'} disabled={busy === 'upload'} onClick={pickFile}>
          {file ? 'Choose another…' : 'Choose file…'}
        </Button>
        {file ? (
          <>
            <span title={file.name} className={cx(styles.name, hasWrongType && styles.wrong)}>
              {file.name}
            </span>
            <span className={styles.size}>{formatBytes(file.sizeBytes)}</span>
          </>
        ) : (
          <span className={styles.size}>No file chosen</span>
        )}
      </div>
      {hasWrongType && <p className={styles.mismatch}>{wrongTypeText(artifact!.fileName)}</p>}
    </fieldset>
  )
}

function wrongTypeText(fileName: string) {
  const extension = extOf(fileName)
  // A name without an extension has nothing to put after the dot, so the text then speaks of the
  // same type in general.
  const kind = extension ? `a .${extension} file` : 'a file of the same type'
  return `Pick ${kind}: ${fileName} keeps its name and type.`
}

/** What happens when the artifact is replaced. `version` is the one that it has now. */
function consequences(
  { fileName, stageNumber }: Pick<Artifact, 'fileName' | 'stageNumber'>,
  version: number,
  stages: readonly Stage[],
) {
  // The comparison is strict, so the artifact's own stage doesn't count. For an artifact of stage
  // 2, a stage 4 in review adds the sentence about stale stages, but one that is 'not_started'
  // doesn't.
  const hasLaterRun = stages.some(({ number, status }) => number > stageNumber && status !== 'not_started')
  const sentences = [
    `${fileName} becomes v${version + 1} and stage ${pad2(stageNumber)} goes back to review.`,
    hasLaterRun && 'Later stages that already ran are marked stale.',
    'The file in the project’s repository isn’t changed.',
  ]
  // The middle entry is `false` when no later stage has run. Without the filter, `join` would
  // write the word "false" into the warning.
  return sentences.filter(Boolean).join(' ')
}
