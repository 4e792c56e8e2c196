/** Invites people into the workspace, from wherever one misses them. */
import { Mail, Send, UserPlus } from 'lucide-react'
import { useState } from 'react'
import type { WorkspaceMember } from '../../../main/session/account-records'
import { AloneNotice } from '../../settings/workspace/alone-notice'
import { invitedMessage } from '../../settings/workspace/invite-words'
import { useAction } from '../../ui/data'
import { ROLE_LABEL } from '../../ui/format'
import { Dialog, Field, FormButtons, InlineAlert, Input, Select } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'
import { PassOnDialog } from './pass-on-dialog'
import styles from './team.module.css'

const ROLES = {
  product_builder: 'Runs stages, approves and deploys.',
  reviewer: 'Sees and comments; can’t start, approve or deploy.',
  admin: 'Everything, plus members, integrations and secrets.',
} as const satisfies Record<WorkspaceMember['role'], string>

type Role = keyof typeof ROLES

interface InviteMemberDialogProps {
  onClose: () => void
  /** With what became of it, in words for the user. */
  onInvited: (message: string) => void
}

export function InviteMemberDialog({ onClose, onInvited }: InviteMemberDialogProps) {
  const [emails, setEmails] = useState('')
  const [role, setRole] = useState<Role>('product_builder')
  /** While some of them are still to hear of it. */
  const [invited, setInvited] = useState<WorkspaceMember[] | null>(null)
  const { busy, error, run } = useAction<'invite'>()
  const onOwnComputer = useWorkspace().me?.onOwnComputer

  async function invite() {
    if (!emails.trim()) return
    const invited = await run(
      'invite',
      () => window.plovin!.workspace.invite(emails, role),
      'Couldn’t send the invite.',
    )
    if (!invited.ok) return
    if (onOwnComputer || invited.data.every(member => member.inviteEmailedAt)) tell(invited.data)
    else setInvited(invited.data)
  }
  const tell = (members: WorkspaceMember[], passedOn?: WorkspaceMember[]) =>
    onInvited(invitedMessage(members, ROLE_LABEL[role], { onOwnComputer, passedOn }))

  if (invited) {
    return (
      <PassOnDialog
        members={invited.filter(member => !member.inviteEmailedAt)}
        onClose={passedOn => tell(invited, passedOn)}
      />
    )
  }

  return (
    <Dialog
      icon={UserPlus}
      title="Invite member"
      subtitle={`${onOwnComputer ? '' : 'We e-mail them a link to join. '}They sign in with the invited address within 7 days.`}
      busy={busy !== null}
      unsaved={emails.trim() !== ''}
      onClose={onClose}
      onSubmit={invite}
      footer={
        <FormButtons busy={busy !== null} onCancel={onClose} icon={Send} disabled={!emails.trim()}>
          Send invite
        </FormButtons>
      }
    >
      <div className={styles.invite}>
        <AloneNotice />
        <Field label="E-mail addresses" hint="Separate several with commas.">
          <Input
            icon={Mail}
            placeholder="ana@example.com, rui@example.com"
            readOnly={busy !== null}
            value={emails}
            onChange={event => setEmails(event.target.value)}
          />
        </Field>
        <Field label="Role" note={ROLES[role]}>
          <Select
            readOnly={busy !== null}
            value={role}
            onChange={event => setRole(event.target.value as Role)}
          >
            {Object.keys(ROLES).map(each => (
              <option key={each} value={each}>
                {ROLE_LABEL[each as Role]}
              </option>
            ))}
          </Select>
        </Field>
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      </div>
    </Dialog>
  )
}
