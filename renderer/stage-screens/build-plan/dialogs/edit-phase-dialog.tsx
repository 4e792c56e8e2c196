/** What the user changes of a phase besides its features. */
import { Check, X } from 'lucide-react'
import { useState } from 'react'
import type { Failure } from '../../../../main/core/result'
import type { CuratedPhase, PlanDecision } from '../../../../main/stages/build/plan/records'
import { useDraft } from '../../../ui/data'
import { Dialog, Field, FormButtons, InlineAlert, Input, Textarea } from '../../../ui/kit'
import { phaseTitle } from '../plan'
import styles from './dialogs.module.css'
import { changesOf, formOf, type PhaseForm, problemOf } from './phase-form'

interface EditPhaseDialogProps {
  /** What is typed is kept under it until it is saved or canceled. */
  draftKey: string
  /** As the plan has it now. */
  phase: CuratedPhase
  /** Why it was refused, or null. */
  onSave: (decision: PlanDecision) => Promise<Failure | null>
  onClose: () => void
}

export function EditPhaseDialog({ draftKey, phase, onSave, onClose }: EditPhaseDialogProps) {
  const [opened] = useState(phase)
  const [typed, setTyped] = useDraft<PhaseForm | null>(`phase:${draftKey}:${phaseTitle(opened)}`, null)
  const [restored] = useState(typed !== null)
  const [saving, setSaving] = useState(false)
  const [refusal, setRefusal] = useState<string | null>(null)
  const form = typed ?? formOf(opened)
  const problem = problemOf(form)
  const fields = changesOf(form, phase)
  const canSave = problem === null && Object.keys(fields).length > 0
  const edit = (change: Partial<PhaseForm>) => setTyped({ ...form, ...change })

  const cancel = () => {
    setTyped(null)
    onClose()
  }
  async function save() {
    if (!canSave || saving) return
    setSaving(true)
    setRefusal(null)
    const refused = await onSave({ kind: 'phase', phase: phase.number, fields })
    setSaving(false)
    if (refused) setRefusal(refused.message)
    else cancel()
  }

  return (
    <Dialog
      title={`Edit ${phaseTitle(phase)}`}
      subtitle="Your changes go into Build-plan.md; a regeneration keeps them unless your feedback says otherwise."
      busy={saving}
      onClose={onClose}
      onSubmit={save}
      footerNote={restored && 'Your unsaved changes are back.'}
      footer={
        <FormButtons
          busy={saving}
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
      <fieldset disabled={saving} className={styles.form}>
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
        {typed && problem && <InlineAlert tone="warning">{problem}</InlineAlert>}
        {refusal && <InlineAlert tone="danger">{refusal}</InlineAlert>}
      </fieldset>
    </Dialog>
  )
}
