/** Shows what changed from one version of an artifact to another, and can save that. */
import { Download } from 'lucide-react'
import { useMemo } from 'react'
import type { Artifact } from '../../../main/session/records'
import { useApi } from '../../ui/data'
import { formatCount } from '../../ui/format'
import { Button, Dialog, InlineAlert, Loading } from '../../ui/kit'
import { DiffLines, NoChanges } from './diff-view'
import styles from './diff-view.module.css'
import { type PatchLine, patchLines } from './patch'

interface ArtifactDiffDialogProps {
  artifact: Pick<Artifact, 'id' | 'fileName'>
  from: number
  to: number
  downloading: boolean
  onDownload: () => void
  onClose: () => void
}

/** Leaves out the names of the compared files, "--- a/SPEC.md", and with them any line that looks the same. */
const isContent = ({ text }: PatchLine) => !/^(---|\+\+\+)/.test(text)

export function ArtifactDiffDialog({
  artifact: { id, fileName },
  from,
  to,
  downloading,
  onDownload,
  onClose,
}: ArtifactDiffDialogProps) {
  const { data, loading, error } = useApi(
    'pipeline.getArtifactDiff',
    () => window.plovin!.pipeline.getArtifactDiff(id, from, to),
    [id, from, to],
  )
  const lines = useMemo(() => patchLines(data?.patch ?? '').filter(isContent), [data])
  const addedCount = lines.filter(({ kind }) => kind === 'added').length
  const removedCount = lines.filter(({ kind }) => kind === 'removed').length
  const hasChanges = addedCount + removedCount > 0

  return (
    <Dialog
      title={`${fileName} · v${from} → v${to}`}
      subtitle="What changed between the two versions."
      size="lg"
      flush
      onClose={onClose}
      footerNote={hasChanges && `+${formatCount(addedCount)} −${formatCount(removedCount)} lines`}
      footer={
        <>
          <Button icon={Download} loading={downloading} disabled={!hasChanges} onClick={onDownload}>
            Download diff
          </Button>
          <Button autoFocus variant="primary" onClick={onClose}>
            Close
          </Button>
        </>
      }
    >
      {hasChanges ? (
        <section aria-label="Changes">
          <DiffLines tabIndex={0} lines={lines} className={styles.changes} />
        </section>
      ) : (
        <div className={styles.beside}>
          <NoLines patch={data?.patch ?? null} loading={loading} error={error} />
        </div>
      )}
    </Dialog>
  )
}

interface NoLinesProps {
  /** Null until it is loaded. */
  patch: string | null
  loading: boolean
  error: string | null
}

/** Says why there are no changed lines to show. */
function NoLines({ patch, loading, error }: NoLinesProps) {
  if (loading) return <Loading>Loading the changes…</Loading>
  if (patch === null) return <InlineAlert tone="danger">{error}</InlineAlert>
  // The patch of two equal texts still has the names of the files. That of images, for example, is empty.
  if (!patch) return <p className={styles.none}>These versions can’t be compared line by line.</p>
  return <NoChanges />
}
