/** A project’s artifacts under the stages that made them. */
import { Ellipsis } from 'lucide-react'
import { memo, type ReactNode, useCallback, useDeferredValue, useState } from 'react'
import { ARTIFACT_STATUS } from '../../projects/pipeline/artifacts/rows'
import { useStable } from '../../ui/data'
import { pad2, updatedLabel } from '../../ui/format'
import { Button, cx, Icon, MenuPanel, Pill, StatusDot, Table, TBody, TD, TH, THead, TR } from '../../ui/kit'
import styles from './artifacts.module.css'
import type { ProjectGroup, ProjectRow } from './rows'

/**
 * Used twice: as the width of the panel, and to work out where a panel opened from the button has
 * to start. Both must stay equal, or the menu no longer lines up with its button.
 */
const MENU_WIDTH = 232
/** These rows are drawn first. They are more than the tallest window shows. */
const FIRST_ROWS = 30

/**
 * `selected` is the id of a row. Null, or an id that no row has, leaves every row unmarked.
 */
interface ArtifactTableProps {
  groups: ProjectGroup[]
  selected: string | null
  onSelect: (row: ProjectRow) => void
  /** Draws the entries of a row's menu. */
  menu: (row: ProjectRow, close: () => void) => ReactNode
}

/**
 * Holds one menu for the whole table instead of one in each row. A row only reports itself and a
 * point; the panel is drawn beside the table, with the entries that `menu` returns.
 */
export function ArtifactTable({ groups, selected, onSelect, menu }: ArtifactTableProps) {
  // Keeps the row as it was when its menu opened, so new `groups` don’t change the entries under
  // the pointer.
  const [openMenu, setOpenMenu] = useState<{ row: ProjectRow; point: Point } | null>(null)
  // `Row` is memoized and compares its props, so this must remain the same function from one
  // render to the next. Otherwise opening a menu would draw hundreds of rows again.
  const onMenu = useCallback((row: ProjectRow, point: Point) => setOpenMenu({ row, point }), [])
  const closeMenu = () => setOpenMenu(null)
  const select = useStable(onSelect)
  // The rows in sight come first, and nothing that the user does waits for all the others.
  const drawnGroups = useDeferredValue(groups, firstRowsOf(groups))

  return (
    <div className={styles.frame}>
      <Table aria-label="Artifacts" className={styles.table}>
        <THead>
          <TR className={styles.row}>
            <TH>Artifact</TH>
            <TH className={styles.type}>Type</TH>
            <TH className={styles.producer}>Produced by</TH>
            <TH>Status</TH>
            <TH>Updated</TH>
            <TH>
              <span className={styles.unseen}>Actions</span>
            </TH>
          </TR>
        </THead>
        <TBody>
          {drawnGroups.map(({ stage, name, rows }) => [
            <TR key={stage} className={styles.row}>
              <TD colSpan={6} className={styles.group}>
                <span className={styles.number}>{pad2(stage)}</span>
                <span className={styles.stage}>{name}</span>
              </TD>
            </TR>,
            ...rows.map(row => (
              <Row key={row.id} row={row} selected={row.id === selected} onSelect={select} onMenu={onMenu} />
            )),
          ])}
        </TBody>
      </Table>
      {openMenu && (
        <MenuPanel
          key={openMenu.row.id}
          at={openMenu.point}
          aria-label={`Actions for ${openMenu.row.name}`}
          style={{ width: MENU_WIDTH }}
          onClose={closeMenu}
        >
          {menu(openMenu.row, closeMenu)}
        </MenuPanel>
      )}
    </div>
  )
}

/**
 * Cuts the list after `FIRST_ROWS` rows, counted across the groups and in their order. Groups of
 * 12, 25 and 8 rows become 12 and 18; the third gets `slice(0, 0)` and is dropped, so no heading
 * stands without rows. The shortened groups are copies, and the given ones stay whole for the full
 * drawing that follows.
 */
function firstRowsOf(groups: ProjectGroup[]): ProjectGroup[] {
  let remaining = FIRST_ROWS
  return groups.flatMap(group => {
    const rows = group.rows.slice(0, remaining)
    remaining -= rows.length
    return rows.length ? { ...group, rows } : []
  })
}

/**
 * Measured from the top left corner of the viewport, without the scroll offset, as both `clientX`
 * and `getBoundingClientRect` give it.
 */
interface Point {
  x: number
  y: number
}

interface RowProps {
  row: ProjectRow
  selected: boolean
  onSelect: (row: ProjectRow) => void
  /** Asks for the menu at this point of the window. */
  onMenu: (row: ProjectRow, point: Point) => void
}

/** Memoized, since there may be hundreds of rows: only those that change are drawn again. */
const Row = memo(function Row({ row, selected, onSelect, onMenu }: RowProps) {
  // The button in the first cell has no handler of its own. Enter on it makes a click that bubbles
  // up to the row, which is how a row opens from the keyboard. `focusRow` finds that button again
  // through `data-artifact`.
  const { id, name, description, type, icon, producedBy, status, updatedAt } = row
  const { label, tone } = ARTIFACT_STATUS[status]
  return (
    <TR
      data-artifact={id}
      selected={selected}
      className={cx(styles.row, styles.artifact)}
      // A click on the button in the first cell arrives here, too.
      onClick={() => onSelect(row)}
      onContextMenu={event => {
        // Keeps the browser’s own context menu from appearing along with this one. A right click
        // isn’t a `click` event, so the row is not selected by it.
        event.preventDefault()
        onMenu(row, { x: event.clientX, y: event.clientY })
      }}
    >
      <TD>
        <button type="button" aria-pressed={selected} className={styles.open}>
          <Icon icon={icon} size={16} className={styles.icon} />
          <span className={styles.words}>
            <span title={name} className={styles.name}>
              {name}
            </span>
            <span title={description} className={styles.description}>
              {description}
            </span>
          </span>
        </button>
      </TD>
      <TD className={styles.type}>
        <Pill size="sm">{type}</Pill>
      </TD>
      <TD className={styles.producer}>
        <span title={producedBy} className={styles.by}>
          {producedBy}
        </span>
      </TD>
      <TD>
        <StatusDot tone={tone}>{label}</StatusDot>
      </TD>
      <TD>
        <span title={updatedAt ?? undefined} className={styles.updated}>
          {updatedLabel(updatedAt)}
        </span>
      </TD>
      <TD className={styles.actions} onClick={event => event.stopPropagation()}>
        <Button
          variant="ghost"
          size="sm"
          icon={Ellipsis}
          aria-label={`Actions for ${name}`}
          aria-haspopup="menu"
          onClick={event => {
            // The menu hangs 4 pixels below the button with their right edges in line: a button
            // that ends at 900 puts the menu at 900 − 232 = 668. The cell around the button stops
            // the click, so the row isn’t selected as well.
            const { right, bottom } = event.currentTarget.getBoundingClientRect()
            onMenu(row, { x: right - MENU_WIDTH, y: bottom + 4 })
          }}
        />
      </TD>
    </TR>
  )
})

/** Gives the focus back to a row whose details have been closed. */
export const focusRow = (id: string) =>
  document.querySelector<HTMLElement>(`[data-artifact="${CSS.escape(id)}"] button`)?.focus()
