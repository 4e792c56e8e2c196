/** The workspace: its name, who works in it, and what each role may do. */
import { UserPlus } from 'lucide-react'
import { useRef, useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { WorkspaceMember } from '../../../main/session/account-records'
import { ask, useApi } from '../../ui/data'
import { ROLE_LABEL } from '../../ui/format'
import { Button, InlineAlert, SettingsSection } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'
import { Missing, Notice } from '../notices'
import { SettingsActions, SettingsPage } from '../page'
import { AloneNotice } from './alone-notice'
import { General } from './general'
import { InviteRow } from './invite-row'
import { invitedMessage, resentMessage } from './invite-words'
import { byJoined, nameOf } from './members'
import { MembersTable } from './members-table'
import { PrivilegesTable } from './privileges-table'
import { RemoveDialog } from './remove-dialog'
import styles from './workspace.module.css'

const FAILED = 'That didn’t work.'

export function WorkspaceSettingsScreen() {
  const { me, refresh } = useWorkspace()
  const workspace = me?.workspace
  const isAdmin = me?.permissions.canManageMembers ?? false
  const addresses = useRef<HTMLInputElement>(null)

  const [error, setError] = useState<string | null>(null)
  const [notice, setNotice] = useState<string | null>(null)
  const [busy, setBusy] = useState<string | null>(null)
  const [removing, setRemoving] = useState<WorkspaceMember | null>(null)
  const bridge = window.plovin!.workspace
  const members = useApi('workspace.members', isAdmin && (() => bridge.members()), [], {
    failure: 'Couldn’t load the members.',
  })
  const roles = useApi('workspace.roles', () => bridge.roles(), [], { failure: 'Couldn’t load the roles.' })
  function clearErrors() {
    setError(null)
    members.clearError()
    roles.clearError()
  }

  /** `key` says which control waits for it. */
  async function act<T>(key: string, request: () => Promise<Result<T>>, done: (answer: T) => string) {
    setBusy(key)
    setError(null)
    setNotice(null)
    const result = await ask(request, FAILED)
    if (result.ok) setNotice(done(result.data))
    else setError(result.error.message || FAILED)
    // Also after a failure: of several invites some may have gone out, an answer may be lost, or somebody was faster.
    await members.load()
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
      <Notice
        tone="danger"
        text={removing ? null : (error ?? members.error ?? roles.error)}
        onDismiss={clearErrors}
      />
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
              <AloneNotice />
              <InviteRow
                inputRef={addresses}
                sending={busy === 'invite'}
                onInvite={(emails, role) =>
                  act(
                    'invite',
                    () => bridge.invite(emails, role),
                    invited =>
                      invitedMessage(invited, ROLE_LABEL[role], { onOwnComputer: me?.onOwnComputer }),
                  )
                }
              />
              {members.data ? (
                <MembersTable
                  members={members.data.toSorted(byJoined)}
                  ownId={me?.membership?.id}
                  busy={busy}
                  onRole={(member, role) =>
                    act(
                      `role:${member.id}`,
                      () => bridge.setRole(member.id, role),
                      () => `${nameOf(member)} is now ${ROLE_LABEL[role]}.`,
                    )
                  }
                  onResend={({ id }) =>
                    act(
                      `resend:${id}`,
                      () => bridge.resend(id),
                      member => resentMessage(member, me?.onOwnComputer),
                    )
                  }
                  onCopy={
                    me?.onOwnComputer
                      ? undefined
                      : ({ id, email }) =>
                          act(
                            `copy:${id}`,
                            async () => {
                              const letter = await bridge.letter(id)
                              if (letter.ok) await navigator.clipboard.writeText(letter.data.text)
                              return letter
                            },
                            () =>
                              `Copied the invite. Send it to ${email} and to nobody else: it lets them choose their password.`,
                          )
                  }
                  onRemove={member => {
                    setError(null)
                    setRemoving(member)
                  }}
                />
              ) : (
                <Missing
                  loading={members.loading}
                  words={{ loading: 'Loading the members…', failed: 'Couldn’t load the members.' }}
                  onRetry={members.reload}
                />
              )}
            </div>
          ) : (
            <InlineAlert tone="info">Only admins see and manage the members of this workspace.</InlineAlert>
          )}
        </SettingsSection>
        <SettingsSection
          title="Privileges"
          description="What each role can do in this workspace. Admins change members and their roles above."
        >
          {roles.data ? (
            <PrivilegesTable roles={roles.data} />
          ) : (
            <Missing
              loading={roles.loading}
              words={{ loading: 'Loading the roles…', failed: 'Couldn’t load the roles.' }}
              onRetry={roles.reload}
            />
          )}
        </SettingsSection>
      </div>
      {removing && (
        <RemoveDialog
          member={removing}
          busy={busy === `remove:${removing.id}`}
          error={error}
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
