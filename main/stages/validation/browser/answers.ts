// What the answers of the browser's server mean.

import { jsonIn } from '../../../../common/json'
import { literally } from '../../../../common/texts'
import { plainText } from '../../../integrations'

/** Only those of a page that isn't a success are named. */
export interface NamedStatus {
  status: number
  /** "404 Not Found" */
  text: string
}

/** Which page stands there after a call; null when the answer doesn't say. */
export function pageIn(text: string): { address: string; named: NamedStatus | null } | null {
  const address = /^- Page URL: (.+)$/m.exec(text)?.[1]
  if (!address) return null
  const named = /^- HTTP status: (.+)$/m.exec(text)?.[1]
  return { address, named: named ? { status: Number.parseInt(named, 10), text: named } : null }
}

/** How many tabs are open. A single one isn't listed. */
export const tabsIn = (text: string): number =>
  [...text.matchAll(/^- \d+: (?:\(current\) )?\[/gm)].length || 1

export const snapshotIn = (text: string): string => /^```yaml\n([\s\S]*?)^```$/m.exec(text)?.[1] ?? ''

/** The letters of scripts in which a word begins behind a space. */
const LETTER = '\\p{Script=Latin}\\p{Script=Greek}\\p{Script=Cyrillic}\\p{N}'

/** A pattern for a text as it may stand on a page: "Paid" isn't in "Unpaid", nor "3 tickets" in "13 tickets". */
export function saying(text: string): string {
  const words = literally(plainText(text))
  const begins = new RegExp(`^[${LETTER}]`, 'u').test(words) ? `(?<![${LETTER}])` : ''
  const ends = /\p{N}$/u.test(words) ? '(?!\\p{N})' : ''
  return begins + words.replaceAll(' ', '\\s+') + ends
}

/** What a script of ours has returned; undefined when there is nothing. */
export const resultIn = (text: string): unknown => jsonIn(/^### Result\n(.*)$/m.exec(text)?.[1] ?? '')

const LONGEST_REASON = 200

/** Without the name of the operation that has failed: "page.goto: " */
const reasonAlone = (line: string): string =>
  line
    .replace(/^\w*Error:\s*/, '')
    .replace(/^\w+\.\w+:\s+/, '')
    .slice(0, LONGEST_REASON)

const TOO_LATE = /Timeout \d+ms exceeded|Request timed out/

/** Why a page couldn't be opened or used. */
export function problemIn(text: string): string {
  const line = text.split('\n').find(each => each.trim() && !/^(?:###|Call log)/.test(each))
  if (line && TOO_LATE.test(line)) {
    return /element is not enabled/.test(text) ? 'it’s disabled' : 'it took too long'
  }
  return line ? reasonAlone(line.trim()) : 'the page didn’t load'
}

const NOISE = /^(?:###|```|await |- waiting for|Call log)/
const TELLING =
  /timeout|not enabled|not visible|not editable|disabled|detached|strict mode|resolved to|no element|intercepts pointer/i

/** Why a field or a button couldn't be used: the browser tells at length what it has tried. */
export function whyFailed(text: string): string {
  const lines = text
    .split('\n')
    .map(line => line.trim())
    .filter(line => line && !NOISE.test(line))
  const line = lines.find(each => TELLING.test(each)) ?? lines.find(each => /error/i.test(each)) ?? lines[0]
  return line ? reasonAlone(line) : 'it failed'
}
