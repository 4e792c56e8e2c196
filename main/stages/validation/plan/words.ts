// Texts from an agent's answer, as the screen, the log and the report can show them.

import { oneLine, visible } from '../../common/text'

const LONGEST = 200

/** One line. Empty for what is no text. */
export const words = (value: unknown, longest = LONGEST): string =>
  typeof value === 'string' ? oneLine(visible(value), longest) : ''
