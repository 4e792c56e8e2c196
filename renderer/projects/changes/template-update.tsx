/** Tells in a project's context rail that its template has a newer version, and what following it would change. */
import { FileDiff, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { Project, TemplatePlan } from '../../../main/session/records'
import { counted } from '../../ui/format'
import { Button, Dialog, InlineAlert, Pill } from '../../ui/kit'
import { OnlineButton, StageActionsGuard } from '../../ui/session'
import { BlockedAlert, ChangeRow, StageChanges } from './change-blocks'
import styles from './changes.module.css'
import { NoticeCard, NoticeHint } from './notice-card'
import { useTemplateResync } from './resync'
import {
  changesSubtitle,
  effectNote,
  restartNumbers,
  updateDescription,
  versionStep,
  visibleChanges,
} from './words'

/** With more changes than this, the card counts the others in its last line. */
const CARD_ROWS = 4

interface TemplateUpdateCardProps {
  project: Project
  /**
   * Gives the card all its wording, and its `toVersion` is also the version that a resync asks
   * for. A plan that is loaded again therefore changes both what the user reads and what a click
   * applies.
   */
  sync: TemplatePlan
  /** Has to load the plan and the project again, since one of them is out of date. */
  onChanged: () => void
}

/**
 * Owns the resync action and the open state for itself and its dialog, so a resync started in
 * either one shows as busy in both. A failure is told in one place only: in the dialog while that
 * is open, otherwise at the end of the card.
 */
export function TemplateUpdateCard({ project, sync, onChanged }: TemplateUpdateCardProps) {
  const [open, setOpen] = useState(false)
  // `onChanged` runs after a success, but also after a failure whose code is in
  // `STALE_PLAN_CODES`. So `project` and `sync` may be replaced while the dialog is still open.
  const { busy, error, resync } = useTemplateResync(project, sync, onChanged)
  // Stages that only moved are left out here, while the dialog is given the whole of
  // `sync.changes`. A plan with nothing but moves shows no list on the card.
  const changes = visibleChanges(sync)
  // With 6 visible changes this is 2; with 3 it is -1, which is why the last line is tested with
  // `> 0` and not for truth.
  const hiddenCount = changes.length - CARD_ROWS
  // The card has room for the first obstacle only. It is undefined when `blocked` is empty, which
  // enables the button and lets the hint show the effect note instead.
  const blockedReason = sync.blocked[0]?.reason

  return (
    <NoticeCard
      tone="warning"
      label="Template update"
      icon={RefreshCw}
      title="Template updated"
      aside={
        <Pill size="sm" tone="warning">
          {versionStep(sync)}
        </Pill>
      }
      description={updateDescription(sync)}
      actions={
        <>
          <StageActionsGuard>
            <OnlineButton
              size="sm"
              icon={RefreshCw}
              loading={busy}
              disabled={Boolean(blockedReason)}
              title={blockedReason}
              // When stages would start over, the dialog asks for that beside the changes.
              onClick={() => (sync.restarts.length ? setOpen(true) : void resync())}
            >
              Resync pipeline
            </OnlineButton>
          </StageActionsGuard>
          <Button size="sm" variant="ghost" icon={FileDiff} onClick={() => setOpen(true)}>
            See changes
          </Button>
        </>
      }
    >
      {changes.length > 0 && (
        <ul aria-label="What changes">
          {changes.slice(0, CARD_ROWS).map(change => (
            <ChangeRow
              key={`${change.change} ${change.stageNumber} ${change.previousNumber}`}
              change={change}
            />
          ))}
          {hiddenCount > 0 && <li className={styles.more}>+{counted(hiddenCount, 'more change')}</li>}
        </ul>
      )}
      <NoticeHint blocked={blockedReason} note={effectNote(sync, project.stages)} />
      {error && !open && <InlineAlert tone="danger">{error}</InlineAlert>}
      {open && (
        <TemplateChangesDialog
          project={project}
          sync={sync}
          busy={busy}
          error={error}
          onClose={() => setOpen(false)}
          onResync={async () => {
            // The dialog stays open after a failure, since that is where the error then shows.
            if (await resync()) setOpen(false)
          }}
        />
      )}
    </NoticeCard>
  )
}

interface TemplateChangesDialogProps {
  project: Project
  sync: TemplatePlan
  busy: boolean
  error: string | null
  onClose: () => void
  /**
   * Nobody waits for its result: the dialog hears of progress through `busy` and `error`, and the
   * card closes it after a success.
   */
  onResync: () => void
}

/**
 * Keeps no state of its own. Its main button is the confirmation for stages that start over, so it
 * names them: `restarts` of 3 and 6 give “Resync and restart 03, 06”. While the plan is blocked
 * the footer has no effect note, because none of those effects can happen yet.
 */
function TemplateChangesDialog({
  project,
  sync,
  busy,
  error,
  onClose,
  onResync,
}: TemplateChangesDialogProps) {
  return (
    <Dialog
      icon={RefreshCw}
      iconTone="warning"
      title={`Changes in ${sync.templateName}`}
      subtitle={changesSubtitle(sync)}
      busy={busy}
      onClose={onClose}
      footerNote={sync.blocked.length ? null : effectNote(sync, project.stages)}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            Close
          </Button>
          <StageActionsGuard>
            <OnlineButton
              variant="primary"
              icon={RefreshCw}
              loading={busy}
              disabled={sync.blocked.length > 0}
              title={sync.blocked[0]?.reason}
              onClick={onResync}
            >
              {sync.restarts.length ? `Resync and restart ${restartNumbers(sync)}` : 'Resync pipeline'}
            </OnlineButton>
          </StageActionsGuard>
        </>
      }
    >
      <div className={styles.plan}>
        <BlockedAlert title="This update can’t be applied yet." blocked={sync.blocked} />
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
        <StageChanges changes={sync.changes} stages={project.stages} />
      </div>
    </Dialog>
  )
}
