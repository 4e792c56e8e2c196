// The user's connection to GitHub: how it stands, making it and giving it up.

import { z } from 'zod'
import type { GitHubStatus } from '../../../common/connections'
import { shell } from '../../core/shell'
import { type DeviceAuthorization, pollForToken, requestDeviceCode } from './device-flow'
import { GitHubError, operation } from './github-error'
import { manageUrl, REMOTE } from './providers'
import { explain, type GitHubAnswer, gh, lastPage } from './request'
import { clear, type GitHubToken, readToken, setToken } from './token-store'

/** What the user types where. Empty when the stored token still works. */
export interface StartedConnection {
  reused?: true
  userCode: string
  verificationUri: string
  expiresInSec: number
}

const EVERY_REPOSITORY = 'affiliation=owner,collaborator,organization_member'

const maybe = z.string().nullable().catch(null)
const Account = z.object({ login: maybe, name: maybe })
const Organizations = z.array(z.object({ login: z.string() })).catch([])

let pending: { device: DeviceAuthorization; stop: AbortController } | null = null

export const status = async (): Promise<GitHubStatus> => (await look(await readToken('github'))).status

/** `refused`: GitHub has answered, and doesn't take the token. */
async function look(token: GitHubToken | null): Promise<{ status: GitHubStatus; refused: boolean }> {
  const unknown: GitHubStatus = {
    connected: token !== null,
    valid: false,
    login: null,
    name: null,
    scopes: [],
    orgs: [],
    repoCount: null,
    connectedAt: token?.obtainedAt ?? null,
    error: null,
    manageUrl: manageUrl(),
  }
  if (!token) return { status: unknown, refused: false }
  const get = (path: string) => gh(token.accessToken, 'GET', path)
  try {
    const user = await get('/user')
    if (!user.ok) return { status: { ...unknown, error: explain(user) }, refused: user.status === 401 }
    const [organizations, repositories] = await Promise.all([
      get('/user/orgs?per_page=100'),
      get(`/user/repos?per_page=1&${EVERY_REPOSITORY}`),
    ])
    const { login, name } = Account.parse(user.body)
    const scopes = scopesIn(user)
    const status = {
      ...unknown,
      valid: true,
      login,
      name,
      scopes,
      orgs: organizations.ok ? Organizations.parse(organizations.body).map(({ login }) => login) : [],
      repoCount: repositories.ok ? countOf(repositories) : null,
      error: lacksWorkflows(scopes) ? NO_WORKFLOWS : null,
    }
    return { status, refused: false }
  } catch (error) {
    if (!(error instanceof GitHubError)) throw error
    return { status: { ...unknown, error: error.message }, refused: false }
  }
}

const scopesIn = ({ headers }: Pick<GitHubAnswer, 'headers'>): string[] =>
  (headers.get('x-oauth-scopes') ?? '')
    .split(',')
    .map(scope => scope.trim())
    .filter(Boolean)

const NO_WORKFLOWS =
  'Connect GitHub again: this connection is older than the permission for workflow files, and GitHub refuses branches that have one.'

/** GitHub names no scopes for a GitHub App, whose permissions are its own. */
const lacksWorkflows = (scopes: readonly string[]): boolean =>
  scopes.length > 0 && !scopes.includes('workflow')

/** With one repository on each page, there are as many as pages. */
const countOf = ({ headers, body }: { headers: Headers; body: unknown }) => {
  if (headers.has('link')) return lastPage(headers)
  if (Array.isArray(body)) return body.length
  return 0
}

/** Opens GitHub's page in the browser, unless the stored token still works for everything. */
export const startConnect = operation(async (): Promise<StartedConnection> => {
  const token = await readToken('github')
  const user = token && (await gh(token.accessToken, 'GET', '/user'))
  if (user?.ok && !lacksWorkflows(scopesIn(user))) {
    return { reused: true, userCode: '', verificationUri: '', expiresInSec: 0 }
  }
  const { clientId, scope } = settings()
  const device = await requestDeviceCode(clientId, scope)
  pending = { device, stop: new AbortController() }
  const { userCode, verificationUri, expiresInSec } = device
  shell()
    .system.openAddress(verificationUri)
    .catch(() => {})
  return { userCode, verificationUri, expiresInSec }
})

/** Waits for the user. */
export const finishConnect = operation(async (): Promise<GitHubStatus> => {
  const mine = pending
  if (!mine) throw new GitHubError('not_pending', 'No GitHub authorization in progress. Start it again.')
  try {
    const issued = await pollForToken(settings().clientId, mine.device, mine.stop.signal)
    const saved = await setToken('github', issued)
    if (!saved.ok) throw new GitHubError(saved.error.code, saved.error.message)
    const { status, refused } = await look(await readToken('github'))
    if (refused) await clear('github')
    if (!status.valid) {
      throw new GitHubError('not_accepted', status.error ?? 'GitHub didn’t accept the new token.')
    }
    return status
  } finally {
    if (pending === mine) pending = null
  }
})

export const cancelConnect = (): void => pending?.stop.abort()

/** What the user has allowed on GitHub stays there until they revoke it. */
export const disconnect = (): Promise<void> => clear('github')

function settings(): { clientId: string; scope: string } {
  const { clientId = null, scope = '' } = REMOTE.github ?? {}
  if (clientId) return { clientId, scope }
  throw new GitHubError(
    'config_missing',
    'GitHub can’t be connected yet: add the client ID of your OAuth app in Settings → Repository providers.',
  )
}
