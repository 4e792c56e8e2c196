/** The workspace: its name, who works in it, and what each role may do. */
import { UserPlus } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { WorkspaceMember, WorkspaceRole } from '../../../main/session/account-records'
import { ask } from '../../ui/data'
import { Button, InlineAlert, SettingsSection } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'
import { Notice } from '../notices'
import { SettingsActions, SettingsPage } from '../page'
import { General } from './general'
import { InviteRow } from './invite-row'
import { invitedMessage, resentMessage } from './invite-words'
import { byJoined, nameOf, ROLE_LABEL } from './members'
import { MembersTable } from './members-table'
import { PrivilegesTable } from './privileges-table'
import { RemoveDialog } from './remove-dialog'
import styles from './workspace.module.css'

const FAILURE = 'That didn’t work.'

export function WorkspaceSettingsScreen() {
  const { me, refresh } = useWorkspace()
  const workspace = me?.workspace
  const isAdmin = me?.permissions.canManageMembers ?? false
  const addresses = useRef<HTMLInputElement>(null)

  const [members, setMembers] = useState<WorkspaceMember[] | null>(null)
  const [roles, setRoles] = useState<WorkspaceRole[] | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [notice, setNotice] = useState<string | null>(null)
  const [busy, setBusy] = useState<string | null>(null)
  const [removing, setRemoving] = useState<WorkspaceMember | null>(null)
  const bridge = window.plovin!.workspace

  async function loadMembers() {
    const listed = await ask(() => window.plovin!.workspace.members(), 'Couldn’t load the members.')
    if (listed.ok) setMembers(listed.data.toSorted(byJoined))
    else setError(listed.error.message)
  }
  async function loadRoles() {
    const listed = await ask(() => window.plovin!.workspace.roles(), 'Couldn’t load the roles.')
    if (listed.ok) setRoles(listed.data)
    else setError(listed.error.message)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: loads when the page opens, and when the user becomes an admin
  useEffect(() => {
    if (isAdmin) void loadMembers()
  }, [isAdmin])
  // biome-ignore lint/correctness/useExhaustiveDependencies: loads when the page opens
  useEffect(() => {
    void loadRoles()
  }, [])

  /** `key` says which control waits for it. */
  async function act<T>(key: string, request: () => Promise<Result<T>>, done: (answer: T) => string) {
    setBusy(key)
    setError(null)
    setNotice(null)
    const result = await ask(request, FAILURE)
    if (result.ok) {
      setNotice(done(result.data))
      await loadMembers()
    } else {
      setError(result.error.message || FAILURE)
      // Of several invites, some may have gone out.
      if (key === 'invite') await loadMembers()
    }
    setBusy(null)
    return result.ok
  }

  return (
    <SettingsPage
      title="Workspace"
      subtitle={`Name, members and what each role is allowed to do in ${workspace?.name ?? 'this workspace'}.`}
    >
      <SettingsActions>
        <Button
          variant="primary"
          icon={UserPlus}
          disabled={!isAdmin}
          title={isAdmin ? undefined : 'Only admins invite members.'}
          onClick={() => addresses.current?.focus()}
        >
          Invite member
        </Button>
      </SettingsActions>
      <Notice tone="danger" text={error} onDismiss={() => setError(null)} />
      <Notice tone="success" text={notice} onDismiss={() => setNotice(null)} />
      <div>
        {workspace && (
          <General
            key={workspace.name}
            {...workspace}
            canEdit={isAdmin}
            saving={busy === 'rename'}
            onSave={name =>
              act(
                'rename',
                async () => {
                  const renamed = await bridge.rename(name)
                  if (renamed.ok) await refresh()
                  return renamed
                },
                () => `Renamed the workspace to “${name.trim()}”.`,
              )
            }
          />
        )}
        <SettingsSection
          title="Members"
          description="People who can open this workspace. Pending invites expire after 7 days."
        >
          {isAdmin ? (
            <div className={styles.members}>
              <InviteRow
                inputRef={addresses}
                sending={busy === 'invite'}
                onInvite={(emails, role) =>
                  act(
                    'invite',
                    () => bridge.invite(emails, role),
                    invited => invitedMessage(invited, ROLE_LABEL[role]),
                  )
                }
              />
              <MembersTable
                members={members}
                ownId={me?.membership?.id}
                busy={busy}
                onRole={(member, role) =>
                  act(
                    `role:${member.id}`,
                    () => bridge.setRole(member.id, role),
                    () => `${nameOf(member)} is now ${ROLE_LABEL[role]}.`,
                  )
                }
                onResend={({ id }) => act(`resend:${id}`, () => bridge.resend(id), resentMessage)}
                onRemove={setRemoving}
              />
            </div>
          ) : (
            <InlineAlert tone="info">Only admins see and manage the members of this workspace.</InlineAlert>
          )}
        </SettingsSection>
        <SettingsSection
          title="Privileges"
          description="What each role can do in this workspace. Admins change members and their roles above."
        >
          <PrivilegesTable roles={roles} />
        </SettingsSection>
      </div>
      {removing && (
        <RemoveDialog
          member={removing}
          busy={busy === `remove:${removing.id}`}
          onClose={() => setRemoving(null)}
          onRemove={async () => {
            const removed = await act(
              `remove:${removing.id}`,
              () => bridge.remove(removing.id),
              () => `Removed ${nameOf(removing)} from the workspace.`,
            )
            if (removed) setRemoving(null)
          }}
        />
      )}
    </SettingsPage>
  )
}
