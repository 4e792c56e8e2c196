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
  const failedAt = state.apply.status === 'failed' ? state.apply.error.at : null
  /** The time of the last failure that the user has been told. */
  const [toldFailure, setToldFailure] = useState<string | null>(null)
  // Whoever began an install and finds the old version again is told why, once, without opening the dialog.
  const hasNewFailure = failedAt && failedAt !== toldFailure
  const close = () => {
    setToldFailure(failedAt)
    hide()
  }
  if (state.available) return (open || hasNewFailure) && <UpdateDialog state={state} onClose={close} />
  // The server may offer another version in a moment: then that dialog tells of the failure as well.
  const isStillAsking = state.check.status === 'idle' || state.check.status === 'checking'
  return hasNewFailure && !isStillAsking && <FailedUpdate state={state} onClose={close} />
}

/** Nothing can be tried again: the server can’t be reached, or has taken the version back that has failed. */
function FailedUpdate({ state: { apply }, onClose }: { state: UpdateSnapshot; onClose: () => void }) {
  if (apply.status !== 'failed') return null
  return (
    <Dialog
      size="sm"
      icon={Download}
      iconTone="danger"
      title={`Couldn’t install ${apply.version}`}
      onClose={onClose}
      footer={
        <Button variant="primary" onClick={onClose}>
          Close
        </Button>
      }
    >
      <p className={styles.copy}>{apply.error.message}</p>
    </Dialog>
  )
}

function UpdateDialog({ state, onClose }: { state: UpdateSnapshot; onClose: () => void }) {
  const [busy, setBusy] = useState(false)
  /** Whoever closes the dialog during the download doesn't want the application to restart after it. */
  const hasLeft = useRef(false)
  const { available, download, apply, canInstall } = state
  const { title, subtitle, primary, later, body, failed } = updateCopy(state)
  const isInstalling = apply.status === 'installing'
  const isDownloading = download.status === 'downloading'
  const isLoading = isDownloading || download.status === 'verifying'
  // After a failure there is no bar: a full one would say that all went well.
  const percent = failed ? null : percentOf(download)

  async function install() {
    const updates = window.plovin?.updates
    if (!updates || isInstalling || busy) return
    setBusy(true)
    try {
      if (download.status !== 'ready') {
        const result = await updates.download()
        if (!result.ok || result.data.status !== 'ready' || hasLeft.current) return
      }
      // A development build can’t be replaced, so the download was all that there is to do.
      if (canInstall) await updates.install()
      else onClose()
    } catch {
      // What went wrong is in the state, which the dialog shows.
    } finally {
      setBusy(false)
    }
  }

  function leave() {
    if (isInstalling) return
    hasLeft.current = true
    if (isDownloading) window.plovin?.updates.cancelDownload().catch(() => {})
    onClose()
  }

  return (
    <Dialog
      size="sm"
      icon={Download}
      iconTone={failed ? 'danger' : 'accent'}
      title={title}
      subtitle={subtitle}
      busy={isInstalling || (available!.mandatory && isLoading)}
      onClose={leave}
      footer={
        <>
          {later && (
            <Button variant="ghost" disabled={isInstalling} onClick={leave}>
              {later}
            </Button>
          )}
          <Button variant="primary" loading={busy || isInstalling || isLoading} onClick={install}>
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

/** The release's own notes. They aren’t signed, so they are drawn as plain text and a link, and nothing else. */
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
