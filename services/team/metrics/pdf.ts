// A report as one printed page, in the window's own font. It has Latin, Greek and Cyrillic letters; where others stand, the page says
// that it lacks them.

import regular from '@expo-google-fonts/inter/400Regular/Inter_400Regular.ttf?inline'
import bold from '@expo-google-fonts/inter/700Bold/Inter_700Bold.ttf?inline'
import { create, type Font } from 'fontkit'
import PDFDocument from 'pdfkit'
import { formatDateTime } from '../../../common/times'
import type { Cell, ReportContent, Table } from './report-content'

const PAGE = { width: 595, height: 842, margin: 48 }
const INNER = PAGE.width - 2 * PAGE.margin
const BOTTOM = PAGE.height - PAGE.margin
const LINE = 15
const GAP = 10

const fontIn = (file: string) => create(Buffer.from(file.slice(file.indexOf(',') + 1), 'base64')) as Font
const REGULAR = fontIn(regular)
const BOLD = fontIn(bold)

interface Style {
  font: Font
  size: number
  color: string
}
const TITLE: Style = { font: BOLD, size: 20, color: '#1a1a1a' }
const HEADING: Style = { font: BOLD, size: 11, color: '#1a1a1a' }
const LABEL: Style = { font: REGULAR, size: 8.5, color: '#737373' }
const BODY: Style = { font: REGULAR, size: 9, color: '#262626' }

const LACKING = '□'
const LACKS = `${LACKING} stands for characters that this page can’t show. The same report as a CSV file has them.`

interface Pen {
  /** With the text's line on `y`, from the top. */
  write(x: number, y: number, text: string, style: Style): void
  line(y: number): void
}

export async function pdfOf({ title, facts, tables }: ReportContent): Promise<Buffer> {
  const size = [PAGE.width, PAGE.height]
  const page = new PDFDocument({ size, margin: 0, font: REGULAR as never, info: { Title: title } })
  let isLacking = false
  const pen: Pen = {
    write(x, y, text, { font, size, color }) {
      isLacking ||= text.includes(LACKING)
      // Else "->" would become an arrow.
      const features = { calt: false } as never
      page.font(font as never, size).fillColor(color)
      page.text(text, x, y, { lineBreak: false, baseline: 'alphabetic', features })
    },
    line: y =>
      page
        .moveTo(PAGE.margin, y)
        .lineTo(PAGE.margin + INNER, y)
        .lineWidth(0.5)
        .stroke('#d9d9d9'),
  }
  draw(pen, { title, facts, tables })
  if (isLacking) pen.write(PAGE.margin, BOTTOM + LINE, LACKS, LABEL)
  page.end()
  const pieces: Buffer[] = []
  for await (const piece of page) pieces.push(piece as Buffer)
  return Buffer.concat(pieces)
}

function draw(pen: Pen, { title, facts, tables }: ReportContent): void {
  let y = PAGE.margin + TITLE.size
  pen.write(PAGE.margin, y, title, TITLE)
  y += LINE
  for (const [label, value] of facts) {
    y += LINE
    pen.write(PAGE.margin, y, label, LABEL)
    pen.write(PAGE.margin + 60, y, fitted(value, INNER - 60, BODY), BODY)
  }
  for (const [place, table] of tables.entries()) {
    y += LINE + GAP
    // Tables share the page in turn: each leaves the following ones room for their first rows.
    y = drawTable(pen, table, y, BOTTOM - (tables.length - place - 1) * (LINE * 6 + GAP))
  }
}

/** Answers where it ended. Rows that don't fit above `bottom` are counted in its last line. */
function drawTable(pen: Pen, { heading, columns, rows, empty }: Table, top: number, bottom: number): number {
  let y = top
  pen.write(PAGE.margin, y, heading, HEADING)
  y += LINE + 2
  if (!rows.length) {
    pen.write(PAGE.margin, y, empty, BODY)
    return y
  }
  const room = Math.max(1, Math.floor((bottom - y) / LINE) - 1)
  const shown = rows.length > room ? rows.slice(0, room - 1) : rows
  const titles = columns.map(column => column.title)
  drawRow(pen, columns, y, titles, LABEL)
  pen.line(y + 5)
  y += 2
  for (const row of shown) {
    y += LINE
    drawRow(pen, columns, y, row, BODY)
  }
  if (shown.length === rows.length) return y
  pen.write(PAGE.margin, y + LINE, `and ${rows.length - shown.length} more`, LABEL)
  return y + LINE
}

function drawRow(pen: Pen, columns: Table['columns'], y: number, cells: Cell[], style: Style): void {
  const unit = INNER / columns.reduce((total, column) => total + column.width, 0)
  let x = PAGE.margin
  for (const [place, column] of columns.entries()) {
    const width = column.width * unit
    const text = fitted(shownAs(cells[place] ?? null), width - GAP, style)
    pen.write(column.number ? x + width - widthOf(text, style) : x, y, text, style)
    x += width
  }
}

function shownAs(cell: Cell): string {
  if (cell instanceof Date) return formatDateTime(cell.toISOString())
  if (cell === null) return '–'
  if (typeof cell === 'number') return cell.toLocaleString('en-US')
  return cell
}

/** On one line, in letters that the font has. */
function fitted(text: string, width: number, style: Style): string {
  const line = text
    .normalize('NFC')
    .replace(/\s+/g, ' ')
    .replace(/\p{Default_Ignorable_Code_Point}/gu, '')
  const letters = Array.from(line, letter =>
    style.font.hasGlyphForCodePoint(letter.codePointAt(0)!) ? letter : LACKING,
  )
  let left = width
  let end = 0
  while (end < letters.length && left >= 0) left -= widthOf(letters[end++]!, style)
  if (left >= 0) return letters.join('')
  left -= widthOf('…', style)
  while (end > 0 && left < 0) left += widthOf(letters[--end]!, style)
  return `${letters.slice(0, end).join('').trimEnd()}…`
}

const widthOf = (text: string, { font, size }: Style) =>
  Array.from(text).reduce(
    (sum, letter) => sum + font.glyphForCodePoint(letter.codePointAt(0)!).advanceWidth,
    0,
  ) *
  (size / font.unitsPerEm)
