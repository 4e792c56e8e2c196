// The main process's first moments: its settings, its log, and whether it is the only one. If it is, the browser starts,
// and takes long enough for everything else to load meanwhile. So nothing large may be imported here.

import { accessSync, constants, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { trustSystem } from '../common/node/trust'
import { version } from '../package.json'
import { loadConfig, setConfig, testModeProblems } from './core/config'
import { initDiagnostics } from './core/diagnostics'
import { takeNpmAway } from './core/process/npm-env'
import { takeOwnSecrets } from './core/process/own-secrets'
import { setShell } from './core/shell'
import { showWindow, type WindowSetup } from './core/window'
import { initDeepLinks } from './session/links/inbox'
import { createShell } from './shell'
import { tellWithoutWindow } from './shell/dialogs/last-words'
import { findTeamServer, settingsForLinks } from './team-server'

const NAME = 'Plovin Arbenza'
/** The exit code by which tests know that their settings are wrong. */
const TEST_CONFIGURATION_PROBLEM = 78

/** The folder with all that was built: the screens, the script of their pages, and this program. */
const build = fileURLToPath(new URL('..', import.meta.url))

/**
 * Whether this version is installed, and doesn't run from its sources. Then `build` is named after the version, and beside it
 * lies the file that says which version is in use.
 */
const isInstalled = existsSync(join(build, '..', 'current'))

// Programs that this process starts inherit its environment. What npm has put there, and the application's own secrets, aren't for them.
takeNpmAway()
takeOwnSecrets()
try {
  findTeamServer()
} catch (error) {
  await endWith((error as Error).message, NAME)
}
const settings = loadConfig()
const problems = testModeProblems(settings)
if (problems.length) {
  for (const problem of problems) console.error(`[plovin] ${problem}`)
  process.exit(TEST_CONFIGURATION_PROBLEM)
}
setConfig(settings)

const window: WindowSetup = {
  files: join(build, 'renderer'),
  devServer: process.env.PLOVIN_DEV_SERVER || null,
  background: settings.testMode && process.env.PLOVIN_TEST_WINDOW !== 'visible',
}

/** How the application is started again, by a link for example. */
const howToStart = isInstalled
  ? { program: join(build, '..', 'plovin-arbenza') }
  : {
      start: {
        command: [process.execPath, resolve(process.argv[1] ?? '')],
        env: {
          ...settingsForLinks(),
          ...(settings.userDataDir && { PLOVIN_USER_DATA_DIR: resolve(settings.userDataDir) }),
        },
      },
    }

const desktopShell = createShell({
  name: settings.testMode ? 'plovin-arbenza-test' : NAME,
  version: isInstalled ? basename(build) : version,
  packaged: isInstalled,
  testMode: settings.testMode,
  background: window.background,
  debugPort: settings.testDebugPort,
  userDataDir: settings.userDataDir,
  browser: settings.browser,
  openCommand: settings.openCommand,
  launchEnv: process.env as Record<string, string>,
  bridgeScript: readFileSync(join(build, 'page', 'page.js'), 'utf8'),
  firstWindow: { width: 1440, height: 900 },
  ...howToStart,
})
setShell(desktopShell)
trustSystem()

const { app } = desktopShell
const userData = app.path('userData')
try {
  mkdirSync(userData, { recursive: true, mode: 0o700 })
  accessSync(userData, constants.W_OK)
} catch {
  await endWith(`${app.name} keeps your data in ${userData}, and may not write there.`)
}
initDiagnostics(join(userData, 'logs'))

const isFirstInstance = await initDeepLinks(() => showWindow(window)).catch(error => endWith(error.message))
if (isFirstInstance) {
  const { beginApplication } = await import('./application')
  await beginApplication(window, build)
} else {
  app.quit()
}

/** For a start that can't go on: says why, also to whoever has started the application with a click. */
async function endWith(reason: string, name = app.name): Promise<never> {
  console.error(reason)
  if (isInstalled) await tellWithoutWindow(name, reason)
  process.exit(1)
}
