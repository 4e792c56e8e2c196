/** The tools of a template: the state of each on this computer, and the button that brings it further. */
import { type IntegrationRow, stagesCell, stagesProse, ToolIcon } from '../../integrations/catalog'
import { Button, StatusPill, Table, TBody, TD, TH, THead, TR } from '../../ui/kit'
import styles from './integrations.module.css'
import type { ToolAction, ToolView } from './tool-view'

/**
 * Pairs what stays the same about a tool with its current state. The row gives id, name and
 * stages; the view gives the status pill, the detail text and the next action, if there is one.
 */
export interface ListedTool {
  row: IntegrationRow
  view: ToolView
}

interface ToolsTableProps {
  tools: readonly ListedTool[]
  /** The tool that is being connected. Meanwhile no other one can be. */
  connectingId: string | null
  /** Why this person can't connect tools to the workspace. Undefined if they can. */
  mayNotConnect: string | undefined
  /**
   * Gets the very action object that the button was drawn from, so the receiver can tell by its
   * kind what to do.
   */
  onAct: (toolId: string, action: ToolAction) => void
}

/**
 * Holds no state of its own. A click only calls onAct; the row shows its loading button once the
 * parent passes that tool's id back as connectingId.
 */
export const ToolsTable = ({ tools, connectingId, mayNotConnect, onAct }: ToolsTableProps) => (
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
      {tools.map(({ row: { toolId, name, stagesUsed }, view }) => {
        // Without an action the last cell stays empty, unless this tool is the one being
        // connected: that check comes first and shows the loading button whatever the action is.
        const { tone, icon, spin, label, detail, action } = view
        // Only connecting can be refused here. With mayNotConnect set, a tool whose action has
        // another kind keeps a working button, as long as no tool is being connected. The refusal
        // both disables the button and becomes its tooltip.
        const refusal = action?.kind === 'connect' ? mayNotConnect : undefined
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
            <TD className={styles.numbers} title={stagesProse(stagesUsed)}>
              {stagesCell(stagesUsed)}
            </TD>
            <TD>
              <StatusPill tone={tone} icon={icon} spin={spin} label={label} />
            </TD>
            <TD className={styles.action}>
              {connectingId === toolId ? (
                <Button variant="link" loading aria-label={`Connecting ${name}`} />
              ) : (
                action && (
                  <Button
                    variant="link"
                    disabled={connectingId !== null || refusal !== undefined}
                    title={refusal}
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
