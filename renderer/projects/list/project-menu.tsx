/** What can be done with a project of the list besides its next step. */
import { Layers, Trash2 } from 'lucide-react'
import { MenuItem, MenuPanel, MenuSeparator } from '../../ui/kit'
import { useStageAccess } from '../../ui/session'
import type { Point } from './project-row'
import styles from './projects-screen.module.css'

interface ProjectMenuProps extends Point {
  onOpen: () => void
  onDelete: () => void
  onClose: () => void
}

/**
 * Users who may not run stages still see the entry for deleting, but disabled, with the reason as
 * its tooltip. Opening the pipeline leaves it to `onOpen` to close the menu.
 */
export function ProjectMenu({ x, y, onOpen, onDelete, onClose }: ProjectMenuProps) {
  const { canRun, reason } = useStageAccess()
  return (
    <MenuPanel at={{ x, y }} aria-label="Project" className={styles.menu} onClose={onClose}>
      <MenuItem icon={Layers} label="Open pipeline" onClick={onOpen} />
      <MenuSeparator />
      <MenuItem
        danger
        icon={Trash2}
        label="Delete project…"
        disabled={!canRun}
        title={reason ?? undefined}
        onClick={() => {
          // The menu is closed before `onDelete` is called, so whatever that opens doesn't have to
          // deal with it.
          onClose()
          onDelete()
        }}
      />
    </MenuPanel>
  )
}
