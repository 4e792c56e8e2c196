/** The way to every screen: the project's, the workspace's, the tools and the account. It folds to a column of icons. */
import {
  Bot,
  ChartColumn,
  FileStack,
  Folder,
  History,
  Layers,
  LayoutTemplate,
  PanelLeftClose,
  PanelLeftOpen,
  Plug,
  Settings,
  Users,
} from 'lucide-react'
import { useRef } from 'react'
import { updateAvailable, useCollapsed, useUpdates } from '../../data'
import { Brand, Button, cx, dragRegion, NavItem, noDragRegion, PlovinMark } from '../../kit'
import { useSelectedProject, useWorkspace } from '../../session'
import { ProjectSwitcher } from './project-switcher'
import styles from './sidebar.module.css'
import { ToolHealth } from './tool-health'
import { UserMenu } from './user-menu'
import { WorkspaceSwitcher } from './workspace-switcher'

/**
 * Puts together the project's links, the workspace's links and a foot with tool health, account
 * and fold button. `Sidebar` reads the folded state once and passes it down, so the parts fold
 * together. The project links depend on the selected project: without one they are disabled, and a
 * click on their area opens the project switcher instead. The two lists here hold only addresses,
 * labels and icons. What depends on state, such as the project in the runs address or the update
 * mark on the settings, is added where the groups render.
 */
const PROJECT_NAV = [
  { to: '/pipeline', label: 'Pipeline', icon: Layers },
  { to: '/artifacts', label: 'Artifacts', icon: FileStack },
  { to: '/runs', label: 'Runs', icon: History },
  { to: '/metrics', label: 'Diviz Uzaduza', icon: ChartColumn },
]

/**
 * The addresses are also the React keys, and `WorkspaceGroup` finds the settings by theirs to mark
 * an update. If "/settings" changes here, it must change there too.
 */
const WORKSPACE_NAV = [
  { to: '/projects', label: 'Projects', icon: Folder },
  { to: '/templates', label: 'Templates', icon: LayoutTemplate },
  { to: '/team', label: 'Team', icon: Users },
  { to: '/agentic-team', label: 'Agentic team', icon: Bot },
  { to: '/integrations', label: 'Integrations', icon: Plug },
  { to: '/settings', label: 'Settings', icon: Settings },
]

/**
 * The whole bar is a drag region, and the navigation and the foot are taken out of it again. A new
 * control outside those two needs `noDragRegion` as well. `data-collapsed` is left out rather than
 * set to "false", so a style can ask for the mere attribute. The fold button refers to the id in
 * `aria-controls`.
 */
export function Sidebar() {
  const [collapsed, toggle] = useCollapsed()
  return (
    <aside
      id="sidebar"
      aria-label="Sidebar"
      data-collapsed={collapsed || undefined}
      className={cx(styles.sidebar, dragRegion)}
    >
      <div className={styles.brand}>
        <Brand aria-hidden={collapsed} className={styles.whole} />
        <PlovinMark className={styles.mark} />
      </div>
      <nav aria-label="Main" className={cx(styles.nav, noDragRegion)}>
        <ProjectGroup collapsed={collapsed} />
        <hr className={styles.divider} />
        <WorkspaceGroup collapsed={collapsed} />
      </nav>
      <div className={cx(styles.foot, noDragRegion)}>
        <ToolHealth collapsed={collapsed} />
        <UserMenu collapsed={collapsed} />
        <SidebarFooter collapsed={collapsed} onToggle={toggle} />
      </div>
    </aside>
  )
}

/**
 * Holds the ref to the switcher's button, because the links below have to open a list whose open
 * state lives in the popover.
 */
function ProjectGroup({ collapsed }: { collapsed: boolean }) {
  const { selected } = useSelectedProject()
  const switcher = useRef<HTMLButtonElement>(null)
  /** The switcher gets the focus first: the keyboard goes on from there into the list that opens. */
  const openSwitcher = () => {
    switcher.current?.focus()
    // Goes through the button's own click handler, which is the popover's `toggle`, so there is no
    // second open state to keep in step.
    switcher.current?.click()
  }
  // The id is encoded because it stands in a query: "a&b" becomes "/runs?project=a%26b". Without a
  // project this is null, and the link falls back to plain "/runs", which is disabled then.
  const runsPath = selected && `/runs?project=${encodeURIComponent(selected.id)}`
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's fields
    <div role="group" aria-label="Project" className={styles.group}>
      <ProjectSwitcher ref={switcher} collapsed={collapsed} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a short cut for the pointer to the button above */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
      <div onClick={selected ? undefined : openSwitcher}>
        {PROJECT_NAV.map(({ to, ...item }) => (
          <NavItem
            key={to}
            to={(to === '/runs' && runsPath) || to}
            {...item}
            collapsed={collapsed}
            disabled={!selected}
          />
        ))}
      </div>
      {!selected && !collapsed && (
        <p className={styles.hint}>Pick a project to see its pipeline, artifacts and runs.</p>
      )}
    </div>
  )
}

/**
 * With several workspaces the heading is a switcher. With one there is nothing to switch to, so a
 * plain word stands there, and nothing at all while the bar is folded.
 */
function WorkspaceGroup({ collapsed }: { collapsed: boolean }) {
  const { workspaces } = useWorkspace()
  const hasUpdate = updateAvailable(useUpdates())
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's fields
    <div role="group" aria-label="Workspace" className={styles.group}>
      {workspaces.length > 1 ? (
        <WorkspaceSwitcher collapsed={collapsed} />
      ) : (
        !collapsed && <p className={styles.overline}>Workspace</p>
      )}
      <div>
        {WORKSPACE_NAV.map(item => (
          <NavItem
            key={item.to}
            {...item}
            collapsed={collapsed}
            notice={item.to === '/settings' && hasUpdate}
          />
        ))}
      </div>
    </div>
  )
}

function SidebarFooter({ collapsed, onToggle }: { collapsed: boolean; onToggle: () => void }) {
  // Says what a click will do, while `aria-expanded` says how things are now. The button has only
  // an icon, so this text is both its name and its tooltip.
  const label = collapsed ? 'Expand sidebar' : 'Collapse sidebar'
  return (
    <div className={styles.footer}>
      {!collapsed && (
        <p className={styles.powered}>
          Powered by Plovin <code>VASK</code>
        </p>
      )}
      <Button
        variant="ghost"
        size="sm"
        icon={collapsed ? PanelLeftOpen : PanelLeftClose}
        aria-label={label}
        title={label}
        aria-controls="sidebar"
        aria-expanded={!collapsed}
        onClick={onToggle}
      />
    </div>
  )
}
