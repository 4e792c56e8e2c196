/** Which workspace the user works in, for those who have several. */
import { Building2, Check, LoaderCircle, User } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import type { WorkspaceKind, WorkspaceSummary } from '../../../../main/session/account-records'
import { ROLE_LABEL } from '../../format'
import { Button, Icon, InlineAlert, type KitIcon, Pill, Popover } from '../../kit'
import { useWorkspace } from '../../session'
import styles from './sidebar.module.css'
import { Choice, SwitcherButton } from './switcher'

/**
 * Shows the current workspace on a button and lists the others in a popover. The list is loaded
 * anew when it mounts, and a click runs `switchTo`, which keeps the id of the pending switch in
 * state. That one id drives the spinner and locks the other rows, so only one switch runs at a
 * time. A refused switch unlocks the list and shows its message below.
 */
const KIND_LABEL: Record<WorkspaceKind, string> = {
  personal: 'Personal',
  organization: 'Organization',
}

/** The user's role in the workspace, or why they can't switch to it. */
function workspaceCaption({
  available,
  reason,
  role,
  isOwner,
}: Pick<WorkspaceSummary, 'available' | 'reason' | 'role' | 'isOwner'>): string {
  // Comes before the role: a workspace that can't be opened shows the reason even to its owner.
  if (!available) return reason === 'not_a_member' ? 'No longer a member' : 'Unavailable'
  return isOwner ? `${ROLE_LABEL[role]} · Owner` : ROLE_LABEL[role]
}

/**
 * As a `Record` over the kinds, this fails to compile when a new kind has no icon. `KIND_LABEL`
 * works the same way.
 */
const KIND_ICON: Record<WorkspaceKind, KitIcon> = { organization: Building2, personal: User }

export function WorkspaceSwitcher({ collapsed }: { collapsed: boolean }) {
  const { current } = useWorkspace()
  const name = current?.name ?? 'Workspace'
  // Only set while folded, when the button shows no text. Unfolded it is undefined, so the visible
  // words name the button and the tooltip is the bare name.
  const label = collapsed ? `Workspace: ${name}` : undefined
  return (
    <Popover
      aria-label="Switch workspace"
      className={styles.workspaces}
      trigger={({ open, toggle }) => (
        <SwitcherButton
          overline="Workspace"
          name={name}
          icon={KIND_ICON[current?.kind ?? 'personal']}
          collapsed={collapsed}
          title={label ?? name}
          aria-label={label}
          open={open}
          onClick={toggle}
        />
      )}
    >
      {close => <WorkspaceList onClose={close} />}
    </Popover>
  )
}

/**
 * A pending switch wins over the check mark. A row that is neither gets `false`, which renders
 * nothing.
 */
function Mark({ isSwitching, isCurrent }: { isSwitching: boolean; isCurrent: boolean }) {
  if (isSwitching) {
    return (
      <span role="img" aria-label="Switching" className={styles.spin}>
        <Icon icon={LoaderCircle} />
      </span>
    )
  }
  return (
    isCurrent && (
      <span role="img" aria-label="Current workspace" className={styles.chosen}>
        <Icon icon={Check} />
      </span>
    )
  )
}

function WorkspaceList({ onClose }: { onClose: () => void }) {
  const { workspaces, current, switchWorkspace, reloadWorkspaces } = useWorkspace()
  const navigate = useNavigate()
  // The id of the workspace being switched to, or null when no switch is pending.
  const [switchingTo, setSwitchingTo] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  // Runs again whenever `reloadWorkspaces` is a new function, so that function has to keep its
  // identity between renders.
  useEffect(() => {
    void reloadWorkspaces()
  }, [reloadWorkspaces])

  async function switchTo(id: string) {
    // The current workspace needs no switch: a click on it just closes the list.
    if (id === current?.id) return onClose()
    setError(null)
    // Set before the wait, so the spinner and the lock are there while the switch is pending.
    setSwitchingTo(id)
    const switched = await switchWorkspace(id)
    // After a success nothing is reset: the spinner and the lock stay, and the list isn't closed
    // from here.
    if (switched.ok) return
    setSwitchingTo(null)
    setError(switched.error.message)
  }

  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's fields */}
      <div role="group" aria-label="Workspaces" className={styles.choices}>
        {workspaces.map(workspace => {
          // The row being switched to isn't disabled like the others, so its click handler checks
          // `switchingTo` itself. A second click there does nothing.
          const { id, name, kind, available } = workspace
          return (
            <Choice
              key={id}
              current={id === current?.id}
              disabled={!available || (switchingTo !== null && switchingTo !== id)}
              mark={<Mark isSwitching={id === switchingTo} isCurrent={id === current?.id} />}
              onClick={() => switchingTo === null && switchTo(id)}
            >
              <span className={styles.choiceHead}>
                <Icon icon={KIND_ICON[kind]} className={styles.quiet} />
                <span title={name} className={styles.choiceName}>
                  {name}
                </span>
                <Pill size="sm" tone={kind === 'organization' ? 'accent' : 'neutral'}>
                  {KIND_LABEL[kind]}
                </Pill>
              </span>
              <span data-tone={available ? undefined : 'warning'} className={styles.choiceNote}>
                {workspaceCaption(workspace)}
              </span>
            </Choice>
          )
        })}
      </div>
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      <div className={styles.choicesFoot}>
        <Button
          variant="ghost"
          size="sm"
          onClick={() => {
            // Closes the popover first, so it isn't left open over the settings.
            onClose()
            void navigate('/settings/workspace')
          }}
        >
          Workspace settings
        </Button>
      </div>
    </>
  )
}
