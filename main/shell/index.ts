// The desktop shell: an installed browser draws the application's windows, and the system's own programs do the rest.

import { createApp } from './app'
import { createBridgeDesk } from './bridge'
import { createBrowser } from './browser/browser'
import { findBrowser } from './browser/find'
import { ORIGIN } from './browser/origin'
import { createDialogs } from './dialogs'
import { tellWithoutWindow } from './dialogs/last-words'
import { createFocus } from './focus'
import { defaultUserData, downloads, launcherFolder } from './folders'
import { createInstanceLock } from './instance'
import { createKeyStore, systemKey, testKey } from './key-store'
import { launcherFor, writeLauncher } from './launcher'
import { registerScheme } from './link-scheme'
import { createNotices } from './notices'
import { createPower } from './power'
import { createSystem, isSafeAddress } from './system'
import type { Shell, ShellOptions } from './types'
import type { PageReport } from './window/page'
import { createWindows } from './window/windows'

export type * from './types'

const SHELL_VERSION = '1.0.0'

export function createShell(options: ShellOptions): Shell {
  const { name, version, testMode, debugPort, launchEnv, openCommand } = options
  const userData = options.userDataDir ?? defaultUserData(process.platform, process.env)
  /** Knows who answers which request of a page. */
  const desk = createBridgeDesk()
  const anyWindow = () => windows.all().find(window => window.isAlive()) ?? null

  /** What a page wanted to open beside itself. */
  function openOutside(url: string): void {
    if (url.startsWith(`${ORIGIN}/`)) return // a screen's own address means nothing elsewhere
    if (isSafeAddress(url)) {
      // Among the links on the screens are those for signing in to a tool, and nobody else may know their query.
      const secret = /^https?:[^#]*\?/i.test(url)
      system.openAddress(url, { secret }).catch(error => console.error(`[plovin] ${error.message}`))
    } else {
      console.warn(`[plovin] The window asked for an address that is not opened: ${url.slice(0, 200)}`)
    }
  }

  const findProgram = () => findBrowser(options.browser)
  const browser = createBrowser({
    findProgram,
    userData,
    headless: options.background,
    debugPort: testMode ? debugPort : null,
    outside: openOutside,
    staysWithoutWindow: process.platform === 'darwin',
    activated: () => app.emit('activate'),
    ended: () => app.browserEnded(),
  })
  const windows = createWindows({
    browser,
    desk,
    bridgeScript: options.bridgeScript,
    outside: openOutside,
    failed(error) {
      const reason = error instanceof Error ? error.message : String(error)
      process.stderr.write(`${reason}\n`)
      if (options.packaged) void tellWithoutWindow(name, reason)
      process.exitCode = 1
      setImmediate(app.quit) // the window that could not open is gone by then, and asks nobody
    },
  })
  /** Has `run` called with what pages tell of themselves, as that they are visible or have the focus. */
  const onReport = (run: (facts: PageReport) => void) => void windows.on('report', run)

  const system = createSystem({
    browser,
    browserProgram: findProgram,
    testMode,
    openCommand,
    launchEnv,
    anyWindow,
    onReport,
  })

  // Run from its sources, the application is Node.js with a script. The launcher is a program that a link can start instead.
  const { start } = options
  const folderOfLauncher = options.userDataDir ?? launcherFolder(process.platform, userData)
  const launcher = start && launcherFor(process.platform, folderOfLauncher, name, start)
  const program = options.program ?? launcher?.path ?? process.execPath

  const app = createApp({
    facts: {
      name,
      version,
      isPackaged: options.packaged,
      shellVersion: SHELL_VERSION,
      runtimeVersion: process.versions.node,
      exePath: program,
      path: folder => (folder === 'userData' ? userData : downloads()),
    },
    lock: createInstanceLock(userData),
    registerScheme: scheme => registerScheme({ scheme, name, program, start }),
    focus: createFocus(browser),
    starting() {
      if (options.firstWindow) windows.prepare(options.firstWindow)
      if (launcher) writeLauncher(launcher)
    },
    mayClose: () => windows.all().every(window => window.mayClose()),
    closeAll: windows.closeAll,
  })
  windows.on('all-closed', () => app.emit('window-all-closed'))

  return {
    app,
    windows,
    bridge: {
      handle: desk.handle,
      listen: desk.listen,
      broadcast: (channel, value) => {
        for (const window of windows.all()) window.push(channel, value)
      },
    },
    dialogs: options.dialogs ?? createDialogs(browser, name),
    keyStore: options.keyStore ?? createKeyStore(testMode ? testKey() : systemKey(name)),
    notices: createNotices({ anyWindow, onReport }),
    power: createPower({ hasWindow: () => anyWindow() !== null, onReport }),
    system,
  }
}
