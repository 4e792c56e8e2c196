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

/** `failed` sees to it when the data can't be opened, and `opened` is false then. */
export async function embedServices(
  env: Env = process.env,
  failed: (reason: string) => void = tellAndQuit,
): Promise<{ opened: Promise<boolean> }> {
  if (env.PLOVIN_ENV === 'test' || ELSEWHERE.some(name => env[name]?.trim())) {
    return { opened: Promise.resolve(true) }
  }
  const { app, system } = shell()
  function unavailable(error: unknown): boolean {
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
    // Kept out of this process's environment, which the tools inherit: who knows the addresses can claim a server
    // that has no account yet.
    // A blank one of the user's is unset, as everywhere: what it left to a default would go to an outside address.
    const unset = Object.entries(services.addresses).filter(([name]) => !env[name]?.trim())
    setConfig(loadConfig({ ...env, ...Object.fromEntries(unset) }))
    remember('sign-in address', new URL(services.addresses.PLOVIN_FIREBASE_IDENTITY_URL).pathname)
    app.on('will-quit', () => void services.close())
    return { opened: services.ready.then(() => true, unavailable) }
  } catch (error) {
    return { opened: Promise.resolve(unavailable(error)) }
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
