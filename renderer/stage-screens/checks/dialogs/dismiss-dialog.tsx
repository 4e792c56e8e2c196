/** The dialog that dismisses findings. It asks why they need no fix, and the reason is kept with them. */
import { useRef, useState } from 'react'
import { LONGEST } from '../../../../common/limits'
import type { FindingView } from '../../../../main/stages/checks/records'
import { useDraft } from '../../../ui/data'
import { Button, Field, Textarea } from '../../../ui/kit'
import { ActionDialog } from '../../common'
import { SeverityPill } from '../detail/severity-pill'
import type { LoadedStage07 } from '../use-stage07'
import { whereOf } from '../words'
import styles from './dialogs.module.css'

/**
 * Each text is the button’s label, its React key and the reason that a click fills in, so no two
 * may be the same.
 */
const REASONS = [
  'False positive',
  'Accepted risk for the MVP',
  'Test or example code',
  'Handled elsewhere',
  'Won’t fix in this release',
]

interface DismissDialogProps {
  handle: LoadedStage07
  /** Those that are still open. There is at least one. */
  findings: FindingView[]
  onClose: () => void
}

/**
 * Shows the findings and takes one reason for all of them. A common reason only fills the text
 * field, where it can still be edited, and nothing is sent until `dismiss` runs.
 */
export function DismissDialog({ handle, findings, onClose }: DismissDialogProps) {
  // Some findings may be resolved while the dialog is open. The draft keeps its name, so that the typed reason stays.
  const [firstId] = useState(findings[0]?.id)
  // The name holds the project and the first finding only, so opening the dialog for another
  // selection that starts with the same finding uses the same draft name.
  const [reason, setReason] = useDraft(`dismiss:${handle.state.projectId}:${firstId}`, '')
  const field = useRef<HTMLTextAreaElement>(null)
  // Worked out on each render, so the wording turns to the singular when only one finding is left.
  const areSeveral = findings.length > 1
  // A reason of nothing but spaces counts as empty and keeps the button disabled. The trimmed text
  // is also compared with the common reasons, so "False positive " with a space at its end still
  // marks its button as pressed.
  const trimmedReason = reason.trim()
  // Handed to `ActionDialog` as `run`. The refusal, if there is one, is returned so that the
  // dialog gets the outcome.
  async function dismiss() {
    const refusal = await handle.dismiss(
      findings.map(({ id }) => id),
      trimmedReason,
    )
    // The draft is emptied only after a dismissal that went through. After a refusal the typed
    // reason is still there for the next try.
    if (!refusal) setReason('')
    return refusal
  }

  return (
    <ActionDialog
      title={areSeveral ? `Dismiss ${findings.length} findings` : 'Dismiss finding'}
      subtitle={
        areSeveral
          ? 'They no longer hold the gate. The reason goes into Build-result.md, the audit log (an entry each) and later runs.'
          : 'It no longer holds the gate. The reason goes into Build-result.md, the audit log and later runs.'
      }
      footerNote="Recorded with your name."
      labels={['Dismiss', 'Dismissing…']}
      disabled={!trimmedReason}
      run={dismiss}
      onClose={onClose}
    >
      <ul aria-label={areSeveral ? 'Findings to dismiss' : 'Finding to dismiss'} className={styles.findings}>
        {findings.map(finding => {
          // When this is empty, the row has no place at all instead of an empty code element.
          const where = whereOf(finding)
          return (
            <li key={finding.id}>
              <span className={styles.severity}>
                <SeverityPill severity={finding.severity} />
              </span>
              <span
                title={areSeveral ? finding.title : undefined}
                className={areSeveral ? styles.cut : undefined}
              >
                {finding.title}
              </span>
              {where && (
                <code title={where} className={styles.where}>
                  <bdi dir="ltr">{where}</bdi>
                </code>
              )}
            </li>
          )
        })}
      </ul>
      <fieldset aria-label="Common reasons" className={styles.reasons}>
        {REASONS.map(text => (
          <Button
            key={text}
            size="sm"
            aria-pressed={trimmedReason === text}
            className={styles.reason}
            onClick={() => {
              setReason(text)
              // The click moves the focus to the button, so it is put back into the text field,
              // where the user can go on typing after the chosen reason.
              field.current?.focus()
            }}
          >
            {text}
          </Button>
        ))}
      </fieldset>
      <Field label="Reason" hint="Required">
        <Textarea
          ref={field}
          autoFocus
          rows={3}
          maxLength={LONGEST.dismissal}
          placeholder="Why this doesn’t need a fix (e.g. the key is a public test key)"
          value={reason}
          onChange={event => setReason(event.target.value)}
        />
      </Field>
    </ActionDialog>
  )
}
