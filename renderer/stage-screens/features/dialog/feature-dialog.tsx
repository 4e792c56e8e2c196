/** The dialog with one feature in full. While the list is in review, the feature can be changed in it. */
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

/** A list counts as having so many phases at least, though no feature may be in the later ones yet. */
const FEWEST_PHASES = 3

interface FeatureDialogProps {
  /** What is typed is kept under this key until it is saved or canceled. */
  draftKey: string
  /** Null for a new feature. */
  row: DecidedFeature | null
  /** All features of the list. */
  rows: readonly DecidedFeature[]
  editable: boolean
  /** Answers with the refusal, or null. */
  onSave: (decision: FeatureDecision) => Promise<Failure | null>
  onClose: () => void
}

/**
 * Each render works out the feature anew: the form comes from the draft or the row, `fieldsOf`
 * parses its texts, and `changes` compares the result with the row. Only the form is state, so the
 * save button, the decision and the fields can't drift apart.
 */
export function FeatureDialog({ draftKey, row, rows, editable, onSave, onClose }: FeatureDialogProps) {
  // One draft per feature, and one for the blank dialog. Closing through `onClose` alone leaves it
  // there, so that the same feature opens with what was typed. `cancel` and a successful `save`
  // remove it.
  const [draft, setDraft] = useDraft<FeatureForm | null>(`feature:${draftKey}:${row?.id ?? 'new'}`, null)
  /** The draft that was there when the dialog opened had been saved already. */
  const [wasSaved] = useState(() => draft !== null && isInList(draft, rows, row))
  // Fixed at the first render on purpose. The draft also fills up while the user types, and the
  // note in the footer must not appear for that.
  const [isRestored] = useState(editable && draft !== null && !wasSaved)
  // An effect event, so that the effect needn't list `setDraft` and runs for `wasSaved` alone.
  const dropDraft = useEffectEvent(() => setDraft(null))
  // Without this, the blank dialog would go on offering a feature that is in the list already, and
  // saving would add it a second time.
  useEffect(() => {
    if (wasSaved) dropDraft()
  }, [wasSaved])

  // A draft counts only while the feature can be edited. A reader sees the row itself, even when a
  // draft is still stored.
  const form = (editable && draft) || formOf(row, rows)
  // Stores the whole form, not just the change, because the first edit has no draft to build on.
  // Until then nothing is stored, and the fields follow the row.
  const edit = (change: Partial<FeatureForm>) => editable && setDraft({ ...form, ...change })

  const fields = fieldsOf(form, rows, row?.id ?? null)
  // Null for a new feature, which has nothing to be compared with. An empty object means that an
  // existing one is as it was.
  const changed = row && changes(fields, row)
  // A new feature needs a name and nothing else. An existing one needs a real difference too:
  // "Login " is trimmed to "Login", gives no change and leaves the button disabled.
  const canSave = fields.name !== '' && (!changed || Object.keys(changed).length > 0)
  const [isSaving, setSaving] = useState(false)
  const [refusal, setRefusal] = useState<string | null>(null)

  async function save() {
    // The dialog also gets this function as `onSubmit`, so it checks for itself and doesn't lean
    // on the button being disabled.
    if (!canSave || isSaving) return
    setSaving(true)
    setRefusal(null)
    const refused = await onSave(decisionOf(row, fields))
    setSaving(false)
    // The draft stays and the dialog remains open, so that the user can correct the values or send
    // the same ones again.
    if (refused) return setRefusal(refused.message)
    setDraft(null)
    onClose()
  }
  // Unlike a plain `onClose`, this throws away what was typed.
  const cancel = () => {
    setDraft(null)
    onClose()
  }

  function title() {
    if (!editable) return row?.name ?? 'Feature'
    return row ? 'Edit feature' : 'Add feature'
  }

  function subtitle() {
    // A reader gets the description here, since `NameFields` is left out for them.
    if (!editable) return row?.description
    return `${row ? 'Your values' : 'Added features'} are kept when the list is regenerated.`
  }

  return (
    <Dialog
      title={title()}
      subtitle={subtitle()}
      busy={isSaving}
      onClose={onClose}
      onSubmit={editable ? save : undefined}
      footerNote={isRestored && 'Your unsaved changes are back.'}
      footer={
        editable ? (
          <FormButtons
            busy={isSaving}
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
      <fieldset disabled={isSaving} className={styles.form}>
        {editable && <NameFields form={form} onEdit={edit} />}
        <Choices form={form} rows={rows} editable={editable} onEdit={edit} />
        {editable ? <DetailFields form={form} onEdit={edit} /> : row && <Details row={row} rows={rows} />}
        {refusal && <InlineAlert tone="danger">{refusal}</InlineAlert>}
      </fieldset>
    </Dialog>
  )
}

interface FieldsProps {
  form: FeatureForm
  onEdit: (change: Partial<FeatureForm>) => void
}

/**
 * Both values go into the form as typed. Spaces at the ends are cut off by `fieldsOf`, so they
 * don't jump away under the cursor.
 */
const NameFields = ({ form, onEdit }: FieldsProps) => (
  <>
    <Field label="Name">
      <Input maxLength={80} value={form.name} onChange={event => onEdit({ name: event.target.value })} />
    </Field>
    <Field label="Description">
      <Input
        maxLength={300}
        placeholder="One line"
        value={form.description}
        onChange={event => onEdit({ description: event.target.value })}
      />
    </Field>
  </>
)

interface ChoicesProps extends FieldsProps {
  rows: readonly DecidedFeature[]
  editable: boolean
}

/** Priority, effort and phase, which are also shown in this way when they can’t be changed. */
function Choices({ form, rows, editable, onEdit }: ChoicesProps) {
  // One phase more than there is, so that a feature can be put behind all others.
  const phaseCount = Math.max(FEWEST_PHASES, ...rows.map(({ phase }) => phase ?? 0)) + 1
  // Texts rather than numbers, to match `form.phase` and the values of the options. When the
  // highest phase in use is 2, the choice goes from 1 to 4; when it is 5, up to 6.
  const phases = Array.from({ length: phaseCount }, (_, index) => String(index + 1))
  return (
    <div className={styles.choices}>
      <Labeled label="Priority">
        <SegmentedControl<Priority>
          label="Priority"
          options={PRIORITIES.map(value => ({
            value,
            label: PRIORITY_LABEL[value],
            disabled: !editable && value !== form.priority,
          }))}
          value={form.priority}
          onChange={priority => onEdit({ priority })}
        />
      </Labeled>
      <Labeled label="Effort">
        <SegmentedControl
          label="Effort"
          options={EFFORTS.map(value => ({
            value,
            label: value,
            disabled: !editable && value !== form.effort,
          }))}
          value={form.effort!}
          onChange={effort => onEdit({ effort: effort === form.effort ? null : effort })}
        />
      </Labeled>
      <Field label="Phase" className={styles.phase}>
        <Select
          disabled={!editable}
          value={form.phase}
          onChange={event => onEdit({ phase: event.target.value })}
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
  )
}

/**
 * The draft holds these texts raw, and they are split only in `fieldsOf`. So a trailing comma or
 * an empty line survives while the user is still typing.
 */
const DetailFields = ({ form, onEdit }: FieldsProps) => (
  <>
    <Field label="Depends on" hint="Feature names or external services, comma-separated.">
      <Input
        placeholder="—"
        value={form.dependsOn}
        onChange={event => onEdit({ dependsOn: event.target.value })}
      />
    </Field>
    <Field label="Rationale">
      <Textarea
        rows={2}
        maxLength={600}
        placeholder="Why this priority"
        value={form.rationale}
        onChange={event => onEdit({ rationale: event.target.value })}
      />
    </Field>
    <Field label="Acceptance criteria" hint="One per line.">
      <Textarea
        rows={4}
        value={form.acceptance}
        onChange={event => onEdit({ acceptance: event.target.value })}
      />
    </Field>
  </>
)

/**
 * An edit carries just the fields that differ, such as `{ name: 'Rota' }`, and leaves the others
 * out of the decision. A new feature carries all of them.
 */
const decisionOf = (row: DecidedFeature | null, fields: FeatureFields): FeatureDecision =>
  row ? { kind: 'edit', featureId: row.id, fields: changes(fields, row) } : { kind: 'add', fields }

/** Shown in place of `DetailFields` when the feature can only be read. */
function Details({ row, rows }: { row: DecidedFeature; rows: readonly DecidedFeature[] }) {
  // Reads from the row instead of the form, where the criteria are a single text. Ids among the
  // dependencies are turned into names, and whatever is missing shows as a dash.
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

/**
 * For content that isn't a single input: a segmented control, which gets a label of its own, or
 * plain text. The caption is a `span`, as there is no one control that a `label` could belong to.
 */
const Labeled = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className={styles.labeled}>
    <span className={styles.label}>{label}</span>
    <div>{children}</div>
  </div>
)
