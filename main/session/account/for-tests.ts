// For the tests of signing in: the real services behind a listener that can be told to answer otherwise or not at all,
// and the application's own side of it, which can be started again with the same folder.

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { afterAll, beforeAll, vi } from 'vitest'
import { startServices } from '../../../services'
import { openDatabase } from '../../../services/storage/database'
import { fakeShell } from '../../core/for-tests/fake-shell'
import type { AuthState, SignInResult } from '../session-types'

export const EMAIL = 'ines@example.com'
export const PASSWORD = 'a password for tests'

interface Override {
  status: number
  headers?: Record<string, string>
  json?: unknown
  /** The answer waits for it. */
  after?: Promise<unknown>
}

/** Call it once in a test file; each test then begins with `begin`. */
export function signInWorld() {
  const folder = mkdtempSync(join(tmpdir(), 'sign-in-'))
  let aheadMs = 0
  const now = () => new Date(Date.now() + aheadMs)
  const starting = startServices({ folder: join(folder, 'services'), now })
  const asked: string[] = []
  const overrides = new Map<string, Override | 'silence'>()
  // It passes on that the services keep a connection, so it keeps it.
  const front = createServer({ keepAliveTimeout: 0 }, async (request, response) => {
    const path = request.url!.split('?', 1)[0]!
    asked.push(path.split('/').at(-1)!)
    const override = [...overrides].find(([end]) => path.endsWith(end))?.[1]
    const body = await buffer(request)
    if (override === 'silence') return request.socket.destroy()
    if (override) {
      await override.after
      response.writeHead(override.status, { 'content-type': 'application/json', ...override.headers })
      return response.end(JSON.stringify(override.json ?? {}))
    }
    const { 'content-type': type = '', authorization = '' } = request.headers
    const answer = await fetch((await starting).addresses.PLOVIN_B2C_URL + request.url, {
      method: request.method,
      headers: { ...(type && { 'content-type': type }), ...(authorization && { authorization }) },
      body: body.length ? body : undefined,
    })
    response.writeHead(answer.status, Object.fromEntries(answer.headers))
    response.end(Buffer.from(await answer.arrayBuffer()))
  })
  // On a busy machine the services take longer to load than a test may.
  beforeAll(() => starting, 60_000)
  afterAll(async () => {
    front.closeAllConnections()
    front.close()
    await (await starting).close()
    rmSync(folder, { recursive: true, force: true })
  })

  /** The session file of the first sign-in, which later tests begin with. Null: none has needed one yet. */
  let storedSignIn: Buffer | null = null

  /** Services that answer as they should, and a user's folder of their own. With `signedIn`, it has what a sign-in leaves there. */
  async function begin({ signedIn = false } = {}) {
    const { addresses: real } = await starting
    if (!front.listening) await new Promise<void>(done => void front.listen(0, '127.0.0.1', done))
    const address = `http://127.0.0.1:${(front.address() as AddressInfo).port}`
    const addresses = Object.fromEntries(
      Object.entries(real).map(([name, value]) => [name, value.replace(real.PLOVIN_B2C_URL, address)]),
    )
    const userData = mkdtempSync(join(folder, 'user-'))
    const sessionFile = join(userData, 'plovin-session.bin')
    overrides.clear()
    asked.length = 0
    aheadMs = 0

    /** A new process, as far as modules go. */
    async function start(settings: Record<string, string> = {}) {
      vi.resetModules()
      const { loadConfig, setConfig } = await import('../../core/config')
      const { setShell } = await import('../../core/shell')
      const shell = fakeShell(userData)
      setShell(shell)
      setConfig(loadConfig({ ...addresses, ...settings }))
      const { registerAuthHandlers } = await import('../auth-handlers')
      const { getIdToken, onSessionChange } = await import('../id-token')
      registerAuthHandlers()
      let changes = 0
      onSessionChange(() => changes++)
      return {
        shell,
        getIdToken,
        changes: () => changes,
        storedSession: async () => JSON.parse(await shell.keyStore.open(readFileSync(sessionFile))),
        bootstrap: () => shell.ask('auth:bootstrap') as Promise<AuthState>,
        signIn: (remember = true, password = PASSWORD) =>
          shell.ask('auth:sign-in-password', {
            email: ` ${EMAIL} `,
            password,
            remember,
          }) as Promise<SignInResult>,
      }
    }

    if (signedIn) {
      if (!storedSignIn) {
        await (await start()).signIn()
        storedSignIn = readFileSync(sessionFile)
        asked.length = 0
      }
      writeFileSync(sessionFile, storedSignIn)
    }

    return {
      addresses,
      /** Without the listener in between: browsers hold to the origin of a page. */
      portal: real.PLOVIN_ACCOUNT_URL,
      start,
      openDatabase: () => openDatabase(join(folder, 'services', 'data.db')),
      userData,
      sessionFile,
      /** Last parts of the paths that were asked for. */
      asked,
      /** From now on, what is asked for at a path with this end gets this answer. */
      answer: (end: string, override: Override | 'silence') => void overrides.set(end, override),
      answerAgain: () => overrides.clear(),
      /** The services' clock, not the application's. */
      setClock: (ms: number) => {
        aheadMs = ms
      },
    }
  }

  return begin
}

/** For what has to wait until the test says so. */
export function gate() {
  let open = () => {}
  const passed = new Promise<void>(resolve => {
    open = resolve
  })
  return { passed, open }
}
