// The login to the user's Nginx Proxy Manager, kept sealed on this machine.

import { OS } from '../../core/platform'
import { remember } from '../../core/process'
import { clearSealed, readSealed } from '../../integrations'
import { serverAddress } from '../common/addresses'
import { ensureReadable } from '../common/kept'
import { ServiceError } from '../common/web'

export interface ProxyLogin {
  /** Without a slash at the end. */
  url: string
  email: string
  password: string
}

export const TOOL_ID = 'nginx_proxy_manager'
const MAX_EMAIL = 254

/** Null: the user hasn't set it up. */
export async function readProxyLogin(): Promise<ProxyLogin | null> {
  const { url, email, password } = ((await readSealed(TOOL_ID, 'login')) ?? {}) as Partial<ProxyLogin>
  if (!url || !email || !password) return null
  // From now on, logs have this name in place of the password.
  remember('Nginx Proxy Manager password', password)
  return { url, email, password }
}

export const forgetProxyLogin = (): void => clearSealed(TOOL_ID, 'login')

/** Checks what a panel has sent. Without a password, the saved one is taken, but only for the same user at the same address. */
export async function loginFrom(input: unknown): Promise<ProxyLogin> {
  if (!input || typeof input !== 'object') {
    throw new ServiceError('Enter the address and login of your Nginx Proxy Manager.')
  }
  const typed = input as { [part in keyof ProxyLogin]?: unknown }
  const url = normalizeUrl(typed.url)
  const email = String(typed.email ?? '').trim()
  if (!email || email.length > MAX_EMAIL || /\s/.test(email)) {
    throw new ServiceError('Enter the email you sign in with.')
  }
  // Throws while the key store is locked. Otherwise there would seem to be no saved password.
  await ensureReadable(TOOL_ID, 'login')
  const saved = await readProxyLogin()
  const savedPassword = saved?.url === url && saved.email === email ? saved.password : ''
  const password = typeof typed.password === 'string' && typed.password ? typed.password : savedPassword
  if (!password) throw new ServiceError('Enter the password.')
  remember('Nginx Proxy Manager password', password)
  return { url, email, password }
}

/** The address of the administration's pages. People also copy the one of the interface below it, which ends with "/api". */
const normalizeUrl = (typed: unknown): string =>
  serverAddress(typed, {
    missing: 'Enter the address of your Nginx Proxy Manager.',
    // Ends the sentence "Leave credentials out of the URL; …".
    login: 'enter them below',
    plain: `Use https for an instance outside ${OS.thisDevice} and your local network: the password travels with every sign-in.`,
  }).replace(/\/+api$/, '')
