// Makes texts out of an agent's answer fit for the screen, the log and the report.

import { oneLine, visibleText } from '../../common/text'

const LONGEST = 200

/** The text in one line, without invisible characters. Empty when the value is no text. */
export const plainWords = (value: unknown, longest = LONGEST): string =>
  typeof value === 'string' ? oneLine(visibleText(value), longest) : ''
