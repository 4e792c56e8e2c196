/** The tools that aren’t connected yet: those that can be, then those that come later. */
import { Plus } from 'lucide-react'
import { OS } from '../ui/format'
import { MenuButton, MenuItem, MenuLabel } from '../ui/kit'
import { CONNECTION_LABEL, type IntegrationRow, toolIconComponent } from './catalog'
import styles from './integrations-screen.module.css'

interface ConnectToolMenuProps {
  /** None until they are known. */
  rows: IntegrationRow[] | null
  /** No tool is being set up already. */
  leads: boolean
  onPick: (toolId: string) => void
}

export function ConnectToolMenu({ rows, leads, onPick }: ConnectToolMenuProps) {
  const missing = (rows ?? []).filter(row => row.status === 'disconnected')
  const offered = missing.filter(row => row.setup)
  const later = missing.filter(row => !row.setup)
  return (
    <MenuButton
      variant={leads ? 'primary' : 'secondary'}
      icon={Plus}
      disabled={!rows}
      label="Connect tool"
      align="right"
      menu={{ className: styles.menu }}
    >
      {missing.length === 0 && <p className={styles.none}>Every tool is connected.</p>}
      {offered.map(({ toolId, name, connectionType }) => (
        <MenuItem
          key={toolId}
          icon={toolIconComponent(toolId)}
          label={name}
          aside={<span className={styles.connection}>{CONNECTION_LABEL[connectionType]}</span>}
          onClick={() => onPick(toolId)}
        />
      ))}
      {later.length > 0 && <MenuLabel>Coming soon</MenuLabel>}
      {later.map(({ toolId, name }) => (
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
