// A report as one printed page, in the two fonts that every PDF reader brings along. They have the letters of western
// European languages; others are shown as a question mark.

import type { Cell, ReportContent, Table } from './report-content'

const PAGE = { width: 595, height: 842, margin: 48 }
const INNER = PAGE.width - 2 * PAGE.margin
const LINE = 15
const GAP = 10

interface Style {
  font: 'F1' | 'F2'
  size: number
  /** From 0, black, to 1, white. */
  grey: number
}
const TITLE: Style = { font: 'F2', size: 20, grey: 0.1 }
const HEADING: Style = { font: 'F2', size: 11, grey: 0.1 }
const LABEL: Style = { font: 'F1', size: 8.5, grey: 0.45 }
const BODY: Style = { font: 'F1', size: 9, grey: 0.15 }

export function pdfOf({ title, facts, tables }: ReportContent): string {
  const marks: string[] = []
  let y = PAGE.height - PAGE.margin - TITLE.size
  marks.push(textAt(PAGE.margin, y, title, TITLE))
  y -= LINE
  for (const [label, value] of facts) {
    y -= LINE
    marks.push(textAt(PAGE.margin, y, label, LABEL))
    marks.push(textAt(PAGE.margin + 60, y, fitted(value, INNER - 60, BODY), BODY))
  }
  for (const table of tables) {
    y -= LINE + GAP
    // Tables share the page in turn: each leaves the following ones room for their first rows.
    const below = tables.slice(tables.indexOf(table) + 1).length * (LINE * 6 + GAP)
    y = drawTable(marks, table, y, PAGE.margin + below)
  }
  return documentOf(marks.join('\n'))
}

/** Answers where it ended. Rows that don't fit above `bottom` are counted in its last line. */
function drawTable(marks: string[], table: Table, top: number, bottom: number): number {
  let y = top
  marks.push(textAt(PAGE.margin, y, table.heading, HEADING))
  y -= LINE + 2
  const rows = table.rows.length ? table.rows : [[table.empty]]
  const room = Math.max(1, Math.floor((y - bottom) / LINE) - 1)
  const shown = rows.length > room ? rows.slice(0, room - 1) : rows
  if (table.rows.length) {
    drawRow(
      marks,
      table,
      y,
      table.columns.map(column => column.title),
      LABEL,
    )
    marks.push(`0.85 G 0.5 w ${PAGE.margin} ${y - 5} m ${PAGE.margin + INNER} ${y - 5} l S`)
    y -= LINE + 2
  }
  for (const row of shown) {
    if (table.rows.length) drawRow(marks, table, y, row, BODY)
    else marks.push(textAt(PAGE.margin, y, table.empty, BODY))
    y -= LINE
  }
  if (shown.length < rows.length) {
    marks.push(textAt(PAGE.margin, y, `and ${rows.length - shown.length} more`, LABEL))
    y -= LINE
  }
  return y + LINE
}

function drawRow(marks: string[], { columns }: Table, y: number, cells: Cell[], style: Style): void {
  const unit = INNER / columns.reduce((total, column) => total + column.width, 0)
  let x = PAGE.margin
  for (const [place, column] of columns.entries()) {
    const width = column.width * unit
    const text = fitted(shownAs(cells[place] ?? null), width - GAP, style)
    marks.push(textAt(column.number ? x + width - widthOf(text, style) : x, y, text, style))
    x += width
  }
}

const shownAs = (cell: Cell) =>
  cell === null ? '–' : typeof cell === 'number' ? cell.toLocaleString('en-US') : cell.replace(/\s+/g, ' ')

function fitted(text: string, width: number, style: Style): string {
  if (widthOf(text, style) <= width) return text
  let end = text.length
  while (end > 0 && widthOf(`${text.slice(0, end)}…`, style) > width) end--
  return `${text.slice(0, end).trimEnd()}…`
}

/** Of the characters from blank to "~", in thousandths of the font's size. */
const WIDTHS = [
  278, 278, 355, 556, 556, 889, 667, 191, 333, 333, 389, 584, 278, 333, 278, 278, 556, 556, 556, 556, 556,
  556, 556, 556, 556, 556, 278, 278, 584, 584, 584, 556, 1015, 667, 667, 722, 722, 667, 611, 778, 722, 278,
  500, 667, 556, 833, 722, 778, 667, 778, 722, 667, 611, 722, 667, 944, 667, 667, 611, 278, 278, 278, 469,
  556, 333, 556, 556, 500, 556, 556, 278, 556, 556, 222, 222, 500, 222, 833, 556, 556, 556, 556, 333, 500,
  278, 556, 500, 722, 500, 500, 500, 334, 260, 334, 584,
]
const OTHER_WIDTH = 600

const widthOf = (text: string, { size }: Style) =>
  ([...text].reduce((sum, letter) => sum + (WIDTHS[letter.charCodeAt(0) - 32] ?? OTHER_WIDTH), 0) * size) /
  1000

/** Where the fonts' encoding differs from Unicode. */
const PUNCTUATION: Record<string, number> = {
  '€': 0x80,
  '‚': 0x82,
  '„': 0x84,
  '…': 0x85,
  '‘': 0x91,
  '’': 0x92,
  '“': 0x93,
  '”': 0x94,
  '•': 0x95,
  '–': 0x96,
  '—': 0x97,
}

function encoded(text: string): string {
  return [...text.normalize('NFC')]
    .map(letter => {
      const code = PUNCTUATION[letter] ?? letter.codePointAt(0) ?? 0
      if (code < 32 || code > 255 || (code > 126 && code < 160 && !(letter in PUNCTUATION))) return '?'
      return code > 126 || '\\()'.includes(letter) ? `\\${code.toString(8).padStart(3, '0')}` : letter
    })
    .join('')
}

const textAt = (x: number, y: number, text: string, { font, size, grey }: Style) =>
  `${grey} g BT /${font} ${size} Tf ${x.toFixed(1)} ${y.toFixed(1)} Td (${encoded(text)}) Tj ET`

/** All of it is plain ASCII, so that a character is a byte and the places in the table at its end are right. */
function documentOf(page: string): string {
  const font = (name: string) =>
    `<< /Type /Font /Subtype /Type1 /BaseFont /${name} /Encoding /WinAnsiEncoding >>`
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${PAGE.width} ${PAGE.height}] /Contents 4 0 R /Resources << /Font << /F1 5 0 R /F2 6 0 R >> >> >>`,
    `<< /Length ${page.length} >>\nstream\n${page}\nendstream`,
    font('Helvetica'),
    font('Helvetica-Bold'),
  ]
  let text = '%PDF-1.4\n'
  const places = objects.map((object, place) => {
    const at = text.length
    text += `${place + 1} 0 obj\n${object}\nendobj\n`
    return at
  })
  const table = places.map(at => `${String(at).padStart(10, '0')} 00000 n \n`).join('')
  const size = objects.length + 1
  return `${text}xref\n0 ${size}\n0000000000 65535 f \n${table}trailer\n<< /Size ${size} /Root 1 0 R >>\nstartxref\n${text.length}\n%%EOF\n`
}
