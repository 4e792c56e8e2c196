// For tests that need the whole thing: the services behind their listener, asked over real connections.

import { mkdtempSync, rmSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { inject, onTestFinished, vi } from 'vitest'
import { startServices } from '..'
import type { ServicesOptions } from '../options'
import type { Answer } from '.'
import { type ServicesPlan, tell, told } from './house'
import { emptyPostgres } from './postgres'
import { secondServer } from './second'

export const PASSWORD = 'correct horse'
const OPENED = 'opened.txt'

// On PostgreSQL, every installation hands every other request on to the second process.
if (inject('postgres')) {
  vi.doMock('./installation', async importOriginal => {
    const { openInstallation } = await importOriginal<typeof import('../installation')>()
    return {
      async openInstallation(options: ServicesOptions, known: ServicesPlan['known']) {
        const first = await openInstallation(options, known)
        const plan = { options, known, opened: join(options.folder, OPENED) }
        const second = await secondServer(options.folder, plan, options.now ?? (() => new Date()))
        let turn = 0
        const handle: RequestListener = (request, response) =>
          turn++ % 2 ? second.pass(request, response) : first.handle(request, response)
        const close = async () => {
          await second.close()
          await first.close()
        }
        return { ...first, handle, close }
      },
    }
  })
}

export async function testServices(options: Partial<ServicesOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'services-'))
  const server = inject('postgres')
  const database = server ? await emptyPostgres(server) : null
  const clock = { now: new Date('2030-01-07T09:00:00.000Z') }
  const opened = join(folder, OPENED)
  const start = () =>
    startServices({
      folder,
      database: database?.url,
      now: () => new Date(clock.now),
      openAddress: address => tell(opened, address),
      models: null,
      passwordCost: 2,
      ...options,
    })

  let services = await start()
  onTestFinished(async () => {
    await services.close()
    await database?.drop()
    rmSync(folder, { recursive: true, force: true })
  })

  /** Signs in as the application does. */
  const signIn = (email: string, password = PASSWORD) =>
    send('POST', `${services.addresses.PLOVIN_FIREBASE_IDENTITY_URL}/accounts:signInWithPassword?key=k`, {
      email,
      password,
      returnSecureToken: true,
    })
  const renew = (refreshToken: string) =>
    send(
      'POST',
      `${services.addresses.PLOVIN_FIREBASE_SECURETOKEN_URL}/token?key=k`,
      new URLSearchParams({ grant_type: 'refresh_token', refresh_token: refreshToken }),
    )

  /** As the application asks for a new password. */
  const forgot = (email: string) => {
    const { PLOVIN_PASSWORD_RESET_URL, PLOVIN_B2C_URL } = services.addresses
    return send('POST', PLOVIN_PASSWORD_RESET_URL ?? `${PLOVIN_B2C_URL}/api/auth/forgot-password`, { email })
  }

  return {
    folder,
    clock,
    /** Addresses that the server wanted opened in the browser. */
    get opened(): string[] {
      return told(opened)
    },
    signIn,
    forgot,
    renew,
    get services() {
      return services
    },
    get at() {
      const { PLOVIN_B2C_URL, PLOVIN_PIPELINE_API_URL, PLOVIN_ACCOUNT_URL } = services.addresses
      return {
        accounts: `${PLOVIN_B2C_URL}/api`,
        pipeline: PLOVIN_PIPELINE_API_URL,
        portal: PLOVIN_ACCOUNT_URL,
      }
    },
    async restart() {
      await services.close()
      services = await start()
    },
  }
}

export const bearer = (token: string) => ({ authorization: `Bearer ${token}` })

/** The parsed body's fields stand beside the status, whichever form the service gives them. */
export async function send(
  method: string,
  address: string,
  body?: unknown,
  headers: Record<string, string> = {},
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever field they are about
): Promise<Answer & Record<string, any>> {
  const form = body instanceof URLSearchParams
  const response = await fetch(address, {
    method,
    // A connection that is kept would end with a restart, in the middle of the next request.
    headers: { connection: 'close', ...(!form && { 'content-type': 'application/json' }), ...headers },
    redirect: 'manual',
    ...(body !== undefined && { body: form ? body : JSON.stringify(body) }),
  })
  const text = await response.text()
  const json = response.headers.get('content-type')?.startsWith('application/json')
  return {
    ...(json ? JSON.parse(text) : { data: text || undefined }),
    status: response.status,
    headers: response.headers,
  }
}
