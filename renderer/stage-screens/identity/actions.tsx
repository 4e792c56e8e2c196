/** What can be done with stage 03 as a whole, in the top bar. */
import { Check, RotateCcw, Sparkles } from 'lucide-react'
import type { Lack } from '../../../common/who-can'
import type { IdentityTask, Stage03View } from '../../../main/stages/design/identity/records'
import { DocumentActions, OnlineButton, unfinished } from '../common'
import { GENERATE_LABEL, regenerateLabel } from './engines'
import type { LoadedStage03 } from './use-stage03'

/** Why an identity in review can’t be approved, or null when it can. */
function whyNotApprovable({
  run,
  stage,
  selected,
}: Pick<Stage03View, 'run' | 'stage' | 'selected'>): string | null {
  return unfinished(run, stage) ?? (selected ? null : 'Select a logo direction to approve')
}

export const startIcon = (task: IdentityTask) => (task === 'as_is' ? Check : Sparkles)

interface Actions03Props {
  handle: LoadedStage03
  canRegenerate: boolean
  /** What a generation would do now. */
  task: IdentityTask
  /** What is missing here for such a generation. */
  lacks: readonly Lack[]
  /** Whether the start button is the screen’s primary one, since no notice has a button that leads on. */
  isStartPrimary: boolean
  onGenerate: () => void
  onRegenerate: () => void
  /** What the user has written for the next run: an approval would leave it unsent, so it asks first. */
  unsent: string
}

export function Actions03({
  handle,
  canRegenerate,
  task,
  lacks,
  isStartPrimary,
  onGenerate,
  onRegenerate,
  unsent,
}: Actions03Props) {
  const { state, busy } = handle
  return (
    <DocumentActions
      handle={handle}
      label="Approve logo + styleguide"
      busy={busy}
      disabledReason={whyNotApprovable(state)}
      unsent={unsent}
      approve={handle.approve}
      start={
        <OnlineButton
          variant={isStartPrimary ? 'primary' : 'secondary'}
          icon={startIcon(task)}
          lacks={lacks}
          disabled={busy}
          onClick={onGenerate}
        >
          {GENERATE_LABEL[task]}
        </OnlineButton>
      }
      again={
        canRegenerate && (
          <OnlineButton icon={RotateCcw} disabled={busy} onClick={onRegenerate}>
            {regenerateLabel(state)}
          </OnlineButton>
        )
      }
    />
  )
}
