// A report as comma-separated values, for spreadsheets.

import { csvCell } from '../../../common/metrics'
import { pad2 } from '../../../common/texts'
import type { Cell, ReportContent } from './report-content'

export function csvOf({ title, facts, tables }: ReportContent): string {
  const rows: Cell[][] = [[title], ...facts]
  for (const table of tables) {
    const titles = table.columns.map(column => column.title)
    const tableRows = table.rows.length ? table.rows : [[table.empty]]
    // An empty row sets each table apart.
    rows.push([], [table.heading], titles, ...tableRows)
  }
  return rows.map(row => `${row.map(cell => csvCell(asText(cell))).join(',')}\r\n`).join('')
}

/** Writes a time in the form that spreadsheets read as one, as "2026-03-05 14:07", by this computer's clock. */
function asText(cell: Cell) {
  if (!(cell instanceof Date)) return cell
  const day = [cell.getFullYear(), pad2(cell.getMonth() + 1), pad2(cell.getDate())].join('-')
  return `${day} ${pad2(cell.getHours())}:${pad2(cell.getMinutes())}`
}
