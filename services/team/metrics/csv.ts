// A report as comma-separated values.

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
  return rows.map(row => `${row.map(cellOf).join(',')}\r\n`).join('')
}

function cellOf(cell: Cell): string {
  if (cell === null) return ''
  if (typeof cell === 'number') return String(cell)
  // Spreadsheets calculate what begins like this, and some of these texts come from outside.
  const text = /^[=+\-@\t\r]/.test(cell) ? `'${cell}` : cell
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}
