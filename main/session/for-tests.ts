// For the tests of everything that talks to the services: the real ones, embedded as in the application, and people
// who are signed in to them.

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import { type Services, startServices } from '../../services'
import { addAccount } from '../../services/accounts/links'
import { hashPassword } from '../../services/accounts/passwords'
import type { ServicesOptions } from '../../services/options'
import { openDatabase } from '../../services/storage/database'
import { loadConfig, setConfig } from '../core/config'
import { fakeShell } from '../core/for-tests/fake-shell'
import type { Result } from '../core/result'
import { setShell } from '../core/shell'
import { sessionChanged, setIdTokenSource } from './id-token'
import { call } from './service/client'
import { forgetActiveWorkspace } from './workspace/active'

const PASSWORD = 'a password for tests'
const PASSWORD_COST = 2

export type TestServices = Awaited<ReturnType<typeof testServices>>

/** Ines is signed in and has created the workspace. Everything is gone when the test ends. */
export async function testServices(options: Pick<ServicesOptions, 'models' | 'keyStore' | 'team'> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'session-'))
  const data = join(folder, 'services')
  const userData = join(folder, 'user')
  mkdirSync(userData)
  const shell = fakeShell(userData)
  setShell(shell)
  const start = () => startServices({ folder: data, passwordCost: PASSWORD_COST, ...options })
  let services = await start()
  let more: Record<string, string> = {}
  const configure = () =>
    setConfig(loadConfig({ ...more, ...services.addresses, PLOVIN_SHELL_ENV: 'inherit' }))
  configure()
  const db = await openDatabase(join(data, 'data.db'))
  onTestFinished(async () => {
    signOut()
    await db.destroy()
    await services.close()
    rmSync(folder, { recursive: true, force: true })
  })

  const signOut = () => {
    setIdTokenSource(async () => null)
    forgetActiveWorkspace()
    sessionChanged()
  }

  const tokens = new Map<string, string>()
  const signIn = async (email: string) => {
    signOut()
    const token = tokens.get(email) ?? (await tokenOf(services.addresses, email))
    tokens.set(email, token)
    setIdTokenSource(async () => token)
    sessionChanged()
  }

  /** Somebody who can sign in, though no member of any workspace yet. */
  const addPerson = async (email: string) =>
    addAccount(db, email, await hashPassword(PASSWORD, PASSWORD_COST), new Date())

  if (options.team) await addPerson('ines@example.com')
  await signIn('ines@example.com')
  must(await call('POST', '/workspace', { name: 'Home' }))

  return {
    shell,
    userData,
    /** The folder of the services. */
    data,
    db,
    signIn,
    signOut,
    addPerson,
    /** Where the application finds other services. */
    settings(env: Record<string, string>) {
      more = env
      configure()
    },
    stop: () => services.close(),
    async start() {
      services = await start()
      configure()
    },
  }
}

async function tokenOf(addresses: Services['addresses'], email: string): Promise<string> {
  const answer = await fetch(`${addresses.PLOVIN_FIREBASE_IDENTITY_URL}/accounts:signInWithPassword`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email, password: PASSWORD, returnSecureToken: true }),
  })
  const { idToken } = (await answer.json()) as { idToken?: string }
  if (!idToken) throw new Error(`${email} can’t sign in.`)
  return idToken
}

interface Asked {
  method: string
  /** Without the address that the service is at. */
  path: string
  headers: IncomingHttpHeaders
  body: string
}

interface Given {
  status?: number
  body: string
  headers?: Record<string, string>
}

/** A pipeline service that isn't ours, or is broken. Gives what it is asked, as that comes in. */
export async function strangeService(answer: (request: Asked) => Given | Promise<Given>): Promise<Asked[]> {
  const asked: Asked[] = []
  const server = createServer(async (request, response) => {
    const { method = '', url = '', headers } = request
    const one = { method, path: url.replace(/^\/v1/, ''), headers, body: await text(request) }
    asked.push(one)
    const given = await answer(one)
    response.writeHead(given.status ?? 200, given.headers)
    // A body shorter than announced is one that broke off.
    if (given.headers?.['content-length']) response.write(given.body, () => request.socket.destroy())
    else response.end(given.body)
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  setConfig(loadConfig({ PLOVIN_PIPELINE_API_URL: `http://127.0.0.1:${port}/v1` }))
  setIdTokenSource(async () => 'token')
  return asked
}

/** What a test needs to go on. */
export function must<T>(result: Result<T>): T {
  if (!result.ok) throw new Error(`${result.error.code}: ${result.error.message}`)
  return result.data
}
