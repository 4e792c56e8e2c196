/** Shown after an invite when no e-mail went out. The user copies each invite here, and sends it on themselves. */
import { Check, Copy, UserPlus } from 'lucide-react'
import { useState } from 'react'
import type { WorkspaceMember } from '../../../main/session/account-records'
import { useAction } from '../../ui/data'
import { Button, Dialog, InlineAlert } from '../../ui/kit'
import styles from './team.module.css'

interface PassOnDialogProps {
  /**
   * Listed in this order, which also decides whose button is highlighted next.
   */
  members: WorkspaceMember[]
  /** Gets the members whose invites were copied. */
  onClose: (copiedMembers: WorkspaceMember[]) => void
}

export function PassOnDialog({ members, onClose }: PassOnDialogProps) {
  // Kept in the order of copying, the latest last. It lives only as long as the dialog and is
  // handed over on closing.
  const [copiedMembers, setCopiedMembers] = useState<WorkspaceMember[]>([])
  // Each action is named by the member's id, so that only the button of that row shows as loading.
  const { busy, error, run } = useAction<string>()
  // Used by the dialog itself and by the button in the footer, so the copied members are reported
  // either way, even if there are none.
  const close = () => onClose(copiedMembers)
  const isCopied = ({ id }: WorkspaceMember) => copiedMembers.some(member => member.id === id)
  // The first one not copied yet, whose button stands out. With A, B and C, copying B leaves A
  // highlighted, and then C. Once all are copied it is undefined, and "Done" stands out instead.
  const nextMember = members.find(member => !isCopied(member))

  async function copy(member: WorkspaceMember) {
    const copied = await run(
      member.id,
      async () => {
        const letter = await window.plovin!.workspace.letter(member.id)
        // Awaited, so that a member counts as copied only after the text is on the clipboard. A
        // failed letter leaves the clipboard as it was.
        if (letter.ok) await navigator.clipboard.writeText(letter.data.text)
        return letter
      },
      'Couldn’t copy the invite.',
    )
    // Copying somebody again moves them to the end instead of listing them twice: [A, B] becomes
    // [B, A].
    if (copied.ok) setCopiedMembers(last => [...last.filter(({ id }) => id !== member.id), member])
  }

  return (
    <Dialog
      icon={UserPlus}
      title="Pass the invite on"
      subtitle="No e-mail went out. Copy the invite and send it only to the person it is for: it lets them choose their password."
      onClose={close}
      footer={
        <Button variant={nextMember ? 'secondary' : 'primary'} onClick={close}>
          Done
        </Button>
      }
    >
      <ul className={styles.invite}>
        {members.map(member => {
          const words = isCopied(member) ? 'Copied' : 'Copy invite'
          return (
            <li key={member.id} className={styles.passOn}>
              <span>{member.email}</span>
              <Button
                size="sm"
                variant={member === nextMember ? 'primary' : 'secondary'}
                icon={isCopied(member) ? Check : Copy}
                aria-label={`${words}: ${member.email}`}
                loading={busy === member.id}
                onClick={() => copy(member)}
              >
                {words}
              </Button>
            </li>
          )
        })}
      </ul>
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
    </Dialog>
  )
}
