// Finds the browser that Playwright can drive: Google Chrome when it is installed, or else Chrome for Testing, a build that
// Playwright downloads for itself.

import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { type Chrome, findChrome, newestVersionDir } from '../../../core/apps'
import { type Env, type Family, OS } from '../../../core/platform'
import { firstLine, run, tildify } from '../../../core/process'
import type { ToolAuth } from '../../tool-adapter'
import type { BrowserChannel } from './server'

const QUERY_MS = 5000
const DRY_RUN_MS = 15_000

export const INSTALL_ARGS = ['install-browser', 'chrome-for-testing', '--no-shell', '--no-remove']

interface UsableBrowser {
  channel: BrowserChannel
  label: string
  path: string
}

interface ChromeForTesting {
  /** The name with the version that Playwright needs: "Chrome for Testing 141.0.7390.37". */
  label: string
  dir: string
  installed: boolean
}

interface Browsers {
  /** The browser that tests are run in. */
  use: UsableBrowser | null
  /** Chrome for Testing. Null when Google Chrome is there, so that this one isn't needed, and when the server can't tell which it needs. */
  cft: ChromeForTesting | null
}

export async function readBrowsers(bin: string, env: Env): Promise<Browsers> {
  const chrome = chromeForPlaywright()
  if (chrome) {
    const label = `Google Chrome ${await chromeVersion(chrome)}`.trim()
    return { use: { channel: 'chrome', label, path: chrome.app }, cft: null }
  }
  const cft = await readChromeForTesting(bin, env)
  const use = cft?.installed
    ? { channel: 'chrome-for-testing' as const, label: cft.label, path: cft.dir }
    : null
  return { use, cft }
}

/** Google Chrome, if it is where Playwright looks for it: on Linux that is a single folder. */
function chromeForPlaywright(): Chrome | null {
  const chrome = findChrome()
  return OS.family === 'linux' && !chrome?.bin.startsWith('/opt/google/chrome/') ? null : chrome
}

const READ_VERSION: Record<Family, (chrome: Chrome) => Promise<string | null | undefined>> = {
  windows: async ({ bin }) => newestVersionDir(await readdir(dirname(bin))),
  linux: async ({ bin }) => {
    const { stdout } = await run(bin, ['--version'], { timeoutMs: QUERY_MS })
    return /\d+(?:\.\d+)+/.exec(stdout)?.[0]
  },
  mac: async ({ app }) => {
    const plist = join(app, 'Contents/Info.plist')
    const args = ['-extract', 'CFBundleShortVersionString', 'raw', plist]
    const { code, stdout } = await run('/usr/bin/plutil', args, { timeoutMs: QUERY_MS })
    return code === 0 ? firstLine(stdout) : null
  },
}

const chromeVersion = async (chrome: Chrome): Promise<string> =>
  (await READ_VERSION[OS.family](chrome).catch(() => null)) ?? ''

export async function readChromeForTesting(bin: string, env: Env): Promise<ChromeForTesting | null> {
  const { code, stdout } = await run(bin, [...INSTALL_ARGS, '--dry-run'], { env, timeoutMs: DRY_RUN_MS })
  const label = /^Chrome for Testing \S+/m.exec(stdout)?.[0]
  const dir = /Install location:\s*(.+)$/m.exec(stdout)?.[1]?.trim()
  if (code !== 0 || !label || !dir) return null
  return { label, dir, installed: existsSync(join(dir, 'INSTALLATION_COMPLETE')) }
}

export function browserAuth({ use: browser }: Browsers): ToolAuth {
  if (!browser) {
    const detail = 'Playwright needs Google Chrome or its own Chrome for Testing build.'
    return { state: 'signed_out', label: null, detail }
  }
  const detail = `${tildify(browser.path)} · run headless with an in-memory profile`
  return { state: 'signed_in', label: browser.label, detail }
}
