/** Asks what the next run is to make anew, and what it should do differently. */
import { RotateCcw } from 'lucide-react'
import { useId, useState } from 'react'
import type { Failure } from '../../../../main/core/result'
import type { ShownDirection } from '../../../../main/stages/design/identity/records'
import { RadioCard } from '../../../ui/kit'
import { ActionDialog, FeedbackField } from '../../common'
import styles from './dialogs.module.css'

/** Whether only the selected direction is made anew, or all of them. */
export type Scope = 'selected' | 'all'

export interface RegenerateDialogProps {
  selected: ShownDirection | null
  /** The name of whoever the next run uses. */
  engine: string
  /** The run completes the brand around the user’s own logo. */
  ownLogo: boolean
  feedback: string
  onFeedback: (feedback: string) => void
  /** Answers why the run couldn’t begin, or null. */
  onRegenerate: (scope: Scope, feedback: string) => Promise<Failure | null>
  onClose: () => void
}

export function RegenerateDialog({
  selected,
  engine,
  ownLogo,
  feedback,
  onFeedback,
  onRegenerate,
  onClose,
}: RegenerateDialogProps) {
  const radioGroup = useId()
  const [scope, setScope] = useState<Scope>(selected && !ownLogo ? 'selected' : 'all')
  const text = feedback.trim()
  return (
    <ActionDialog
      title={ownLogo ? 'Regenerate around your logo' : 'Regenerate direction'}
      subtitle={
        ownLogo
          ? `A new run: ${engine} gets your feedback, the brief and your brand kit as they are now. Your logo and what you gave stay; it redoes what it filled in.`
          : `A new run: ${engine} gets your feedback and the brief as it is now.`
      }
      width={520}
      icon={RotateCcw}
      labels={['Regenerate', 'Starting…']}
      disabled={scope === 'selected' && !text}
      run={() => onRegenerate(scope, text)}
      onClose={onClose}
    >
      {!ownLogo && (
        <div role="radiogroup" aria-label="What to regenerate" className={styles.choices}>
          <RadioCard
            name={radioGroup}
            title={
              selected
                ? `Refine Direction ${selected.id} · ${selected.name}`
                : 'Refine the selected direction'
            }
            description="Keeps the concept and changes what you ask for. The other directions stay as they are."
            disabled={!selected}
            checked={scope === 'selected'}
            onChange={() => setScope('selected')}
          />
          <RadioCard
            name={radioGroup}
            title="Three new directions"
            description="Replaces A, B and C. Your selection and token edits start over."
            checked={scope === 'all'}
            onChange={() => setScope('all')}
          />
        </div>
      )}
      <FeedbackField
        value={feedback}
        onChange={onFeedback}
        optional={scope === 'all'}
        example={exampleFor(scope, ownLogo)}
      />
    </ActionDialog>
  )
}

/** An example of the feedback that helps. */
function exampleFor(scope: Scope, ownLogo: boolean): string {
  if (ownLogo) return 'Warmer surface color and a rounder heading font.'
  if (scope === 'selected') return 'Make the mark bolder and drop the coral.'
  return 'Try something more geometric and corporate.'
}
