// Small texts that the steps and their screens share.

import { stripAnsi } from '../../core/process'
import type { LineLevel } from '../records'
import type { StepContext } from './records'

/** The size of an image or archive: "12 MB", "1.2 GB". A kilobyte has 1000 bytes, as for Docker. */
export const sizeText = (bytes: number): string =>
  bytes >= 1e9 ? `${(bytes / 1e9).toFixed(1)} GB` : `${Math.max(1, Math.round(bytes / 1e6))} MB`

/** What the dialog is called in which the user changes the setup. */
export const setupName = ({ environment }: Pick<StepContext, 'environment'>): string =>
  environment === 'production' ? 'production setup' : 'environment setup'

/** Docker's last line, after it has said what has gone wrong. */
const DOCKERS_ADVICE = /^(?:See|Run) 'docker [\w ]+ --help'/

/** The last lines of a program's output, without blank ones and Docker's advice. */
export const tail = (text: string, lines: number): string =>
  stripAnsi(text)
    .split('\n')
    .map(line => line.trimEnd())
    .filter(line => line && !DOCKERS_ADVICE.test(line))
    .slice(-lines)
    .join('\n')

/** How a line of another program is to be shown. */
export function lineLevel(text: string): LineLevel {
  if (/^\s+at\s/.test(text)) return 'dim'
  if (/\b(?:error|fatal|failed)\b|^error[: ]/i.test(text)) return 'error'
  return /\bwarn(?:ing)?\b/i.test(text) ? 'warn' : 'info'
}
