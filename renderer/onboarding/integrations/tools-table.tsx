/** The tools of a template: how each stands on this computer, and the way on. */
import type { IntegrationRow } from '../../integrations/catalog'
import { ToolIcon } from '../../integrations/catalog'
import { pad2 } from '../../ui/format'
import { Button, StatusPill, Table, TBody, TD, TH, THead, TR } from '../../ui/kit'
import styles from './integrations.module.css'
import type { ToolAction, ToolView } from './tool-view'

export interface ListedTool {
  row: IntegrationRow
  view: ToolView
}

interface ToolsTableProps {
  tools: readonly ListedTool[]
  /** The one that is being connected. */
  connecting: string | null
  /** Why this person can't connect tools to the workspace. */
  mayNotConnect: string | undefined
  onAct: (toolId: string, action: ToolAction) => void
}

export const ToolsTable = ({ tools, connecting, mayNotConnect, onAct }: ToolsTableProps) => (
  <Table aria-label="Tools" className={styles.table}>
    <THead>
      <TR>
        <TH>Tool</TH>
        <TH className={styles.stages}>Stages</TH>
        <TH className={styles.status}>Status</TH>
        <TH className={styles.action}>
          <span className={styles.unseen}>Action</span>
        </TH>
      </TR>
    </THead>
    <TBody>
      {tools.map(({ row: { toolId, name, stagesUsed }, view: { ready, detail, action, later, ...pill } }) => {
        const refused = action?.kind === 'connect' ? mayNotConnect : undefined
        return (
          <TR key={toolId} data-tool={toolId} tabIndex={-1} className={styles.row}>
            <TD>
              <div className={styles.tool}>
                <span className={styles.icon}>
                  <ToolIcon toolId={toolId} size={14} />
                </span>
                <span className={styles.name}>{name}</span>
                <span title={detail} className={styles.detail}>
                  {detail}
                </span>
              </div>
            </TD>
            <TD className={styles.numbers}>{stagesUsed.map(pad2).join(' · ')}</TD>
            <TD>
              <StatusPill {...pill} />
            </TD>
            <TD className={styles.action}>
              {connecting === toolId ? (
                <Button variant="link" loading aria-label={`Connecting ${name}`} />
              ) : (
                action && (
                  <Button
                    variant="link"
                    disabled={connecting !== null || refused !== undefined}
                    title={refused}
                    onClick={() => onAct(toolId, action)}
                  >
                    {action.label}
                    <span className={styles.unseen}> {name}</span>
                  </Button>
                )
              )}
            </TD>
          </TR>
        )
      })}
    </TBody>
  </Table>
)
