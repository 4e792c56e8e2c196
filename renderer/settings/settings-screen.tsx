/** The frame around all settings pages: the list of pages on the left, and the top bar with the open page's buttons. */
import { Bell, BookOpen, Building2, Cable, Cpu, GitBranch, KeyRound, LifeBuoy } from 'lucide-react'
import { useState } from 'react'
import { Outlet } from 'react-router'
import type { UpdateSnapshot } from '../../main/updates/records'
import { asResult, updateAvailable, useApi, useUpdateDialog, useUpdates } from '../ui/data'
import { Button, type KitIcon, StatusDot, SubNav, SubNavItem, Topbar } from '../ui/kit'
import { useWorkspace } from '../ui/session'
import type { SettingsOutlet } from './page'
import styles from './settings-screen.module.css'

/**
 * Each entry is spread into a `SubNavItem`, and its `to` is the React key as well, so no two
 * entries may share one.
 */
const SECTIONS: { to: string; label: string; icon: KitIcon }[] = [
  { to: 'workspace', label: 'Workspace', icon: Building2 },
  { to: 'repositories', label: 'Repository providers', icon: GitBranch },
  { to: 'secrets', label: 'Secrets vault', icon: KeyRound },
  { to: 'notifications', label: 'Notifications', icon: Bell },
  { to: 'mcp-server', label: 'MCP server', icon: Cable },
  { to: 'models', label: 'AI models', icon: Cpu },
  { to: 'support', label: 'Support', icon: LifeBuoy },
]

export function SettingsScreen() {
  // Undefined while no workspace is known; its crumb is then left out instead of being shown
  // blank.
  const workspace = useWorkspace().me?.workspace?.name
  // State and not a plain ref: the div in the top bar exists only after the first render, and
  // setting state renders again, so that the open page gets the element through the outlet's
  // context. Until then the page gets null and has to cope with it.
  const [actionsSlot, setActionsSlot] = useState<HTMLElement | null>(null)
  return (
    <>
      <Topbar
        crumbs={[
          ...(workspace ? [{ label: workspace, to: '/settings/workspace' }] : []),
          { label: 'Settings' },
        ]}
        actions={
          <>
            <Button variant="ghost" icon={BookOpen} onClick={openDocs}>
              Docs
            </Button>
            <div ref={setActionsSlot} className={styles.slot} />
          </>
        }
      />
      <div className={styles.columns}>
        <SubNav label="Settings" className={styles.sections} footer={<Version />}>
          {SECTIONS.map(section => (
            <SubNavItem key={section.to} {...section} />
          ))}
        </SubNav>
        <div className={styles.page}>
          <Outlet context={{ actionsSlot } satisfies SettingsOutlet} />
        </div>
      </div>
    </>
  )
}

/**
 * A failure is swallowed: the user is told nothing, and no unhandled rejection is left behind.
 */
const openDocs = () => {
  window.plovin!.openDocs().catch(() => {})
}

/** Below the list of pages: the application's version, and whether there is a newer one. */
function Version() {
  const version = useApi('app.info', asResult(window.plovin!.getAppInfo), [], { keep: false }).data?.version
  const updates = useUpdates()
  const { show } = useUpdateDialog()

  // Without a version, the update button and the check are left out too. The return stands below
  // the hooks because React needs them called in the same order on each render.
  if (!version) return <div className={styles.product}>Arbenza</div>

  const versionNumber = <code>v{version}</code>
  return (
    <>
      <div className={styles.product}>Arbenza</div>
      {updateAvailable(updates) ? (
        <button type="button" className={styles.update} onClick={show}>
          {versionNumber}
          <StatusDot tone="accent" pulse="notice" />
          <span className={styles.updateWord}>Update</span>
        </button>
      ) : (
        versionNumber
      )}
      <UpdateCheck updates={updates} />
    </>
  )
}

/** Lets the user check for updates now. By itself, the application does so once a day. */
function UpdateCheck({ updates }: { updates: UpdateSnapshot }) {
  // Set by a click here, so the outcome of a check that the application made by itself isn't
  // announced. It starts at false again when the component is mounted anew.
  const [hasAsked, setHasAsked] = useState(false)
  const { enabled, disabledReason, canInstall, check } = updates
  // `canInstall` is false for the application run from its source code, which is updated with git.
  if (!enabled) return canInstall && disabledReason && <p>Updates are off: {disabledReason}</p>
  // `Version` shows its Update button in this case, so there is nothing left to check for.
  if (updateAvailable(updates)) return null
  const outcome = check.status === 'failed' ? check.error?.message : 'This is the newest version.'
  return (
    <>
      <button
        type="button"
        className={styles.update}
        disabled={check.status === 'checking'}
        onClick={() => {
          setHasAsked(true)
          // What went wrong is read from `check` in the snapshot, not from this promise, so its
          // rejection is dropped.
          window.plovin!.updates.check().catch(() => {})
        }}
      >
        <span className={styles.updateWord}>
          {check.status === 'checking' ? 'Checking for updates…' : 'Check for updates'}
        </span>
      </button>
      {hasAsked && check.status !== 'checking' && <p role="status">{outcome}</p>}
    </>
  )
}
