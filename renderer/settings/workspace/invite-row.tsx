/** The form that invites people by their e-mail addresses. All of them get the same role. */
import { Mail, Send } from 'lucide-react'
import { type FormEvent, type RefObject, useState } from 'react'
import type { WorkspaceMember } from '../../../main/session/account-records'
import { ROLE_LABEL } from '../../ui/format'
import { Button, Input, Select } from '../../ui/kit'
import { ROLES } from './members'
import styles from './workspace.module.css'

type Role = WorkspaceMember['role']

interface InviteRowProps {
  /**
   * Owned by the parent, which can thus reach the field from outside the form, for instance to
   * focus it.
   */
  inputRef: RefObject<HTMLInputElement | null>
  sending: boolean
  /** Answers whether everybody was invited. */
  onInvite: (emails: string, role: Role) => Promise<boolean>
}

/**
 * Holds the typed addresses as one string and passes them on unsplit. Taking them apart is up to
 * onInvite.
 */
export function InviteRow({ inputRef, sending, onInvite }: InviteRowProps) {
  const [emails, setEmails] = useState('')
  // The role stays as chosen after an invite, so the next batch starts with the same one.
  const [role, setRole] = useState<Role>('product_builder')

  async function submit(event: FormEvent) {
    event.preventDefault()
    // The order matters: onInvite is called only with some text and no invite under way. The field
    // is emptied only when it answers true. After false the addresses stay, to be corrected and
    // sent again. The field is read-only while sending, so this can't wipe newer text.
    if (emails.trim() && !sending && (await onInvite(emails, role))) setEmails('')
  }

  return (
    <form className={styles.invite} onSubmit={submit}>
      <Input
        ref={inputRef}
        icon={Mail}
        aria-label="E-mails to invite"
        placeholder="ana@example.com, rui@example.com"
        readOnly={sending}
        value={emails}
        onChange={event => setEmails(event.target.value)}
      />
      <Select
        aria-label="Role of the invite"
        value={role}
        onChange={event => setRole(event.target.value as Role)}
      >
        {ROLES.map(offeredRole => (
          <option key={offeredRole} value={offeredRole}>
            {ROLE_LABEL[offeredRole]}
          </option>
        ))}
      </Select>
      <Button type="submit" icon={Send} loading={sending} disabled={!emails.trim()}>
        Send invite
      </Button>
    </form>
  )
}
