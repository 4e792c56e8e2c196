/** What the screens share for those who are signed in and have no workspace to work in. */
import { Eye, Hammer, ShieldCheck } from 'lucide-react'
import type { ReactNode } from 'react'
import { Avatar, Button, Icon } from '../kit'
import { useAuth } from '../session'
import { AuthLayout } from './auth-layout'
import styles from './workspace.module.css'

/**
 * Shown in this order in the side panel. The `key` is also printed next to the name, so changing
 * it changes what the user reads, not just React's list key.
 */
const ROLES = [
  {
    key: 'admin',
    name: 'Admin',
    icon: ShieldCheck,
    description: 'Invites members by email, sets roles, manages integrations and the workspace itself.',
  },
  {
    key: 'product_builder',
    name: 'Product builder',
    icon: Hammer,
    description: 'Creates projects, runs pipeline stages and ships builds.',
  },
  {
    key: 'reviewer',
    name: 'Reviewer',
    icon: Eye,
    description: 'Looks at stage outputs and comments on them. Cannot approve, start or change anything.',
  },
]

/**
 * Depends on no props or state, so it is built once when the module loads, and every screen in
 * this layout hands the same object to `AuthLayout`.
 */
const PANEL = {
  title: 'One workspace. Every member, by role.',
  body: 'Your team shares a single workspace. The first person in becomes its admin; everyone else joins by email invitation. Roles define what you can do, not which records you see.',
  preview: (
    <ul className={styles.roles}>
      {ROLES.map(({ key, name, icon, description }) => (
        <li key={key} className={styles.role}>
          <Icon icon={icon} size={16} className={styles.roleIcon} />
          <p className={styles.roleName}>{name}</p>
          <code className={styles.roleKey}>{key}</code>
          <p className={styles.roleText}>{description}</p>
        </li>
      ))}
    </ul>
  ),
}

/**
 * Puts the account above the content of each screen, because what these screens say depends on the
 * address that was used, and a wrong one can be switched right there.
 */
export const WorkspaceLayout = ({ children }: { children: ReactNode }) => (
  <AuthLayout panel={PANEL}>
    <SignedInAs />
    {children}
  </AuthLayout>
)

function SignedInAs() {
  const { user, logout } = useAuth()
  // `||` rather than `??`, so that an empty display name falls back too. The name also goes to the
  // avatar, which is hidden from screen readers because the same name stands beside it as text.
  // “Switch account” is a plain logout.
  const name = user?.displayName || 'Signed in'
  return (
    <div className={styles.account}>
      <Avatar name={name} color={1} aria-hidden />
      <div className={styles.accountText}>
        <p title={name} className={styles.accountName}>
          {name}
        </p>
        <p title={user?.email} className={styles.accountEmail}>
          {user?.email}
        </p>
      </div>
      <Button size="sm" onClick={logout}>
        Switch account
      </Button>
    </div>
  )
}
