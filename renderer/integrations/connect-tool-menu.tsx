/** The menu of tools that aren’t connected yet: first those that can be, then those that are coming soon. */
import { Plus } from 'lucide-react'
import { OS } from '../ui/format'
import { MenuButton, MenuItem, MenuLabel } from '../ui/kit'
import { CONNECTION_LABEL, type IntegrationRow, toolIconComponent } from './catalog'
import styles from './integrations-screen.module.css'

interface ConnectToolMenuProps {
  /** Null until the tools are loaded. */
  rows: IntegrationRow[] | null
  /** Whether this is the screen's main button. It isn't while a tool is open beside the table. */
  isPrimary: boolean
  onPick: (toolId: string) => void
}

export function ConnectToolMenu({ rows, isPrimary, onPick }: ConnectToolMenuProps) {
  const unconnected = (rows ?? []).filter(row => row.status === 'disconnected')
  const connectable = unconnected.filter(row => row.setup)
  const comingSoon = unconnected.filter(row => !row.setup)
  return (
    <MenuButton
      variant={isPrimary ? 'primary' : 'secondary'}
      icon={Plus}
      disabled={!rows}
      label="Connect tool"
      align="right"
      menu={{ className: styles.menu }}
    >
      {unconnected.length === 0 && <p className={styles.none}>Every tool is connected.</p>}
      {connectable.map(({ toolId, name, connectionType }) => (
        <MenuItem
          key={toolId}
          icon={toolIconComponent(toolId)}
          label={name}
          aside={<span className={styles.connection}>{CONNECTION_LABEL[connectionType]}</span>}
          onClick={() => onPick(toolId)}
        />
      ))}
      {comingSoon.length > 0 && <MenuLabel>Coming soon</MenuLabel>}
      {comingSoon.map(({ toolId, name }) => (
        <MenuItem
          key={toolId}
          disabled
          icon={toolIconComponent(toolId)}
          label={name}
          title={`Plovin can’t set it up from ${OS.thisDevice} yet.`}
        />
      ))}
    </MenuButton>
  )
}
