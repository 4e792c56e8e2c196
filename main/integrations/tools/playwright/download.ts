// Downloads Chrome for Testing when Playwright has no browser to drive. Everybody who needs one meanwhile waits for the same
// download.

import type { Env } from '../../../core/platform'
import { OS } from '../../../core/platform'
import { type ChildRunResult, type OutputStream, redact, run, stripAnsi } from '../../../core/process'
import type { Outcome } from '../../tool-adapter'
import { INSTALL_ARGS, readBrowsers, readChromeForTesting } from './browsers'
import { type BrowserChannel, shortSentence } from './server'

export const DOWNLOAD_MS = 15 * 60_000

type Listener = (line: string) => void

let runningDownload: { listeners: Set<Listener>; outcome: Promise<Outcome> } | null = null

interface EnsureOptions {
  signal?: AbortSignal
  onLine?: Listener
  /** Downloads the browser even if it seems to be there: it couldn't be started. */
  force?: boolean
}

type EnsuredBrowser =
  { ok: true; channel: BrowserChannel; label: string; downloaded: boolean } | { ok: false; message: string }

export async function ensureBrowser(
  bin: string,
  env: Env,
  { signal, onLine = () => {}, force = false }: EnsureOptions = {},
): Promise<EnsuredBrowser> {
  if (force) {
    onLine('Playwright MCP can’t find its browser: Plovin downloads Chrome for Testing again…')
  } else {
    const { use, cft: missingBuild } = await readBrowsers(bin, env)
    if (use) return { ok: true, channel: use.channel, label: use.label, downloaded: false }
    // Playwright doesn't tell which build it needs. It may be there all the same: whoever starts it will see.
    if (!missingBuild) {
      return { ok: true, channel: 'chrome-for-testing', label: 'Chrome for Testing', downloaded: false }
    }
    const missing = `${missingBuild.label} isn’t in Playwright’s cache on ${OS.thisDevice}`
    onLine(`${missing}: Plovin downloads it (once, no admin rights)…`)
  }

  const download = await waitFor(downloadCft(bin, env, onLine), onLine, signal)
  if (!download) return { ok: false, message: 'Canceled.' }
  if (!download.ok) {
    return { ok: false, message: `Plovin couldn’t download Chrome for Testing: ${download.message}` }
  }
  const cft = await readChromeForTesting(bin, env)
  if (!cft?.installed) {
    const message = 'The download finished, but Chrome for Testing still isn’t in Playwright’s cache.'
    return { ok: false, message }
  }
  onLine(`${cft.label} is ready.`)
  return { ok: true, channel: 'chrome-for-testing', label: cft.label, downloaded: true }
}

/** Downloads Chrome for Testing. Whoever comes while it is being downloaded waits for that download. */
function downloadCft(bin: string, env: Env, onLine: Listener): Promise<Outcome> {
  if (!runningDownload) {
    const listeners = new Set<Listener>()
    const show = progressFilter(line => {
      for (const listener of listeners) listener(line)
    })
    const outcome = run(bin, INSTALL_ARGS, { env, timeoutMs: DOWNLOAD_MS, onShown: (_, text) => show(text) })
      .then(downloadOutcome)
      .finally(() => {
        runningDownload = null
      })
    runningDownload = { listeners, outcome }
  }
  runningDownload.listeners.add(onLine)
  return runningDownload.outcome
}

/** The download's outcome, or null when this caller has canceled. The download itself goes on for the others. */
async function waitFor(
  outcome: Promise<Outcome>,
  onLine: Listener,
  signal?: AbortSignal,
): Promise<Outcome | null> {
  const listeners = runningDownload?.listeners
  const raceOver = new AbortController()
  const gaveUp = new Promise<null>(resolve => {
    if (signal?.aborted) resolve(null)
    signal?.addEventListener('abort', () => resolve(null), { signal: raceOver.signal })
  })
  try {
    return await Promise.race([outcome, gaveUp])
  } finally {
    raceOver.abort()
    listeners?.delete(onLine)
  }
}

export function downloadOutcome(result: ChildRunResult): Outcome {
  if (result.aborted) return { ok: false, message: 'Download canceled.' }
  if (result.timedOut) return { ok: false, message: 'The download timed out after 15 minutes.' }
  if (result.code === 0) return { ok: true, message: 'Chrome for Testing installed.' }
  return { ok: false, message: result.spawnError ?? installFailure(result) }
}

/** Passes on lines, but those with the progress of a download only once for each quarter. */
export function progressFilter(show: Listener): Listener {
  let lastQuarter = -1
  return line => {
    if (!line.trim()) return
    const percentage = /(\d{1,3})%/.exec(line)?.[1]
    if (percentage) {
      const quarter = Math.floor(Number(percentage) / 25)
      if (quarter <= lastQuarter) return
      lastQuarter = quarter
    }
    show(line.replace(/[|■ ]{4,}/g, ' '))
  }
}

/** Lines that don't tell why an installation has failed: progress and stack traces. */
const NOISE = /\d%.* of |^Downloading |^at /

/** Finds the reason of a failed installation, which the installer prints somewhere in the middle of its output. */
export function installFailure({ stdout, stderr }: Record<OutputStream, string>): string {
  const lines = stripAnsi(redact(`${stderr}\n${stdout}`))
    .split('\n')
    .map(line => line.trim())
    .filter(line => line && !NOISE.test(line))
  const causeLine = lines.findIndex(line => line.endsWith(', caused by'))
  const namedCause = causeLine >= 0 && lines[causeLine + 1]
  const cause = namedCause || lines.findLast(line => line.startsWith('Error')) || lines.at(-1)
  if (!cause || cause.replace(/^Error: /, '') === 'Failed to install browsers') {
    return 'The installer stopped without saying why (check the internet connection, then retry).'
  }
  return shortSentence(cause)
}
