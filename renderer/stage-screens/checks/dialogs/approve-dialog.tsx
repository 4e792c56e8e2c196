/** The dialog that approves the results of a run, which also merges the stage’s branch. */
import { Check, CircleCheck } from 'lucide-react'
import { standingOf } from '../../../../common/finding-rules'
import type { Stage } from '../../../../main/session/records'
import type { Stage07View } from '../../../../main/stages/checks/records'
import { counted, pad2 } from '../../../ui/format'
import { Icon, InlineAlert } from '../../../ui/kit'
import { ApprovalDialog, useNeighbours } from '../../common'
import { checksOfProduct, PickFiles, usePickedFiles } from '../pick-files'
import type { LoadedStage07 } from '../use-stage07'
import { gateLines } from '../words'
import styles from './dialogs.module.css'

interface ApproveDialogProps {
  handle: LoadedStage07
  onClose: () => void
}

/**
 * The ticks of `usePickedFiles` feed both the file list and `approve`, so what is approved is what
 * the user sees ticked. Approval is blocked by any gate reason or by a changed choice that some
 * check hasn’t run with. `disabledReason` carries only the gate reasons, as the other cause is
 * told beside the button in `PickFiles`.
 */
export function ApproveDialog({ handle, onClose }: ApproveDialogProps) {
  const { next } = useNeighbours()
  const { state } = handle
  // Returning an empty array drops a check from the list. These names only fill the warning below
  // and don’t disable the approval by themselves.
  const unchecked = state.checks.flatMap(check => (standingOf(check) === 'unchecked' ? check.name : []))
  const picked = usePickedFiles(handle)
  // Empty as long as the ticks match the files that already belong to the product. If the user
  // unticks one and "Build & run" has `isOfProduct`, that name stands here, which disables the
  // approval and offers the rerun.
  const unseenBy = picked.hasChanged ? checksOfProduct(state) : ''
  // Used to take the user’s own files out of `pending`. A path in both lists would otherwise be
  // shown as an agent’s unfinished work, although the user decides on it by its tick.
  const usersPaths = state.usersFiles.map(({ path }) => path)

  return (
    <ApprovalDialog
      handle={handle}
      title="Approve Build-result.md"
      subtitle={subtitleOf(state, next)}
      labels={['Approve', 'Approving…']}
      icon={Check}
      disabled={state.gateReasons.length > 0 || unseenBy !== ''}
      disabledReason={state.gateReasons.join(' ')}
      isAnswered={state.stage.status === 'done'}
      approve={(note, mark) => handle.approve(note, mark, picked.ticked)}
      placeholder="Goes into Build-result.md and the approval"
      onClose={onClose}
    >
      <ul aria-label="Run result" className={styles.results}>
        {gateLines(state).map(line => (
          <li key={line}>
            <Icon icon={CircleCheck} className={styles.check} />
            {line}
          </li>
        ))}
      </ul>
      {unchecked.length > 0 && (
        <InlineAlert tone="warning" title={`Not checked: ${unchecked.join(', ')}`}>
          {unchecked.length === 1 ? 'It' : 'They'} couldn’t run to the end here, and that was dismissed.
        </InlineAlert>
      )}
      <Pending files={state.pending.filter(path => !usersPaths.includes(path))} />
      <PickFiles
        handle={handle}
        picked={picked}
        needsCheck={unseenBy !== ''}
        reason={`${unseenBy} hasn’t seen the product with these files yet.`}
        onPicked={onClose}
      >
        Those that are ticked go into the product. The others stay in your folder, and nobody else gets them:
        if the checks only passed with one of them, the product lacks that.
      </PickFiles>
    </ApprovalDialog>
  )
}

/** Warns of what an agent has left in the folder, as half of a fix that was stopped. */
function Pending({ files }: { files: readonly string[] }) {
  if (!files.length) return null
  return (
    <InlineAlert tone="warning" title={`Adds ${counted(files.length, 'file')} that an agent hasn’t finished`}>
      <ul aria-label="Unfinished files" className={styles.pending}>
        {files.map(file => (
          <li key={file}>
            <code>{file}</code>
          </li>
        ))}
      </ul>
      Its work was stopped. Close this, and undo or delete what doesn’t belong to the product.
    </InlineAlert>
  )
}

/**
 * Says what the approval does, and which stage it lets start if there is a next one.
 */
function subtitleOf({ stage, commit, base }: Stage07View, next: Stage | null): string {
  // Without a commit, or with one on the base itself, the general words are used. With both on
  // `main` the text would otherwise say that it merges main into main.
  const branch = commit && commit.branch !== base ? commit.branch : 'the stage’s branch'
  const merges = `Approves stage ${pad2(stage.number)} and merges ${branch} into ${base}`
  return next ? `${merges}; ${next.name} (stage ${pad2(next.number)}) can start.` : `${merges}.`
}
