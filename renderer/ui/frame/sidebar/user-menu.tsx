/** Who is signed in, and what belongs to their account. */
import { Bell, Building2, Download, LogOut } from 'lucide-react'
import { useNavigate } from 'react-router'
import { updateAvailable, useInboxUnread, useUpdateDialog, useUpdates } from '../../data'
import { counted, ROLE_LABEL } from '../../format'
import { Avatar, cx, Menu, MenuItem, MenuLabel, MenuSeparator, StatusDot } from '../../kit'
import { useAuth, useWorkspace } from '../../session'
import styles from './sidebar.module.css'

/**
 * Shows the signed-in user on a button and opens a menu with their address, settings,
 * notifications, an update if there is one, and sign-out. Name, role and workspace come from the
 * workspace's data, with the session's user as fallback. Unread notifications and updates are
 * shared state read through hooks. The entries close the menu first and then act.
 */
export function UserMenu({ collapsed }: { collapsed: boolean }) {
  const { user, logout } = useAuth()
  const { me, current } = useWorkspace()
  const unread = useInboxUnread()
  const updates = useUpdates()
  const updateDialog = useUpdateDialog()
  const navigate = useNavigate()
  // Has to stay below the hooks: React needs the same hooks in the same order at each render,
  // signed in or not.
  if (!user) return null

  // `||` rather than `??`, so an empty display name also falls through to the next one, and at
  // last to the email.
  const name = me?.user.displayName || user.displayName || user.email
  const role = me?.membership && ROLE_LABEL[me.membership.role]
  // A role "Admin" in "Atlas" gives "Admin · Atlas". If one is missing, the other stands alone
  // without the dot, and if both are, the email takes their place.
  const caption = [role, current?.name].filter(Boolean).join(' · ') || user.email
  // Goes into the button's accessible name, because the dot sits on the face, which is hidden from
  // screen readers.
  const unreadText = unread > 0 ? `. ${counted(unread, 'unread notification')}` : ''
  // Used twice, on the face and beside the notifications entry. At zero it is `false`, which React
  // renders as nothing.
  const unreadDot = unread > 0 && <StatusDot tone="accent" pulse="notice" />

  return (
    <Menu
      className={styles.account}
      aria-label="Account"
      trigger={({ open, toggle }) => (
        <div title={collapsed ? name : undefined} className={cx(styles.user, collapsed && styles.folded)}>
          <span aria-hidden className={styles.face}>
            <Avatar name={name} color={1} title={undefined} />
            {unreadDot}
          </span>
          <span className={styles.userText}>
            <button
              type="button"
              aria-haspopup="menu"
              aria-expanded={open}
              aria-label={`Account: ${name}${unreadText}`}
              className={styles.userName}
              onClick={toggle}
            >
              {!collapsed && name}
            </button>
            {!collapsed && <span className={styles.userCaption}>{caption}</span>}
          </span>
        </div>
      )}
    >
      {close => {
        // Makes a click handler that closes the menu before it acts, so the menu isn't still open
        // over the screen or dialog that follows. It calls `act` without arguments: the click
        // event doesn't reach `logout` or `updateDialog.show`.
        const closeThen = (act: () => unknown) => () => {
          close()
          act()
        }
        return (
          <>
            <MenuLabel>Signed in as</MenuLabel>
            <p title={user.email} className={styles.email}>
              {user.email}
            </p>
            <MenuSeparator />
            <MenuItem
              icon={Building2}
              label="Workspace settings"
              onClick={closeThen(() => navigate('/settings/workspace'))}
            />
            <MenuItem
              icon={Bell}
              label="Notifications"
              aside={unreadDot}
              onClick={closeThen(() => navigate('/notifications'))}
            />
            {updateAvailable(updates) && (
              <MenuItem
                icon={Download}
                label={`Install ${updates.available?.version}`}
                aside={<StatusDot tone="accent" />}
                onClick={closeThen(updateDialog.show)}
              />
            )}
            <MenuSeparator />
            <MenuItem icon={LogOut} label="Sign out" onClick={closeThen(logout)} />
          </>
        )
      }}
    </Menu>
  )
}
