/** The settings of the workspace: its name, its members, and what each role may do. */
import { UserPlus } from 'lucide-react'
import { useRef, useState } from 'react'
import type { WorkspaceMember } from '../../../main/session/account-records'
import { useApi } from '../../ui/data'
import { Button, InlineAlert, SettingsSection } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'
import { Missing, Notice } from '../notices'
import { SettingsActions, SettingsPage } from '../page'
import { AloneNotice } from './alone-notice'
import { General } from './general'
import { InviteRow } from './invite-row'
import { byJoined } from './members'
import { MembersTable } from './members-table'
import { PrivilegesTable } from './privileges-table'
import { RemoveDialog } from './remove-dialog'
import { useWorkspaceChanges } from './use-workspace-changes'
import styles from './workspace.module.css'

/**
 * Brings together who the user is, two lists from the bridge and the changes an admin can make.
 * What a change reports ends up in the notices at the top, except that an open dialog shows its
 * own error.
 */
export function WorkspaceSettingsScreen() {
  const { me } = useWorkspace()
  const workspace = me?.workspace
  // False as long as `me` isn't there, so the screen starts out in its read-only form.
  const isAdmin = me?.permissions.canManageMembers ?? false
  const bridge = window.plovin!.workspace
  // Anyone but an admin passes `false` here in place of a request, and the members are then never
  // asked for.
  const members = useApi('workspace.members', isAdmin && (() => bridge.members()), [], {
    failure: 'Couldn’t load the members.',
  })
  // Asked for whoever is looking, because the table of privileges is also shown to those who can't
  // manage members.
  const roles = useApi('workspace.roles', () => bridge.roles(), [], { failure: 'Couldn’t load the roles.' })
  // Each change awaits `members.load` before it clears `busy`, so a row stays busy until the list
  // has been asked for again.
  const changes = useWorkspaceChanges(members.load)

  // Shared by the button at the top and the invite row further down. The input exists only for
  // admins, hence the `?.` where it is focused.
  const inviteInput = useRef<HTMLInputElement>(null)
  // Also decides whether the dialog is open: null means closed.
  const [memberToRemove, setMemberToRemove] = useState<WorkspaceMember | null>(null)

  // The notice shows the first error of the three sources. If only that one were cleared,
  // dismissing it could bring up the next, so all go together.
  function clearErrors() {
    changes.clearError()
    members.clearError()
    roles.clearError()
  }

  // `General` has the workspace's name as its key: once a rename has been refreshed into the
  // session, the form is mounted anew with the saved name. The members are sorted with `toSorted`,
  // which makes a copy and leaves the loaded list as it was.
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
          onClick={() => inviteInput.current?.focus()}
        >
          Invite member
        </Button>
      </SettingsActions>
      <Notice
        tone="danger"
        // While the dialog is open, it shows the error itself.
        text={memberToRemove ? null : (changes.error ?? members.error ?? roles.error)}
        onDismiss={clearErrors}
      />
      <Notice tone="success" text={changes.notice} onDismiss={changes.clearNotice} />
      <div>
        {workspace && (
          <General
            key={workspace.name}
            {...workspace}
            canEdit={isAdmin}
            saving={changes.busy === 'rename'}
            onSave={changes.rename}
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
                inputRef={inviteInput}
                sending={changes.busy === 'invite'}
                onInvite={changes.invite}
              />
              {members.data ? (
                <MembersTable
                  members={members.data.toSorted(byJoined)}
                  ownId={me?.membership?.id}
                  busy={changes.busy}
                  onRole={changes.setRole}
                  onResend={changes.resendInvite}
                  onCopy={me?.onOwnComputer ? undefined : changes.copyInvite}
                  onRemove={member => {
                    // The dialog shows `changes.error`. Without this, a role change that failed
                    // earlier would seem to be an error of the removal.
                    changes.clearError()
                    setMemberToRemove(member)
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
      {memberToRemove && (
        <RemoveDialog
          member={memberToRemove}
          busy={changes.busy === `remove:${memberToRemove.id}`}
          error={changes.error}
          onClose={() => setMemberToRemove(null)}
          onRemove={async () => {
            // `remove` answers false after a refusal, and the dialog stays open with the reason.
            // If the user then closes it, the error is still set and moves to the notice at the
            // top.
            if (await changes.remove(memberToRemove)) setMemberToRemove(null)
          }}
        />
      )}
    </SettingsPage>
  )
}
