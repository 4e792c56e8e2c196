// Reads the text answers of Playwright's MCP server, which drives the browser.

import { jsonIn } from '../../../../common/json'
import { literally } from '../../../../common/texts'
import { plainText } from '../../../integrations'

/** The HTTP status of a page. The server only names it when the page isn't a success. */
export interface NamedStatus {
  status: number
  /** "404 Not Found" */
  text: string
}

/** The page that is open after a call. Null: the answer doesn't tell. */
export function pageIn(text: string): { address: string; namedStatus: NamedStatus | null } | null {
  const address = /^- Page URL: (.+)$/m.exec(text)?.[1]
  if (!address) return null
  const named = /^- HTTP status: (.+)$/m.exec(text)?.[1]
  return { address, namedStatus: named ? { status: Number.parseInt(named, 10), text: named } : null }
}

/** How many tabs are open. The answer has no list when there is only one. */
export const tabsIn = (text: string): number =>
  [...text.matchAll(/^- \d+: (?:\(current\) )?\[/gm)].length || 1

export const snapshotIn = (text: string): string => /^```yaml\n([\s\S]*?)^```$/m.exec(text)?.[1] ?? ''

/** Letters of scripts that put spaces between words, and digits. */
const LETTER = '\\p{Script=Latin}\\p{Script=Greek}\\p{Script=Cyrillic}\\p{N}'

/** A pattern that finds the text on a page as whole words: "Paid" isn't found in "Unpaid", nor "3 tickets" in "13 tickets". */
export function patternFor(text: string): string {
  const words = literally(plainText(text))
  const noLetterBefore = new RegExp(`^[${LETTER}]`, 'u').test(words) ? `(?<![${LETTER}])` : ''
  const noDigitAfter = /\p{N}$/u.test(words) ? '(?!\\p{N})' : ''
  return noLetterBefore + words.replaceAll(' ', '\\s+') + noDigitAfter
}

/** What a script has returned that we have run in the page. Undefined: nothing. */
export const resultIn = (text: string): unknown => jsonIn(/^### Result\n(.*)$/m.exec(text)?.[1] ?? '')

const LONGEST_REASON = 200

/** Cuts off the name of the operation that has failed, as "page.goto: ". */
const withoutOperation = (line: string): string =>
  line
    .replace(/^\w*Error:\s*/, '')
    .replace(/^\w+\.\w+:\s+/, '')
    .slice(0, LONGEST_REASON)

const TOO_LATE = /Timeout \d+ms exceeded|Request timed out/

/** Why a page couldn't be opened or used, as the end of a sentence. */
export function problemIn(text: string): string {
  const line = text.split('\n').find(each => each.trim() && !/^(?:###|Call log)/.test(each))
  if (line && TOO_LATE.test(line)) {
    return /element is not enabled/.test(text) ? 'it’s disabled' : 'it took too long'
  }
  return line ? withoutOperation(line.trim()) : 'the page didn’t load'
}

/** Lines that say nothing about the cause. */
const NOISE = /^(?:###|```|await |- waiting for|Call log)/
const TELLING =
  /timeout|not enabled|not visible|not editable|disabled|detached|strict mode|resolved to|no element|intercepts pointer/i

/** Why a field or a button couldn't be used. The browser lists all that it has tried, and only one of those lines is kept. */
export function whyFailed(text: string): string {
  const lines = text
    .split('\n')
    .map(line => line.trim())
    .filter(line => line && !NOISE.test(line))
  const line = lines.find(each => TELLING.test(each)) ?? lines.find(each => /error/i.test(each)) ?? lines[0]
  return line ? withoutOperation(line) : 'it failed'
}
