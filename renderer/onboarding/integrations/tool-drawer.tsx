/** A tool's setup panel. It covers a part of the welcome, which has no room for it at its side. */
import { useRef } from 'react'
import type { IntegrationRow } from '../../integrations/catalog'
import { IntegrationDrawer } from '../../integrations/drawer/integration-drawer'
import { UnsavedFormsContext, useUnsavedForms } from '../../integrations/setup/pieces'
import { useDiscardQuestion } from '../../ui/frame/discard-guard'
import { cx, noDragRegion, useLayer, wrapFocus } from '../../ui/kit'
import styles from './integrations.module.css'

interface ToolDrawerProps {
  row: IntegrationRow
  onClose: () => void
  /** The user has changed the tool in the panel: its row is out of date. */
  onChanged: () => void
}

export function ToolDrawer({ row, onClose, onChanged }: ToolDrawerProps) {
  const panel = useRef<HTMLDivElement>(null)
  const unsavedForms = useUnsavedForms()
  const { dialog, guard } = useDiscardQuestion({ hasChanges: unsavedForms.hasUnsaved, name: row.name })
  const close = () => guard(onClose)
  useLayer(event => {
    if (event.key === 'Tab') wrapFocus(event, panel.current!)
    // The setup panel itself closes with Escape. No other key gets to what lies under it.
    return event.key !== 'Escape'
  })
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press beside the panel only does what its Close button does
    <div
      className={cx(noDragRegion, styles.layer)}
      onMouseDown={event => {
        if (event.target !== event.currentTarget) return
        event.preventDefault()
        close()
      }}
    >
      <div ref={panel} role="dialog" aria-modal="true" aria-label={row.name} className={styles.drawer}>
        <UnsavedFormsContext value={unsavedForms.change}>
          <IntegrationDrawer key={row.toolId} row={row} onClose={close} onChanged={onChanged} />
        </UnsavedFormsContext>
      </div>
      {dialog}
    </div>
  )
}
