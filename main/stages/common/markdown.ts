// Puts what people and programs have written into Markdown, so that it reads there as they wrote it.

import { visibleText } from './text'

/**
 * Escapes a text so that Markdown shows it letter by letter, in one line. That also goes for the cell of a table. A
 * sign without a meaning where it stands, as "_" in "expect_text", isn't escaped, so that people can read the file
 * itself as well.
 */
export const literal = (text: string): string =>
  visibleText(text)
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/[\\`*[\]<|~]|&(?=#?\w+;)|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/gu, '\\$&')

/** As `literal`, for the beginning of a line, where more signs have a meaning: they open a list, a quote or a heading. */
export const literalLine = (text: string): string =>
  literal(text)
    .replace(/^[#>+=-]/, '\\$&')
    .replace(/^(\d+)([.)])/, '$1\\$2')

/** Markdown for the cell of a table. Only what would end the cell is changed. */
export const cell = (text: string | number): string =>
  String(text)
    .replaceAll('|', '\\|')
    .replace(/[\r\n]+/g, ' ')

export const table = (head: readonly string[], rows: readonly (readonly (string | number)[])[]): string =>
  [head, head.map(() => '---'), ...rows].map(cells => `| ${cells.join(' | ')} |`).join('\n')
