// Nginx Proxy Manager, which leads the names of deployed products to their containers: the user brings an instance and a
// login.

import { counted } from '../../../common/amounts'
import type { ConnectorStatus, ProxyAccess } from '../../../common/connections'
import { OS } from '../../core/platform'
import { timed } from '../../core/time-limit'
import { blankStatus, type Connector } from '../../integrations'
import { keep } from '../common/kept'
import { configuring, messageOf, testOf } from '../common/status'
import { ServiceError } from '../common/web'
import { checkLogin } from './access'
import { forgetProxyLogin, loginFrom, type ProxyLogin, readProxyLogin, TOOL_ID } from './login'
import { askServerProgram } from './server-program'

/**
 * `status` and `test` both go through `inspect`, which checks the saved login against the proxy
 * each time; no result is cached here. `configure` is the only member that saves a login.
 */
export const proxyManagerConnector: Connector = {
  status: async () => (await inspect()).status,
  async test() {
    const { status, unreachable, latencyMs } = await timed(inspect)
    const outcome = testOf({ ...status, latencyMs }, describe(status), NOT_SET_UP)
    // Everybody has a login of their own, so a refused one says nothing about others'. A server that is away is away for all.
    return { ...outcome, onlyHere: !unreachable }
  },
  configFor({ proxyManager, server, tools }): Record<string, string> {
    const { url, access } = proxyManager ?? {}
    if (!url) return {}
    const instance = withoutScheme(url)
    if (!access) return { instance }
    return {
      instance,
      version: access.version,
      role: access.admin
        ? 'Administrator'
        : `User · proxy hosts: ${access.proxyHosts ?? '?'} · certificates: ${access.certificates ?? '?'}`,
      ...(server && { server: `${server.name} ${server.version}`, tools: String(tools.length) }),
      auth: `Email + password · ${OS.keychain}`,
    }
  },
  configure: configuring(async (input, signal) => {
    // The order matters: whatever throws before `keep`, be it a bad address, a refused login or a
    // cancellation, leaves the earlier login in place. Missing rights don't throw, so such a login
    // is saved with `authorized` false.
    const login = await loginFrom(input)
    const access = await checkLogin(login, signal)
    await keep(TOOL_ID, 'login', login)
    return statusOf(login, access)
  }),

  forget: forgetProxyLogin,
}

const NOT_SET_UP = 'Add the address and login of your Nginx Proxy Manager first.'

async function inspect(): Promise<{ status: ConnectorStatus; unreachable: boolean }> {
  const login = await readProxyLogin()
  if (!login) return { status: await statusOf(null, null), unreachable: false }
  try {
    return { status: await statusOf(login, await checkLogin(login)), unreachable: false }
  } catch (error) {
    // Only a `ServiceError` flagged as unreachable counts as the server being away. Other
    // failures, such as a disabled user, belong to this login, and `test` then sets `onlyHere`.
    const unreachable = error instanceof ServiceError && error.unreachable
    return { status: await statusOf(login, null, messageOf(error)), unreachable }
  }
}

async function statusOf(
  login: ProxyLogin | null,
  access: ProxyAccess | null,
  loginError: string | null = null,
): Promise<ConnectorStatus> {
  // The program is asked only after the proxy has accepted the login. When it fails to answer,
  // that lands in `program.error` and leaves `authorized` as it is.
  const answer = login && access && (await askServerProgram(login))
  const { url = null, email = null } = login ?? {}
  return blankStatus({
    toolId: TOOL_ID,
    kind: 'login',
    transport: 'http',
    serverUrl: url ?? '',
    authorized: access !== null && !access.missing.length,
    server: answer?.server ?? null,
    tools: answer?.tools ?? [],
    error: loginError ?? (access && missingRights(access)),
    proxyManager: { url, email, access, loginError, program: answer?.program ?? null },
  })
}

/** Null: the user has all rights that are needed. */
const missingRights = ({ user, missing }: ProxyAccess) =>
  missing.length
    ? `${user} can’t manage ${missing.join(' or ')}, which stage 08 needs. Give the user “Manage” for both in Nginx Proxy Manager.`
    : null

function describe({ proxyManager, server, tools }: ConnectorStatus): string {
  const { url, access, program } = proxyManager!
  if (!url || !access) return ''
  // Undefined when there is no program or its report had no usable counts. A count of 0 is still
  // shown, hence the comparison with undefined below instead of a plain truth test.
  const hosts = program?.hosts?.proxy
  return [
    `Nginx Proxy Manager ${access.version}`,
    withoutScheme(url),
    roleText(access),
    server && `${server.name} ${server.version}`,
    server && counted(tools.length, 'tool'),
    hosts !== undefined && counted(hosts, 'proxy host'),
  ]
    .filter(Boolean)
    .join(' · ')
}

/**
 * `admin` is checked first, so an administrator is called that even when `seesOnlyOwn` is set.
 */
function roleText({ admin, seesOnlyOwn }: ProxyAccess): string {
  if (admin) return 'administrator'
  return seesOnlyOwn ? 'user, who sees only their own items' : 'user'
}

const withoutScheme = (url: string) => url.replace(/^https?:\/\//, '')
