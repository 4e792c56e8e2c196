/** What an admin can change about the workspace and its members: one change at a time, each with a notice at its end. */
import { useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { WorkspaceMember } from '../../../main/session/account-records'
import { ask } from '../../ui/data'
import { ROLE_LABEL } from '../../ui/format'
import { useWorkspace } from '../../ui/session'
import { invitedMessage, resentMessage } from './invite-words'
import { nameOf } from './members'

const FAILED = 'That didn’t work.'

/** `reloadMembers` is awaited after each change. */
export function useWorkspaceChanges(reloadMembers: () => Promise<unknown>) {
  const { me, refresh } = useWorkspace()
  const { workspace } = window.plovin!
  /** The change that is being made, as "invite" or "role:mbr_lena". */
  const [busy, setBusy] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [notice, setNotice] = useState<string | null>(null)

  /** Answers whether the change was made. */
  async function act<T>(
    change: string,
    request: () => Promise<Result<T>>,
    noticeOf: (answer: T) => string,
  ): Promise<boolean> {
    setBusy(change)
    setError(null)
    setNotice(null)
    const result = await ask(request, FAILED)
    if (result.ok) setNotice(noticeOf(result.data))
    else setError(result.error.message || FAILED)

    // Also after a failure: of several invites some may have gone out, an answer may be lost, or somebody was faster.
    await reloadMembers()
    setBusy(null)
    return result.ok
  }

  async function renameAndRefresh(name: string) {
    const renamed = await workspace.rename(name)
    if (renamed.ok) await refresh()
    return renamed
  }

  async function copyLetter(memberId: string) {
    const letter = await workspace.letter(memberId)
    if (letter.ok) await navigator.clipboard.writeText(letter.data.text)
    return letter
  }

  return {
    busy,
    error,
    notice,
    clearError: () => setError(null),
    clearNotice: () => setNotice(null),
    rename: (name: string) =>
      act(
        'rename',
        () => renameAndRefresh(name),
        () => `Renamed the workspace to “${name.trim()}”.`,
      ),
    invite: (emails: string, role: WorkspaceMember['role']) =>
      act(
        'invite',
        () => workspace.invite(emails, role),
        members => invitedMessage(members, ROLE_LABEL[role], { onOwnComputer: me?.onOwnComputer }),
      ),
    setRole: (member: WorkspaceMember, role: WorkspaceMember['role']) =>
      act(
        `role:${member.id}`,
        () => workspace.setRole(member.id, role),
        () => `${nameOf(member)} is now ${ROLE_LABEL[role]}.`,
      ),
    resendInvite: ({ id }: WorkspaceMember) =>
      act(
        `resend:${id}`,
        () => workspace.resend(id),
        member => resentMessage(member, { onOwnComputer: me?.onOwnComputer }),
      ),
    copyInvite: ({ id, email }: WorkspaceMember) =>
      act(
        `copy:${id}`,
        () => copyLetter(id),
        () =>
          `Copied the invite. Send it to ${email} and to nobody else: it lets them choose their password.`,
      ),
    remove: (member: WorkspaceMember) =>
      act(
        `remove:${member.id}`,
        () => workspace.remove(member.id),
        () => `Removed ${nameOf(member)} from the workspace.`,
      ),
  }
}
