/** The dialog that approves the results of a run, which also merges the stage’s branch. */
import { Check, CircleCheck } from 'lucide-react'
import { useState } from 'react'
import { standingOf } from '../../../../common/finding-rules'
import type { Stage } from '../../../../main/session/records'
import type { Stage07View } from '../../../../main/stages/checks/records'
import { counted, pad2 } from '../../../ui/format'
import { Checkbox, Icon, InlineAlert } from '../../../ui/kit'
import { ApprovalDialog, useNeighbours } from '../../common'
import type { LoadedStage07 } from '../use-stage07'
import { gateLines } from '../words'
import styles from './dialogs.module.css'

interface ApproveDialogProps {
  handle: LoadedStage07
  onClose: () => void
}

export function ApproveDialog({ handle, onClose }: ApproveDialogProps) {
  const { next } = useNeighbours()
  const { state } = handle
  const unchecked = state.checks.flatMap(check => (standingOf(check) === 'unchecked' ? check.name : []))
  const [belonging, setBelonging] = useState(() =>
    state.usersFiles.flatMap(({ path, belongs }) => (belongs ? path : [])),
  )
  const usersPaths = state.usersFiles.map(({ path }) => path)
  return (
    <ApprovalDialog
      handle={handle}
      title="Approve Build-result.md"
      subtitle={subtitleOf(state, next)}
      labels={['Approve', 'Approving…']}
      icon={Check}
      disabled={state.gateReasons.length > 0}
      disabledReason={state.gateReasons.join(' ')}
      isAnswered={state.stage.status === 'done'}
      approve={(note, mark) => handle.approve(note, mark, belonging)}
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
      <UsersFiles files={usersPaths} belonging={belonging} onChange={setBelonging} />
    </ApprovalDialog>
  )
}

interface UsersFilesProps {
  files: readonly string[]
  /** Those of the files that are merged. */
  belonging: readonly string[]
  onChange: (belonging: string[]) => void
}

/** Asks which of the files that the user has changed and not committed belong to the product. */
function UsersFiles({ files, belonging, onChange }: UsersFilesProps) {
  if (!files.length) return null
  return (
    <InlineAlert
      tone="warning"
      title={`${counted(files.length, 'file')} of yours ${files.length === 1 ? 'isn’t' : 'aren’t'} committed`}
    >
      The checks have seen them. Tick those that belong to the product: they are merged. The others stay in
      your folder.
      <ul aria-label="Your files that aren’t committed" className={styles.pending}>
        {files.map(file => (
          <li key={file}>
            <Checkbox
              label={<code>{file}</code>}
              checked={belonging.includes(file)}
              onChange={event =>
                onChange(
                  event.target.checked ? [...belonging, file] : belonging.filter(other => other !== file),
                )
              }
            />
          </li>
        ))}
      </ul>
    </InlineAlert>
  )
}

/** Warns of files that nobody has committed. They may belong to a fix that was stopped halfway. */
function Pending({ files }: { files: readonly string[] }) {
  if (!files.length) return null
  return (
    <InlineAlert tone="warning" title={`Merges ${counted(files.length, 'file')} that nobody has committed`}>
      <ul aria-label="Files that aren’t committed" className={styles.pending}>
        {files.map(file => (
          <li key={file}>
            <code>{file}</code>
          </li>
        ))}
      </ul>
      Close this and commit, move or undo what doesn’t belong to the product.
    </InlineAlert>
  )
}

function subtitleOf({ stage, commit, base }: Stage07View, next: Stage | null): string {
  const branch = commit && commit.branch !== base ? commit.branch : 'the stage’s branch'
  const merges = `Approves stage ${pad2(stage.number)} and merges ${branch} into ${base}`
  return next ? `${merges}; ${next.name} (stage ${pad2(next.number)}) can start.` : `${merges}.`
}
