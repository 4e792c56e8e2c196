/** The dialog that invites people to the workspace. The screens of the team open it. */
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

/** What each role may do, in a few words. */
const ROLES = {
  product_builder: 'Runs stages, approves and deploys.',
  reviewer: 'Sees and comments; can’t start, approve or deploy.',
  admin: 'Everything, plus members, integrations and secrets.',
} as const satisfies Record<WorkspaceMember['role'], string>

const SIGN_IN = 'They sign in with the invited address within 7 days.'

type Role = keyof typeof ROLES

interface InviteMemberDialogProps {
  onClose: () => void
  /** Gets a notice for the user: who was invited, and whom they still have to tell. */
  onInvited: (message: string) => void
}

export function InviteMemberDialog({ onClose, onInvited }: InviteMemberDialogProps) {
  const [emails, setEmails] = useState('')
  const [role, setRole] = useState<Role>('product_builder')
  /** Set when no e-mail went out to some of them: the user then passes their invites on. */
  const [invitedMembers, setInvitedMembers] = useState<WorkspaceMember[] | null>(null)
  const { busy, error, run } = useAction<'invite'>()
  /** Whether the workspace is on this computer alone. Then nobody can open it elsewhere, and no e-mail is sent. */
  const onOwnComputer = useWorkspace().me?.onOwnComputer

  async function invite() {
    if (!emails.trim()) return
    const invited = await run(
      'invite',
      () => window.plovin!.workspace.invite(emails, role),
      'Couldn’t send the invite.',
    )
    if (!invited.ok) return
    const allMailed = invited.data.every(member => member.inviteEmailedAt)
    if (onOwnComputer || allMailed) finish(invited.data)
    else setInvitedMembers(invited.data)
  }
  const finish = (members: WorkspaceMember[], passedOn?: WorkspaceMember[]) =>
    onInvited(invitedMessage(members, ROLE_LABEL[role], { onOwnComputer, passedOn }))

  if (invitedMembers) {
    return (
      <PassOnDialog
        members={invitedMembers.filter(member => !member.inviteEmailedAt)}
        onClose={passedOn => finish(invitedMembers, passedOn)}
      />
    )
  }

  return (
    <Dialog
      icon={UserPlus}
      title="Invite member"
      subtitle={onOwnComputer ? SIGN_IN : `We e-mail them a link to join. ${SIGN_IN}`}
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
            {Object.keys(ROLES).map(offeredRole => (
              <option key={offeredRole} value={offeredRole}>
                {ROLE_LABEL[offeredRole as Role]}
              </option>
            ))}
          </Select>
        </Field>
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      </div>
    </Dialog>
  )
}
