// A report as a PDF of one page, in the font of the application's window. That has Latin, Greek and Cyrillic letters.
// A sign stands in place of all others, and the page says so.

import regular from '@expo-google-fonts/inter/400Regular/Inter_400Regular.ttf?inline'
import bold from '@expo-google-fonts/inter/700Bold/Inter_700Bold.ttf?inline'
import { create, type Font } from 'fontkit'
import PDFDocument from 'pdfkit'
import { formatDateTime } from '../../../common/times'
import type { Cell, ReportContent, Table } from './report-content'

/** In points, as all sizes here: a page of A4. */
const PAGE = { width: 595, height: 842, margin: 48 }
const INNER_WIDTH = PAGE.width - 2 * PAGE.margin
const BOTTOM = PAGE.height - PAGE.margin
const LINE_HEIGHT = 15
/** Between two tables, and between two columns. */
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

/** Stands for a character that the font doesn't have. */
const PLACEHOLDER = '□'
const PLACEHOLDER_NOTE = `${PLACEHOLDER} stands for characters that this page can’t show. The same report as a CSV file has them.`

interface Pen {
  /** `y` is where the letters stand on their line, from the top of the page. */
  write(x: number, y: number, text: string, style: Style): void
  /** Draws a line over the whole width. */
  line(y: number): void
}

export async function pdfOf({ title, facts, tables }: ReportContent): Promise<Buffer> {
  const size = [PAGE.width, PAGE.height]
  const page = new PDFDocument({ size, margin: 0, font: REGULAR as never, info: { Title: title } })
  let hasPlaceholder = false
  const pen: Pen = {
    write(x, y, text, { font, size, color }) {
      hasPlaceholder ||= text.includes(PLACEHOLDER)
      // Keeps the font from drawing "->" as an arrow.
      const features = { calt: false } as never
      page.font(font as never, size).fillColor(color)
      page.text(text, x, y, { lineBreak: false, baseline: 'alphabetic', features })
    },
    line: y =>
      page
        .moveTo(PAGE.margin, y)
        .lineTo(PAGE.margin + INNER_WIDTH, y)
        .lineWidth(0.5)
        .stroke('#d9d9d9'),
  }
  draw(pen, { title, facts, tables })
  if (hasPlaceholder) pen.write(PAGE.margin, BOTTOM + LINE_HEIGHT, PLACEHOLDER_NOTE, LABEL)
  page.end()

  const pieces: Buffer[] = []
  for await (const piece of page) pieces.push(piece as Buffer)
  return Buffer.concat(pieces)
}

function draw(pen: Pen, { title, facts, tables }: ReportContent): void {
  let y = PAGE.margin + TITLE.size
  pen.write(PAGE.margin, y, title, TITLE)
  y += LINE_HEIGHT
  for (const [label, value] of facts) {
    y += LINE_HEIGHT
    pen.write(PAGE.margin, y, label, LABEL)
    pen.write(PAGE.margin + 60, y, fittedText(value, INNER_WIDTH - 60, BODY), BODY)
  }
  for (const [index, table] of tables.entries()) {
    y += LINE_HEIGHT + GAP
    // Each table leaves room for the first rows of those that follow.
    const tablesBelow = tables.length - index - 1
    y = drawTable(pen, table, y, BOTTOM - tablesBelow * (LINE_HEIGHT * 6 + GAP))
  }
}

/**
 * Draws a table, and answers the height of its last line. When
 * rows don't fit above `bottom`, that line says how many.
 */
function drawTable(pen: Pen, { heading, columns, rows, empty }: Table, top: number, bottom: number): number {
  let y = top
  pen.write(PAGE.margin, y, heading, HEADING)
  y += LINE_HEIGHT + 2
  if (!rows.length) {
    pen.write(PAGE.margin, y, empty, BODY)
    return y
  }

  const mostRows = Math.max(1, Math.floor((bottom - y) / LINE_HEIGHT) - 1)
  const shownRows = rows.length > mostRows ? rows.slice(0, mostRows - 1) : rows
  const titles = columns.map(column => column.title)
  drawRow(pen, columns, y, titles, LABEL)
  pen.line(y + 5)
  y += 2
  for (const row of shownRows) {
    y += LINE_HEIGHT
    drawRow(pen, columns, y, row, BODY)
  }
  if (shownRows.length === rows.length) return y
  pen.write(PAGE.margin, y + LINE_HEIGHT, `and ${rows.length - shownRows.length} more`, LABEL)
  return y + LINE_HEIGHT
}

function drawRow(pen: Pen, columns: Table['columns'], y: number, cells: Cell[], style: Style): void {
  const widthsTogether = columns.reduce((total, column) => total + column.width, 0)
  let x = PAGE.margin
  for (const [index, column] of columns.entries()) {
    const width = column.width * (INNER_WIDTH / widthsTogether)
    const text = fittedText(cellText(cells[index] ?? null), width - GAP, style)
    pen.write(column.number ? x + width - widthOf(text, style) : x, y, text, style)
    x += width
  }
}

function cellText(cell: Cell): string {
  if (cell instanceof Date) return formatDateTime(cell.toISOString())
  if (cell === null) return '–'
  if (typeof cell === 'number') return cell.toLocaleString('en-US')
  return cell
}

/** The text on one line of this width, in letters that the font has. "…" stands for an end that doesn't fit. */
function fittedText(text: string, width: number, style: Style): string {
  const line = text
    .normalize('NFC')
    .replace(/\s+/g, ' ')
    .replace(/\p{Default_Ignorable_Code_Point}/gu, '')
  const letters = Array.from(line, letter =>
    style.font.hasGlyphForCodePoint(letter.codePointAt(0)!) ? letter : PLACEHOLDER,
  )

  // Takes letters until one doesn't fit any more, then gives some back until there is room for the "…".
  let freeWidth = width
  let count = 0
  while (count < letters.length && freeWidth >= 0) {
    freeWidth -= widthOf(letters[count]!, style)
    count++
  }
  if (freeWidth >= 0) return letters.join('')
  freeWidth -= widthOf('…', style)
  while (count > 0 && freeWidth < 0) {
    count--
    freeWidth += widthOf(letters[count]!, style)
  }
  return `${letters.slice(0, count).join('').trimEnd()}…`
}

function widthOf(text: string, { font, size }: Style): number {
  const widths = Array.from(text, letter => font.glyphForCodePoint(letter.codePointAt(0)!).advanceWidth)
  const widthInFontUnits = widths.reduce((total, width) => total + width, 0)
  return widthInFontUnits * (size / font.unitsPerEm)
}
