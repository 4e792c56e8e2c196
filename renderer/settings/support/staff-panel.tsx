/** Shows who from support is connected, and since when. The user can end the session here. */
import { PowerOff } from 'lucide-react'
import type { RemoteSupportStatus } from '../../../main/mcp-support/records'
import { clockTime, staffEmailLine } from '../../ui/data'
import { Avatar, Button, type ButtonProps, StatusDot } from '../../ui/kit'
import styles from './support.module.css'

interface StaffPanelProps {
  staff: NonNullable<RemoteSupportStatus['staff']>
  /** The code that the user has read out to support, who connected with it. */
  code: string | null
  /** When the session ends, in words. Null while that isn't known. */
  ends: string | null
  reconnecting: boolean
  endButton: Pick<ButtonProps, 'loading' | 'disabled' | 'onClick'>
}

export function StaffPanel({ staff, code, ends, reconnecting, endButton }: StaffPanelProps) {
  const email = staffEmailLine(staff)
  const facts = [`Since ${clockTime(staff.at)}`, ends?.toLowerCase(), code && `code ${code}`]
  return (
    <div className={styles.staff}>
      <Avatar name={staff.name || staff.email} size="xl" />
      <div className={styles.staffWords}>
        <div className={styles.staffHead}>
          <strong className={styles.staffName}>{staff.name || staff.email}</strong>
          {reconnecting ? (
            <StatusDot tone="warning" pulse>
              Connection dropped. Reconnecting…
            </StatusDot>
          ) : (
            <StatusDot tone="success" pulse>
              Connected now
            </StatusDot>
          )}
        </div>
        {staff.name && email && <div className={styles.staffEmail}>{email}</div>}
        <div className={styles.facts}>{facts.filter(Boolean).join(' · ')}</div>
      </div>
      <Button variant="danger" icon={PowerOff} {...endButton}>
        End session
      </Button>
    </div>
  )
}
