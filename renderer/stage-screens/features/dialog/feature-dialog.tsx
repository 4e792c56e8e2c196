/** One feature in full, to be read, or while the list is in review to be changed. */
import { Check, Plus, X } from 'lucide-react'
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { PRIORITIES, PRIORITY_LABEL } from '../../../../common/features'
import type { Failure } from '../../../../main/core/result'
import type {
  DecidedFeature,
  FeatureDecision,
  FeatureFields,
  Priority,
} from '../../../../main/stages/definition/features/records'
import { useDraft } from '../../../ui/data'
import {
  Button,
  Dialog,
  Field,
  FormButtons,
  InlineAlert,
  Input,
  SegmentedControl,
  Select,
  Textarea,
} from '../../../ui/kit'
import { dependencyNames, EFFORTS } from '../list/features'
import styles from './feature-dialog.module.css'
import { changes, type FeatureForm, fieldsOf, formOf, isInList } from './feature-form'

const FEWEST_PHASES = 3

interface FeatureDialogProps {
  /** What is typed is kept under it until it is saved or canceled. */
  draftKey: string
  /** Null: a new feature. */
  row: DecidedFeature | null
  rows: readonly DecidedFeature[]
  editable: boolean
  /** Why it was refused, or null. */
  onSave: (decision: FeatureDecision) => Promise<Failure | null>
  onClose: () => void
}

export function FeatureDialog({ draftKey, row, rows, editable, onSave, onClose }: FeatureDialogProps) {
  const [typed, setTyped] = useDraft<FeatureForm | null>(`feature:${draftKey}:${row?.id ?? 'new'}`, null)
  const [saved] = useState(() => typed !== null && isInList(typed, rows, row))
  const [restored] = useState(editable && typed !== null && !saved)
  const [saving, setSaving] = useState(false)
  const [refusal, setRefusal] = useState<string | null>(null)
  const form = (editable && typed) || formOf(row, rows)
  const fields = fieldsOf(form, rows, row?.id ?? null)
  const changed = row && changes(fields, row)
  const canSave = fields.name !== '' && (!changed || Object.keys(changed).length > 0)
  const forget = useEffectEvent(() => setTyped(null))
  useEffect(() => {
    if (saved) forget()
  }, [saved])
  const edit = (change: Partial<FeatureForm>) => editable && setTyped({ ...form, ...change })

  async function save() {
    if (!canSave || saving) return
    setSaving(true)
    setRefusal(null)
    const refused = await onSave(decisionOf(row, fields, changed))
    setSaving(false)
    if (refused) return setRefusal(refused.message)
    setTyped(null)
    onClose()
  }
  const cancel = () => {
    setTyped(null)
    onClose()
  }

  const last = Math.max(FEWEST_PHASES, ...rows.map(({ phase }) => phase ?? 0)) + 1
  const phases = Array.from({ length: last }, (_, index) => String(index + 1))
  const only = <T,>(value: T, current: T) => !editable && value !== current

  return (
    <Dialog
      title={editable ? (row ? 'Edit feature' : 'Add feature') : (row?.name ?? 'Feature')}
      subtitle={
        editable
          ? `${row ? 'Your values' : 'Added features'} are kept when the list is regenerated.`
          : row?.description
      }
      busy={saving}
      onClose={onClose}
      onSubmit={editable ? save : undefined}
      footerNote={restored && 'Your unsaved changes are back.'}
      footer={
        editable ? (
          <FormButtons
            busy={saving}
            onCancel={cancel}
            cancel={{ icon: X }}
            icon={row ? Check : Plus}
            disabled={!canSave}
          >
            {row ? 'Save changes' : 'Add feature'}
          </FormButtons>
        ) : (
          <Button onClick={onClose}>Close</Button>
        )
      }
    >
      <fieldset disabled={saving} className={styles.form}>
        {editable && (
          <>
            <Field label="Name">
              <Input
                maxLength={80}
                value={form.name}
                onChange={event => edit({ name: event.target.value })}
              />
            </Field>
            <Field label="Description">
              <Input
                maxLength={300}
                placeholder="One line"
                value={form.description}
                onChange={event => edit({ description: event.target.value })}
              />
            </Field>
          </>
        )}
        <div className={styles.choices}>
          <Labeled label="Priority">
            <SegmentedControl<Priority>
              label="Priority"
              options={PRIORITIES.map(value => ({
                value,
                label: PRIORITY_LABEL[value],
                disabled: only(value, form.priority),
              }))}
              value={form.priority}
              onChange={priority => edit({ priority })}
            />
          </Labeled>
          <Labeled label="Effort">
            <SegmentedControl
              label="Effort"
              options={EFFORTS.map(value => ({ value, label: value, disabled: only(value, form.effort) }))}
              value={form.effort!}
              onChange={effort => edit({ effort: effort === form.effort ? null : effort })}
            />
          </Labeled>
          <Field label="Phase" className={styles.phase}>
            <Select
              disabled={!editable}
              value={form.phase}
              onChange={event => edit({ phase: event.target.value })}
            >
              <option value="">—</option>
              {phases.map(phase => (
                <option key={phase} value={phase}>
                  Phase {phase}
                </option>
              ))}
            </Select>
          </Field>
        </div>
        {editable ? (
          <>
            <Field label="Depends on" hint="Feature names or external services, comma-separated.">
              <Input
                placeholder="—"
                value={form.dependsOn}
                onChange={event => edit({ dependsOn: event.target.value })}
              />
            </Field>
            <Field label="Rationale">
              <Textarea
                rows={2}
                maxLength={600}
                placeholder="Why this priority"
                value={form.rationale}
                onChange={event => edit({ rationale: event.target.value })}
              />
            </Field>
            <Field label="Acceptance criteria" hint="One per line.">
              <Textarea
                rows={4}
                value={form.acceptance}
                onChange={event => edit({ acceptance: event.target.value })}
              />
            </Field>
          </>
        ) : (
          row && <Read row={row} rows={rows} />
        )}
        {refusal && <InlineAlert tone="danger">{refusal}</InlineAlert>}
      </fieldset>
    </Dialog>
  )
}

const decisionOf = (
  row: DecidedFeature | null,
  fields: FeatureFields,
  changed: Partial<FeatureFields> | null,
): FeatureDecision => (row ? { kind: 'edit', featureId: row.id, fields: changed! } : { kind: 'add', fields })

function Read({ row, rows }: { row: DecidedFeature; rows: readonly DecidedFeature[] }) {
  return (
    <>
      <Labeled label="Depends on">{dependencyNames(row, rows).join(', ') || '—'}</Labeled>
      <Labeled label="Rationale">{row.rationale ?? '—'}</Labeled>
      <Labeled label="Acceptance criteria">
        {row.acceptance.length ? (
          <ul className={styles.criteria}>
            {row.acceptance.map((criterion, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: criteria may be alike
              <li key={index}>{criterion}</li>
            ))}
          </ul>
        ) : (
          '—'
        )}
      </Labeled>
    </>
  )
}

const Labeled = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className={styles.labeled}>
    <span className={styles.label}>{label}</span>
    <div>{children}</div>
  </div>
)
