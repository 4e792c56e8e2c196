/** What changed from one version of an artifact to another, to be read and to be saved. */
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

/** Lines that look like the names of the compared files are left out with them. */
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
  const count = (wanted: PatchLine['kind']) => lines.filter(({ kind }) => kind === wanted).length
  const added = count('added')
  const removed = count('removed')
  const differs = added + removed > 0

  return (
    <Dialog
      title={`${fileName} · v${from} → v${to}`}
      subtitle="What changed between the two versions."
      size="lg"
      flush
      onClose={onClose}
      footerNote={differs && `+${formatCount(added)} −${formatCount(removed)} lines`}
      footer={
        <>
          <Button icon={Download} loading={downloading} disabled={!differs} onClick={onDownload}>
            Download diff
          </Button>
          <Button autoFocus variant="primary" onClick={onClose}>
            Close
          </Button>
        </>
      }
    >
      {differs ? (
        <section aria-label="Changes">
          <DiffLines tabIndex={0} lines={lines} className={styles.changes} />
        </section>
      ) : (
        <div className={styles.beside}>
          {loading ? (
            <Loading>Loading the changes…</Loading>
          ) : !data ? (
            <InlineAlert tone="danger">{error}</InlineAlert>
          ) : data.patch ? (
            <NoChanges />
          ) : (
            // Even of two equal texts the names of the files are there.
            <p className={styles.none}>These versions can’t be compared line by line.</p>
          )}
        </div>
      )}
    </Dialog>
  )
}
