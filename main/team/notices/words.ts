// Makes texts of others fit for a notice: one line, not too long, and without invisible characters that could hide or turn around the text
// beside it.

import { visibleText } from '../../stages/common/text'

const MAX_PREVIEW = 180

export function clip(text: string | null | undefined, longest = MAX_PREVIEW): string {
  const line = visibleText(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()
  if (line.length <= longest) return line
  // The cut may leave half of an emoji, which is removed.
  return `${line
    .slice(0, longest - 1)
    .replace(/[\uD800-\uDBFF]$/, '')
    .trimEnd()}…`
}
