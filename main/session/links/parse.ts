// Reads the links that open the application. Anybody can send one, so only the two known forms pass, and nothing in
// them that isn't an id or a plain address.

import { LINK_SCHEME } from '../../core/ecosystem'

const MAX_LENGTH = 2048
const WORKSPACE_ID = /^wks_[\w-]{1,64}$/
const RUN_ID = /^run_[\w-]{1,80}$/
const LOCAL_PART = /^[\w!#$%&'*+/=?^`{|}~-]+(?:\.[\w!#$%&'*+/=?^`{|}~-]+)*$/
const DOMAIN = /^(?:[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?\.)+[a-z]{2,63}$/i

/** Brings an invited person to their invitation: `plovin-sdlc://invite?workspace=…&email=…` */
export interface InviteLink {
  workspaceId: string
  email: string
}

/** Opens a run in its workspace: `plovin-sdlc://runs/run_…?workspace=…` */
export interface RunLink {
  runId: string
  workspaceId: string
}

export type DeepLink = { kind: 'invite'; link: InviteLink } | { kind: 'run'; link: RunLink }

type ParsedLink = ({ ok: true } & DeepLink) | { ok: false; reason: string }

const refused = (reason: string): ParsedLink => ({ ok: false, reason })

export function parseDeepLink(raw: unknown): ParsedLink {
  const url = asUrl(raw)
  if (typeof url === 'string') return refused(url)
  const query = queryValues(url.search)
  const host = url.hostname.toLowerCase()
  if (host === 'invite') return parseInvite(url.pathname, query)
  if (host === 'runs') return parseRun(url.pathname, query)
  return refused('unknown deep link')
}

/** The address, or a text that says why it is none of ours. */
function asUrl(raw: unknown): URL | string {
  if (typeof raw !== 'string' || !raw) return 'not a string'
  if (raw.length > MAX_LENGTH) return 'too long'
  if (!URL.canParse(raw)) return 'not a URL'
  const url = new URL(raw)
  if (url.protocol !== `${LINK_SCHEME}:`) return 'another scheme'
  if (url.username || url.password || url.port) return 'unexpected credentials or port'
  if (url.hash) return 'unexpected fragment'
  return url
}

type Query = Map<string, string[]>

function parseInvite(path: string, query: Query): ParsedLink {
  if (path && path !== '/') return refused('unexpected path')
  const workspaceId = single(query, 'workspace')
  const email = single(query, 'email')
  if (workspaceId === null || email === null) return refused('workspace and email must appear once')
  if (!WORKSPACE_ID.test(workspaceId)) return refused('invalid workspace id')
  if (!isPlainEmail(email)) return refused('invalid email')
  return { ok: true, kind: 'invite', link: { workspaceId, email } }
}

function parseRun(path: string, query: Query): ParsedLink {
  const runId = path.replace(/^\/+|\/+$/g, '')
  if (!runId || runId.includes('/')) return refused('invalid run path')
  if (!RUN_ID.test(runId)) return refused('invalid run id')
  const workspaceId = single(query, 'workspace')
  if (workspaceId === null) return refused('workspace must appear once')
  if (!WORKSPACE_ID.test(workspaceId)) return refused('invalid workspace id')
  return { ok: true, kind: 'run', link: { runId, workspaceId } }
}

/** The value of a name that stands in the query exactly once. */
function single(query: Query, name: string): string | null {
  const [value, ...more] = query.get(name) ?? []
  return value === undefined || more.length ? null : value
}

/** `URLSearchParams` won't do: it reads a "+" as a blank, and an e-mail address may have one. */
function queryValues(search: string): Query {
  const values: Query = new Map()
  for (const piece of search.replace(/^\?/, '').split('&').filter(Boolean)) {
    const [, name = '', value = ''] = /^([^=]*)=?(.*)$/s.exec(piece) ?? []
    try {
      const key = decodeURIComponent(name)
      values.set(key, [...(values.get(key) ?? []), decodeURIComponent(value)])
    } catch {
      // A piece that doesn't decode says nothing.
    }
  }
  return values
}

function isPlainEmail(text: string): boolean {
  const [local = '', domain = '', ...more] = text.split('@')
  if (more.length || text.length > 254 || local.length > 64) return false
  return LOCAL_PART.test(local) && DOMAIN.test(domain)
}
