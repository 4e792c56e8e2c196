// A report as comma-separated values.

import { csvCell } from '../../../common/metrics'
import { pad2 } from '../../../common/texts'
import type { Cell, ReportContent } from './report-content'

export function csvOf({ title, facts, tables }: ReportContent): string {
  const rows: Cell[][] = [[title], ...facts]
  for (const { heading, columns, rows: body, empty } of tables) {
    rows.push(
      [],
      [heading],
      columns.map(column => column.title),
      ...(body.length ? body : [[empty]]),
    )
  }
  return rows.map(row => `${row.map(cell => csvCell(plain(cell))).join(',')}\r\n`).join('')
}

/** Times as spreadsheets sort and count them, on this computer's calendar: 2026-03-05 14:07. */
function plain(cell: Cell) {
  if (!(cell instanceof Date)) return cell
  const day = [cell.getFullYear(), pad2(cell.getMonth() + 1), pad2(cell.getDate())].join('-')
  return `${day} ${pad2(cell.getHours())}:${pad2(cell.getMinutes())}`
}
