/** The table of all tools, by group: how each is connected, which stages use it, and its state. */
import { Activity, Clock, PanelRight } from 'lucide-react'
import { formatReset, OS } from '../../ui/format'
import { MenuItem, Pill, RowMenu, StatusDot, Table, TBody, TD, TH, THead, TR } from '../../ui/kit'
import {
  CONNECTION_LABEL,
  type IntegrationGroup,
  type IntegrationRow,
  isOverLimit,
  STATUS_META,
  shortAgo,
  stagesCell,
  stagesProse,
  ToolIcon,
} from '../catalog'
import styles from './table.module.css'

interface IntegrationsTableProps {
  /**
   * Drawn in the order given, both the groups and the rows within them; the table neither sorts
   * nor filters.
   */
  groups: IntegrationGroup[]
  /** The tool whose drawer is open. */
  selected: string | null
  /**
   * Called for a click on the row and for Details in its menu alike.
   */
  onSelect: (toolId: string) => void
  onTest: (toolId: string) => void
  /** The tool whose test runs. */
  testing: string | null
  /** What the table says when no tool passes the filter. */
  empty: string
}

/**
 * Keeps no state of its own: the open drawer and the running test come in as tool ids, are
 * compared with each row's id, and go down as plain booleans. Clicks travel back up through
 * onSelect and onTest with the id filled in.
 */
export function IntegrationsTable({
  groups,
  selected,
  onSelect,
  onTest,
  testing,
  empty,
}: IntegrationsTableProps) {
  // The text for an empty table depends on there being no groups at all; a group without rows
  // would still draw its separator. Each group forms an array of its own, so the keys, a label
  // followed by tool ids, only have to be unique within one group.
  return (
    <div className={styles.frame}>
      <Table aria-label="Tools" className={styles.table}>
        <THead>
          <TR className={styles.row}>
            <TH>Tool</TH>
            <TH className={styles.connection}>Connection</TH>
            <TH className={styles.stages}>Used in stages</TH>
            <TH>Status</TH>
            <TH className={styles.lastUsed}>Last used</TH>
            <TH>
              <span className={styles.unseen}>Actions</span>
            </TH>
          </TR>
        </THead>
        <TBody>
          {groups.length === 0 && (
            <TR className={styles.row}>
              <TD colSpan={6} className={styles.empty}>
                {empty}
              </TD>
            </TR>
          )}
          {groups.map(group => [
            <GroupSeparator key={group.label} group={group} />,
            ...group.rows.map(row => (
              <Row
                key={row.toolId}
                row={row}
                active={row.toolId === selected}
                testing={row.toolId === testing}
                onSelect={() => onSelect(row.toolId)}
                onTest={() => onTest(row.toolId)}
              />
            )),
          ])}
        </TBody>
      </Table>
    </div>
  )
}

/**
 * The single cell spans all six columns, so its colSpan has to follow when a column is added or
 * removed, as does that of the empty row. A total of 0 leaves the count blank instead of reading
 * '0 of 0 connected'.
 */
const GroupSeparator = ({ group: { label, connected, total } }: { group: IntegrationGroup }) => (
  <TR className={styles.row}>
    <TD colSpan={6} data-group={label} className={styles.group}>
      <span className={styles.groupLabel}>{label}</span>
      <span className={styles.groupCount}>{total > 0 && `${connected} of ${total} connected`}</span>
    </TD>
  </TR>
)

interface RowProps {
  row: IntegrationRow
  /** Whether the tool's drawer is open. */
  active: boolean
  testing: boolean
  onSelect: () => void
  onTest: () => void
}

/**
 * The whole row is the click target. The button in the first cell gives keyboard users the same
 * way in, as its click bubbles up to the row. The last cell stops that bubbling; without it,
 * opening the menu or starting a test would also select the tool, and Details would call onSelect
 * twice.
 */
function Row({ row, active, testing, onSelect, onTest }: RowProps) {
  const { toolId, name, purpose, connectionType, stagesUsed, lastUsedAt } = row
  return (
    <TR
      data-tool={toolId}
      selected={active}
      className={`${styles.row} ${styles.tool}`}
      // Clicks on the button in the first cell arrive here, too, so it needs no handler of its own.
      onClick={onSelect}
    >
      <TD>
        <button type="button" aria-pressed={active} className={styles.nameButton}>
          <span className={styles.mark}>
            <ToolIcon toolId={toolId} size={16} />
          </span>
          <span className={styles.words}>
            <span className={styles.title}>{name}</span>
            <span className={styles.purpose}>{purpose}</span>
          </span>
        </button>
      </TD>
      <TD className={styles.connection}>
        <Pill size="sm" mono>
          {CONNECTION_LABEL[connectionType]}
        </Pill>
      </TD>
      <TD className={styles.stages} title={stagesUsed.length ? stagesProse(stagesUsed) : undefined}>
        <span className={styles.stageNumbers}>{stagesCell(stagesUsed)}</span>
      </TD>
      <TD>
        <Status row={row} />
      </TD>
      <TD className={styles.lastUsed}>
        <span className={styles.age}>{shortAgo(lastUsedAt)}</span>
      </TD>
      <TD className={styles.actions} onClick={event => event.stopPropagation()}>
        <ToolMenu row={row} testing={testing} onSelect={onSelect} onTest={onTest} />
      </TD>
    </TR>
  )
}

/**
 * The order of the checks decides what is shown: a tool that can't be set up comes first, then one
 * over its limit, and only then the plain status. A connected tool over its limit therefore shows
 * the warning, not that it is connected.
 */
function Status({ row }: { row: IntegrationRow }) {
  const { setup, status, limitedUntil } = row
  // Both conditions are needed. A tool without a setup that has some other status still shows that
  // status.
  if (!setup && status === 'disconnected') return <Pill icon={Clock}>Coming soon</Pill>
  // The time is asserted to be set inside this branch, so isOverLimit must be true only for rows
  // that have a limitedUntil.
  if (isOverLimit(row)) {
    return (
      <StatusDot tone="warning" title={`Over its usage limit until ${formatReset(limitedUntil!)}`}>
        Over its limit
      </StatusDot>
    )
  }
  const { label, tone } = STATUS_META[status]
  return <StatusDot tone={tone}>{label}</StatusDot>
}

/**
 * Offers the same onSelect as a click on the row, along with the test. The test is disabled both
 * for a tool that can't be tested and while its own test runs, but only the first case gets an
 * explanation, since the label already tells of the second.
 */
function ToolMenu({ row: { name, setup, status }, testing, onSelect, onTest }: Omit<RowProps, 'active'>) {
  // A tool needs a setup and a status other than disconnected. An unreachable one or one with an
  // expiring token passes, so it can be tested again.
  const canBeTested = setup !== null && status !== 'disconnected'
  // Worked out in any case, but shown only when testing isn't possible. A missing setup comes
  // before a missing connection, as there would be nothing to connect.
  const whyNot = setup ? 'Connect it first.' : `Plovin can’t set it up from ${OS.thisDevice} yet.`
  return (
    <RowMenu label={`More for ${name}`} className={styles.menu}>
      <MenuItem icon={PanelRight} label="Details" onClick={onSelect} />
      <MenuItem
        icon={Activity}
        label={testing ? 'Testing…' : 'Test connection'}
        disabled={!canBeTested || testing}
        title={canBeTested ? undefined : whyNot}
        onClick={onTest}
      />
    </RowMenu>
  )
}
