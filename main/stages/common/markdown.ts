// Puts what people and programs have written into Markdown, so that it reads there as they wrote it.

import { visible } from './text'

/**
 * One line that is shown as it stands, also in a table's cell. Where a sign means nothing, as in "expect_text" or "/a-b", it
 * stays as it is, so that the file itself can be read too.
 */
export const literal = (text: string): string =>
  visible(text)
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/[\\`*[\]<|~]|&(?=#?\w+;)|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/gu, '\\$&')

/** The same at the beginning of a line, where it would open a list, a quote or a heading. */
export const literalLine = (text: string): string =>
  literal(text)
    .replace(/^[#>+=-]/, '\\$&')
    .replace(/^(\d+)([.)])/, '$1\\$2')

/** Keeps a text that isn't taken literally in its cell. */
export const cell = (text: string | number): string =>
  String(text)
    .replaceAll('|', '\\|')
    .replace(/[\r\n]+/g, ' ')

export const table = (head: readonly string[], rows: readonly (readonly (string | number)[])[]): string =>
  [head, head.map(() => '---'), ...rows].map(cells => `| ${cells.join(' | ')} |`).join('\n')
