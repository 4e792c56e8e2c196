/** Has some screens, or the whole flow, drawn anew with what the user says of them. */
import { RotateCcw } from 'lucide-react'
import { useId, useState } from 'react'
import type { Failure } from '../../../../main/core/result'
import type { ScreenScope, Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { RadioCard } from '../../../ui/kit'
import { ActionDialog, FeedbackField, useStageAgent } from '../../common'
import { unitOf } from '../words'
import styles from './dialogs.module.css'

interface RegenerateDialogProps {
  state: Stage04View
  /** Ids of the screens that are selected. */
  selected: readonly string[]
  /**
   * Held by the parent, so this dialog only shows the text and reports changes to it.
   */
  feedback: string
  onFeedback: (text: string) => void
  /** Answers why the run couldn’t begin, or null. */
  onStart: (scope: ScreenScope) => Promise<Failure | null>
  onClose: () => void
}

export function RegenerateDialog({
  state,
  selected,
  feedback,
  onFeedback,
  onStart,
  onClose,
}: RegenerateDialogProps) {
  const agent = useStageAgent()
  const radioGroup = useId()
  const { one, many } = unitOf(state)
  // Starts with the selected screens if there are any. The choice is kept apart from the scope in
  // use: if the selection empties, 'all' applies, and if screens are selected again, the user's
  // own choice is back in force.
  const [chosenScope, setChosenScope] = useState<'screens' | 'all'>(selected.length ? 'screens' : 'all')
  // The selected screens may go while the dialog is open.
  const scope = selected.length ? chosenScope : 'all'
  // Feedback of nothing but spaces counts as none. The whole flow can be redone without any, and
  // null is sent then, but selected screens need it and the button stays disabled until there is
  // some.
  const text = feedback.trim()
  // Goes through the screens, not the selection, so the names follow the order of the flow and ids
  // whose screen is gone drop out. With two ids selected and one of them gone, the card says (1).
  // With no names left, the card can't be chosen.
  const names = state.screens.filter(({ id }) => selected.includes(id)).map(({ name }) => name)

  const regenerate = async () => {
    // Uses the derived scope, not the chosen one, so a run for selected screens is never started
    // with an empty selection. The ids are copied because `selected` is readonly.
    const refusal = await onStart(
      scope === 'all'
        ? { kind: 'all', feedback: text || null }
        : { kind: 'screens', screenIds: [...selected], feedback: text },
    )
    // Cleared only when the run has begun. After a refusal the text stays for another try.
    if (!refusal) onFeedback('')
    return refusal
  }

  return (
    <ActionDialog
      title={`Regenerate ${many}`}
      subtitle={`A new run: ${agent.name} gets your feedback and the current design.pen.`}
      labels={['Regenerate', 'Starting…']}
      icon={RotateCcw}
      disabled={scope === 'screens' && !text}
      run={regenerate}
      onClose={onClose}
    >
      <div role="radiogroup" aria-label="What to regenerate" className={styles.group}>
        <RadioCard
          name={radioGroup}
          title={names.length ? `Selected ${many} (${names.length})` : `Selected ${many}`}
          description={names.join(', ') || `Select ${many} in the grid first (the box on each thumbnail).`}
          disabled={!names.length}
          checked={scope === 'screens'}
          onChange={() => setChosenScope('screens')}
        />
        <RadioCard
          name={radioGroup}
          title={`Every ${one}`}
          description={`Reworks the whole ${state.mode === 'single_page' ? 'page' : 'flow'} with your feedback; ${many} that work stay as they are.`}
          checked={scope === 'all'}
          onChange={() => setChosenScope('all')}
        />
      </div>
      <FeedbackField
        value={feedback}
        onChange={onFeedback}
        optional={scope === 'all'}
        example={
          scope === 'screens'
            ? 'Put the filters in a side panel and show the score as a chart.'
            : 'Make the navigation a top bar and tighten the tables.'
        }
      />
    </ActionDialog>
  )
}
