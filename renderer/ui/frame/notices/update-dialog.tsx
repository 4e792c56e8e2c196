/** The dialog about a new version, which any screen may open: it downloads, installs, and shows how far it is. */
import { Download } from 'lucide-react'
import { useRef, useState } from 'react'
import type { AvailableUpdate, UpdateSnapshot } from '../../../../main/updates/records'
import { updateCopy, useUpdateDialog, useUpdates } from '../../data'
import { Button, Dialog, ProgressBar } from '../../kit'
import styles from './notices.module.css'

export function UpdateNotice() {
  const { open, hide } = useUpdateDialog()
  const state = useUpdates()
  /** Whoever began an install and finds the old version again is told why, once. */
  const failedAt = state.apply.status === 'failed' ? state.apply.error.at : null
  const [told, setTold] = useState<string | null>(null)
  if (!state.available || !(open || (failedAt && failedAt !== told))) return null
  return (
    <UpdateDialog
      state={state}
      onClose={() => {
        setTold(failedAt)
        hide()
      }}
    />
  )
}

function UpdateDialog({ state, onClose }: { state: UpdateSnapshot; onClose: () => void }) {
  const [busy, setBusy] = useState(false)
  /** Who leaves while the download is being checked doesn't want the application to restart after it. */
  const left = useRef(false)
  const { available, download, apply, canInstall } = state
  const { title, subtitle, primary, later, body, failed } = updateCopy(state)
  const installing = apply.status === 'installing'
  const downloading = download.status === 'downloading'
  const loading = downloading || download.status === 'verifying'
  // A full bar would say that all went well.
  const percent = failed ? null : percentOf(download)

  async function install() {
    const updates = window.plovin?.updates
    if (!updates || installing || busy) return
    setBusy(true)
    try {
      if (download.status !== 'ready') {
        const result = await updates.download()
        if (!result.ok || result.data.status !== 'ready' || left.current) return
      }
      if (canInstall) await updates.install()
      else onClose()
    } catch {
      // What went wrong is in the state, which the dialog shows.
    } finally {
      setBusy(false)
    }
  }

  function leave() {
    if (installing) return
    left.current = true
    if (downloading) window.plovin?.updates.cancelDownload().catch(() => {})
    onClose()
  }

  return (
    <Dialog
      size="sm"
      icon={Download}
      iconTone={failed ? 'danger' : 'accent'}
      title={title}
      subtitle={subtitle}
      busy={installing || (available!.mandatory && loading)}
      onClose={leave}
      footer={
        <>
          {later && (
            <Button variant="ghost" disabled={installing} onClick={leave}>
              {later}
            </Button>
          )}
          <Button variant="primary" loading={busy || installing || loading} onClick={install}>
            {primary}
          </Button>
        </>
      }
    >
      <Notes notes={available!.notes} />
      <p className={styles.copy}>{body}</p>
      {percent !== null && <ProgressBar value={percent / 100} label={`Download, ${percent} percent`} />}
    </Dialog>
  )
}

/** As the release has them. They aren’t signed, so they are words and a link, and nothing else. */
function Notes({ notes: { title, summary, url } }: { notes: AvailableUpdate['notes'] }) {
  if (!title && !summary && !url) return null
  return (
    <section aria-label="What’s new" className={styles.notes}>
      {title && <h3>{title}</h3>}
      {summary && <p>{summary}</p>}
      {url && (
        <a href={url} target="_blank" rel="noreferrer">
          Release notes
        </a>
      )}
    </section>
  )
}

function percentOf(download: UpdateSnapshot['download']): number | null {
  if (download.status === 'downloading') return download.percent
  return download.status === 'verifying' || download.status === 'ready' ? 100 : null
}
