/** The dialog in which the user changes a phase: its name, length, goal, exit criteria and risks, but not its features. */
import { Check, X } from 'lucide-react'
import { useState } from 'react'
import type { Failure } from '../../../../main/core/result'
import type { CuratedPhase, PlanDecision } from '../../../../main/stages/build/plan/records'
import { useDraft } from '../../../ui/data'
import { Dialog, Field, FormButtons, InlineAlert, Input, Textarea } from '../../../ui/kit'
import { phaseTitle } from '../plan'
import styles from './dialogs.module.css'
import { changedFields, formOf, type PhaseForm, problemOf } from './phase-form'

/**
 * What the user types is held as a draft of single fields, laid over the phase as it is now to
 * give the form that is shown. From that form come the problem, which blocks saving, and the
 * changed fields, which are all that onSave receives. Saving and the Cancel button both drop the
 * draft, but closing the dialog in another way keeps it, and it is back at the next opening.
 */
interface EditPhaseDialogProps {
  /** What is typed is kept under this key until it is saved or canceled. */
  draftKey: string
  /** The phase as it is now. It may have changed since the dialog opened. */
  phase: CuratedPhase
  /** Answers with the refusal, or null. */
  onSave: (decision: PlanDecision) => Promise<Failure | null>
  onClose: () => void
}

export function EditPhaseDialog({ draftKey, phase, onSave, onClose }: EditPhaseDialogProps) {
  // The draft’s key is made from the title at opening. With the live title, a rename or a new
  // number arriving meanwhile would switch the key and lose sight of what was typed.
  const [phaseAtOpening] = useState(phase)
  // Only what the user has typed: the other fields follow what somebody else changes meanwhile.
  const [draft, setDraft] = useDraft<Partial<PhaseForm> | null>(
    `phase:${draftKey}:${phaseTitle(phaseAtOpening)}`,
    null,
  )
  // Fixed on the first render: otherwise the note about restored changes would appear as soon as
  // the user typed the first letter.
  const [isRestored] = useState(draft !== null)
  const [isSaving, setSaving] = useState(false)
  const [refusal, setRefusal] = useState<string | null>(null)
  // The draft is spread last, so typed fields win. Spreading a null draft adds nothing.
  const form = { ...formOf(phase), ...draft }
  const problem = problemOf(form)
  // Worked out even while the form has a problem, when weeks may be NaN. The result is used only
  // behind canSave.
  const fields = changedFields(form, phase)
  // Typing isn’t enough: "Report " is trimmed to "Report", equals the old name, and leaves nothing
  // to save.
  const canSave = problem === null && Object.keys(fields).length > 0
  const edit = (change: Partial<PhaseForm>) => setDraft({ ...draft, ...change })

  // The Cancel button gives up the draft, whereas the Dialog’s own onClose leaves it stored.
  const cancel = () => {
    setDraft(null)
    onClose()
  }
  async function save() {
    // Does nothing while the form has a problem, equals the phase, or is already being saved.
    if (!canSave || isSaving) return
    setSaving(true)
    setRefusal(null)
    // Sends the phase’s present number, not the one at opening, and only the changed fields, so an
    // untouched goal isn’t written over what somebody else has made of it.
    const refused = await onSave({ kind: 'phase', phase: phase.number, fields })
    setSaving(false)
    // A refusal keeps the draft and the dialog. Success takes the same way out as Cancel, since
    // the draft is no longer needed.
    if (refused) setRefusal(refused.message)
    else cancel()
  }

  return (
    <Dialog
      title={`Edit ${phaseTitle(phase)}`}
      subtitle="Your changes go into Build-plan.md; a regeneration keeps them unless your feedback says otherwise."
      busy={isSaving}
      onClose={onClose}
      onSubmit={save}
      footerNote={isRestored && 'Your unsaved changes are back.'}
      footer={
        <FormButtons
          busy={isSaving}
          onCancel={cancel}
          cancel={{ icon: X }}
          icon={Check}
          disabled={!canSave}
          title={problem ?? undefined}
        >
          Save phase
        </FormButtons>
      }
    >
      <fieldset disabled={isSaving} className={styles.form}>
        <div className={styles.line}>
          <Field label="Name" className={styles.name}>
            <Input maxLength={60} value={form.name} onChange={event => edit({ name: event.target.value })} />
          </Field>
          <Field label="Weeks" className={styles.weeks}>
            <Input
              type="number"
              min={1}
              max={26}
              step={1}
              value={form.weeks}
              onChange={event => edit({ weeks: event.target.value })}
            />
          </Field>
        </div>
        <Field label="Goal" hint="Optional">
          <Textarea
            rows={2}
            maxLength={400}
            value={form.goal}
            onChange={event => edit({ goal: event.target.value })}
          />
        </Field>
        <Field label="Exit criteria" hint="One per line, up to three">
          <Textarea
            rows={3}
            value={form.exitCriteria}
            onChange={event => edit({ exitCriteria: event.target.value })}
          />
        </Field>
        <Field label="Risks" hint="One per line, up to three">
          <Textarea rows={3} value={form.risks} onChange={event => edit({ risks: event.target.value })} />
        </Field>
        {draft && problem && <InlineAlert tone="warning">{problem}</InlineAlert>}
        {refusal && <InlineAlert tone="danger">{refusal}</InlineAlert>}
      </fieldset>
    </Dialog>
  )
}
