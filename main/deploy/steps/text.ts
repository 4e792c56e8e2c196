// Small texts that the steps and their screens share.

import { stripAnsi } from '../../core/process'
import type { LineLevel } from '../records'
import type { StepContext } from './records'

/** Of images and archives, in thousands as Docker counts: 12 MB; 1.2 GB */
export const sizeText = (bytes: number): string =>
  bytes >= 1e9 ? `${(bytes / 1e9).toFixed(1)} GB` : `${Math.max(1, Math.round(bytes / 1e6))} MB`

/** Where the user changes what a step was given. */
export const setupName = ({ environment }: Pick<StepContext, 'environment'>): string =>
  environment === 'production' ? 'production setup' : 'environment setup'

/** Behind whatever has gone wrong. */
const DOCKERS_ADVICE = /^(?:See|Run) 'docker [\w ]+ --help'/

/** The last lines that say something. */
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
