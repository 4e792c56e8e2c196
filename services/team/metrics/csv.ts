// A report as comma-separated values.

import { csvCell } from '../../../common/metrics'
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
  return rows.map(row => `${row.map(csvCell).join(',')}\r\n`).join('')
}
