// How Playwright's MCP server is started and asked, and what its answers mean.

import { OS } from '../../../core/platform'
import { firstNonEmpty } from '../../../core/process'

/** Google Chrome as the user has installed it, or the build that Playwright keeps for itself. */
export type BrowserChannel = 'chrome' | 'chrome-for-testing'

const LONGEST_SENTENCE = 200

export const browserOption = (channel: BrowserChannel): string =>
  channel === 'chrome' ? 'chrome' : 'chromium'

/**
 * The arguments to start the server with. `secrets` is a dotenv file: a tool call names a secret by its key, and the server types the
 * value. It also hides the value in all of its answers.
 */
export const serverArgs = (
  channel: BrowserChannel,
  outputFolder: string,
  { config, secrets }: { config?: string; secrets?: string } = {},
): string[] => [
  '--headless',
  '--isolated',
  '--browser',
  browserOption(channel),
  '--output-dir',
  outputFolder,
  ...(config ? ['--config', config] : []),
  ...(secrets ? ['--secrets', secrets] : []),
]

/** The value in quotes, for a dotenv file. Null when it can't be written in any kind of quotes. */
export function dotenvValue(value: string): string | null {
  if (/[\r\n]/.test(value)) return null
  if (!value.includes("'")) return `'${value}'`
  if (!value.includes('"') && !/\\[nr]/.test(value)) return `"${value}"`
  return value.includes('`') ? null : `\`${value}\``
}

export interface BrowserTool {
  name: string
  inputSchema?: { properties?: Record<string, unknown> }
}

/** The arguments of `browser_click`. Older servers have another name for the element's reference, so their own list decides. */
export function clickArgs(
  tools: readonly BrowserTool[],
  element: string,
  ref: string,
): Record<string, string> {
  const clickArguments = tools.find(({ name }) => name === 'browser_click')?.inputSchema?.properties ?? {}
  return 'ref' in clickArguments && !('target' in clickArguments)
    ? { element, ref }
    : { element, target: ref }
}

const NO_CHROME = /distribution 'chrome' is not found/i
const NOT_DOWNLOADED = /is not installed; expected executable/i

export const isBrowserMissing = (text: string): boolean => NO_CHROME.test(text) || NOT_DOWNLOADED.test(text)

export function explainBrowserError(text: string): string {
  if (NO_CHROME.test(text)) {
    const place = OS.family === 'mac' ? 'in /Applications' : 'installed'
    return `Google Chrome isn’t ${place} anymore. Install it again, or install Chrome for Testing.`
  }
  if (NOT_DOWNLOADED.test(text)) {
    return 'Chrome for Testing isn’t downloaded for this Playwright version. Install it again.'
  }
  const line = text.split('\n').find(each => each.trim() && !each.startsWith('###')) ?? ''
  return shortSentence(line) || 'The browser didn’t start.'
}

export function shortSentence(line: string): string {
  const text = line.replace(/^\s*Error: /, '').trim()
  return text.length > LONGEST_SENTENCE ? `${text.slice(0, LONGEST_SENTENCE - 3)}…` : text
}

/** The server's error when it doesn't accept the arguments that it was started with. Undefined when there is none. */
export const refusalIn = (stderr: string): string | undefined =>
  firstNonEmpty(stderr.split('\n').find(line => line.startsWith('error: ')))
