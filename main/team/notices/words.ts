// Texts of others, as they may stand in a notice: one line, not too long, and nothing in it that hides or turns around what
// stands beside it.

import { visibleText } from '../../stages/common/text'

const MAX_PREVIEW = 180

export function clip(text: string | null | undefined, longest = MAX_PREVIEW): string {
  const line = visibleText(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()
  if (line.length <= longest) return line
  // Half a character, such as a cut may leave, can't be shown.
  return `${line
    .slice(0, longest - 1)
    .replace(/[\uD800-\uDBFF]$/, '')
    .trimEnd()}…`
}
