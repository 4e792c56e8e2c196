// For the tests of everything that talks to the services: the real ones, embedded as in the application, and people
// who are signed in to them.

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { type Services, type ServicesOptions, startServices } from '../../services'
import { addAccount } from '../../services/accounts/links'
import { hashPassword } from '../../services/accounts/passwords'
import { openDatabase } from '../../services/storage/database'
import { loadConfig, setConfig } from '../core/config'
import type { Result } from '../core/result'
import { setShell } from '../core/shell'
import { fakeShell } from '../core/testing/fake-shell'
import { sessionChanged, setIdTokenSource } from './id-token'
import { call } from './service/client'
import { forgetActiveWorkspace } from './workspace/active'

const PASSWORD = 'a password for tests'

export type TestServices = Awaited<ReturnType<typeof testServices>>

/** Ines is signed in and has created the workspace. Everything is gone when the test ends. */
export async function testServices(options: Pick<ServicesOptions, 'models'> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'session-'))
  const data = join(folder, 'services')
  const userData = join(folder, 'user')
  mkdirSync(userData)
  const shell = fakeShell(userData)
  setShell(shell)
  // `start` replaces this, so the functions below read the variable each time instead of keeping
  // the first services' addresses.
  let services = await startServices({ folder: data, ...options })
  const configure = () => setConfig(loadConfig({ ...services.addresses, PLOVIN_SHELL_ENV: 'inherit' }))
  configure()
  // A connection of the test's own, beside the services, through which `addPerson` writes accounts
  // directly.
  const db = await openDatabase(join(data, 'data.db'))
  // Registered before the first sign-in, so that a failure there still cleans up. The connection
  // and the services are closed before their folder is removed.
  onTestFinished(async () => {
    signOut()
    await db.destroy()
    await services.close()
    rmSync(folder, { recursive: true, force: true })
  })

  // The token source and the active workspace belong to modules, not to this call, and would
  // otherwise outlast the test. `sessionChanged` comes last, when the new source is already in
  // place.
  const signOut = () => {
    setIdTokenSource(async () => null)
    forgetActiveWorkspace()
    sessionChanged()
  }

  // One token for each email. Someone who has signed in before can do so again without a request,
  // even while the services are stopped.
  const tokens = new Map<string, string>()
  const signIn = async (email: string) => {
    // Signing out first means that nobody is signed in when `tokenOf` throws, rather than the
    // previous person.
    signOut()
    const token = tokens.get(email) ?? (await tokenOf(services.addresses, email))
    tokens.set(email, token)
    setIdTokenSource(async () => token)
    sessionChanged()
  }

  await signIn('ines@example.com')
  // `must` turns a refusal into an exception, so no test goes on without the workspace.
  must(await call('POST', '/workspace', { name: 'Home' }))

  return {
    shell,
    userData,
    db,
    signIn,
    signOut,
    /** Somebody who can sign in, though no member of any workspace yet. */
    addPerson: async (email: string) => addAccount(db, email, await hashPassword(PASSWORD), new Date()),
    stop: () => services.close(),
    // Starts on the same folder, so accounts and workspaces from before `stop` are still there.
    // The configuration is set again because it holds the addresses of the services that were
    // closed.
    async start() {
      services = await startServices({ folder: data, ...options })
      configure()
    },
  }
}

/**
 * Works only for accounts that have the shared `PASSWORD`, as those from `addPerson` do.
 */
async function tokenOf(addresses: Services['addresses'], email: string): Promise<string> {
  const answer = await fetch(`${addresses.PLOVIN_FIREBASE_IDENTITY_URL}/accounts:signInWithPassword`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email, password: PASSWORD, returnSecureToken: true }),
  })
  const { idToken } = (await answer.json()) as { idToken?: string }
  // The HTTP status isn't looked at: any answer without a token counts as a failed sign-in.
  if (!idToken) throw new Error(`${email} can’t sign in.`)
  return idToken
}

/** What a test needs to go on. */
export function must<T>(result: Result<T>): T {
  // The error's code and message go into the exception, so a failing test shows why the service
  // refused, as in "not_found: …".
  if (!result.ok) throw new Error(`${result.error.code}: ${result.error.message}`)
  return result.data
}
