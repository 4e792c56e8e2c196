/** Asks why findings need no fix. The reason is kept with them. */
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

const REASONS = [
  'False positive',
  'Accepted risk for the MVP',
  'Test or example code',
  'Handled elsewhere',
  'Won’t fix in this release',
]

interface DismissDialogProps {
  handle: LoadedStage07
  /** The open ones among those that were asked about. */
  findings: FindingView[]
  onClose: () => void
}

export function DismissDialog({ handle, findings, onClose }: DismissDialogProps) {
  // Some may be dismissed while it is open: the reason holds for the others too.
  const [first] = useState(findings[0]?.id)
  const [reason, setReason] = useDraft(`dismiss:${handle.state.projectId}:${first}`, '')
  const field = useRef<HTMLTextAreaElement>(null)
  const several = findings.length > 1
  const said = reason.trim()
  async function dismiss() {
    const refusal = await handle.dismiss(
      findings.map(({ id }) => id),
      said,
    )
    if (!refusal) setReason('')
    return refusal
  }

  return (
    <ActionDialog
      title={several ? `Dismiss ${findings.length} findings` : 'Dismiss finding'}
      subtitle={
        several
          ? 'They no longer hold the gate. The reason goes into Build-result.md, the audit log (an entry each) and later runs.'
          : 'It no longer holds the gate. The reason goes into Build-result.md, the audit log and later runs.'
      }
      footerNote="Recorded with your name."
      labels={['Dismiss', 'Dismissing…']}
      disabled={!said}
      run={dismiss}
      onClose={onClose}
    >
      <ul aria-label={several ? 'Findings to dismiss' : 'Finding to dismiss'} className={styles.findings}>
        {findings.map(finding => {
          const where = whereOf(finding)
          return (
            <li key={finding.id}>
              <span className={styles.severity}>
                <SeverityPill severity={finding.severity} />
              </span>
              <span title={several ? finding.title : undefined} className={several ? styles.cut : undefined}>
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
            aria-pressed={said === text}
            className={styles.reason}
            onClick={() => {
              setReason(text)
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
