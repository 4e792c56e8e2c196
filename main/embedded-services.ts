// The application's own services, for everybody who has no team server: started with the application, on this
// computer only.

import { join } from 'node:path'
import { beginServices, copyPath, modelServer } from '../services'
import { loadConfig, setConfig } from './core/config'
import type { Env } from './core/platform'
import { ownSecrets, remember } from './core/process'
import { messageOf } from './core/result'
import { shell } from './core/shell'

/** With one of these set, the services are somewhere else. */
const ELSEWHERE = ['PLOVIN_B2C_URL', 'PLOVIN_PIPELINE_API_URL'] as const

/** Where the data lies, and how it was before a newer version changed it. */
export function ownData() {
  const file = join(dataFolder(), 'data.db')
  return { file, copy: copyPath(file) }
}

const dataFolder = () => join(shell().app.path('userData'), 'services')

/**
 * Starts the services, unless they are somewhere else, as always in test mode. When their data can't be opened, `failed` is called with the reason, and
 * `opened` is false.
 */
export async function embedServices(
  env: Env = process.env,
  failed: (reason: string) => void = tellAndQuit,
): Promise<{ opened: Promise<boolean> }> {
  if (env.PLOVIN_ENV === 'test' || ELSEWHERE.some(name => env[name]?.trim())) {
    return { opened: Promise.resolve(true) }
  }
  const { app, system } = shell()
  function reportFailure(error: unknown): boolean {
    console.error(`[plovin] The services on ${app.name}’s own computer could not start:`, error)
    failed(messageOf(error))
    return false
  }
  try {
    const services = await beginServices({
      folder: dataFolder(),
      openAddress: address => system.openAddress(address, { secret: true }),
      keyStore: () => shell().keyStore,
      models: modelServer({ ...env, ...ownSecrets() }),
    })
    // An address that the user has set stays. A blank one counts as missing: its default would lead to an outside service.
    const missingAddresses = Object.entries(services.addresses).filter(([name]) => !env[name]?.trim())
    // The addresses stay out of this process's environment, which the tools inherit: whoever knows them can claim a server
    // that has no account yet.
    setConfig(loadConfig({ ...env, ...Object.fromEntries(missingAddresses) }))
    // This path is a secret that is made at each start, so it is hidden wherever output is shown.
    remember('sign-in address', new URL(services.addresses.PLOVIN_FIREBASE_IDENTITY_URL).pathname)
    app.on('will-quit', () => void services.close())
    return { opened: services.ready.then(() => true, reportFailure) }
  } catch (error) {
    return { opened: Promise.resolve(reportFailure(error)) }
  }
}

/** Nothing works without them, and the sign-in alone would blame the connection. */
function tellAndQuit(reason: string): void {
  const { app, dialogs, windows } = shell()
  app.on('ready', async () => {
    await null // the window is made by another listener
    const detail = `${reason}\n\nYour data lies in ${dataFolder()}.`
    const message = `${app.name} can’t open your data`
    await dialogs.warn({ message, detail, buttons: ['Quit'], cancel: 0 }, windows.all()[0]).catch(() => {})
    app.quit()
  })
}
