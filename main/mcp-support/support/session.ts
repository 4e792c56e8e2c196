// Runs a remote support session, from the click that starts it to its end, and keeps what the user lets support see. There is one
// session at most. The connection is in tunnel.ts, and the calls of tools are answered in dispatcher.ts.

import { normalizeCode } from '../../../common/support'
import { isObject } from '../../../common/texts'
import { config } from '../../core/config'
import { holdRetention } from '../../core/diagnostics'
import { onceAtATime } from '../../core/once-at-a-time'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import { inTime } from '../../core/time-limit'
import { cachedGatewayKey, getIdToken, hideVault } from '../../session'
import { accountToken, currentToken } from '../mcp-server/token'
import type { RemoteSupportStatus } from '../records'
import { clearSupportActivity, logSupport } from './activity'
import { agentKeys } from './agent-keys'
import { prepareCatalog } from './catalog'
import { askToAllowCode } from './consent'
import { createDispatcher, type Dispatcher } from './dispatcher'
import { descriptorsOf, helloOf, namesOf, offeredTools } from './offer'
import { endedOutcome, type Outcome, outcomeOf } from './outcomes'
import {
  type ByeReason,
  REMOTE_SUPPORT_TTL_MIN,
  type ReceivedFrame,
  type SupportGroups,
  tunnelUrl,
} from './protocol'
import { clearScrubValues, registerScrubSource, setScrubValue } from './scrub'
import { changeStatus, preferScreenshot, resetStatus, supportStatus, tellStatus } from './status'
import { generateCode, hashCode } from './support-code'
import { callAfter } from './timer'
import type { SupportTool } from './tool'
import { Tunnel, type TunnelEvent } from './tunnel'

/** How long the start waits for what takes time. The session begins without the rest, which follows later. */
const PREPARE_WAIT_MS = 5000
const MINUTE_MS = 60_000

interface Session {
  codeHash: string
  catalog: SupportTool[]
  startedAt: number
  /** When the session ends, in milliseconds. Null until the server has said it. */
  endsAt: number | null
  endTimer?: NodeJS.Timeout
  idTokens: string[]
  limits: { maxFrameBytes?: number; callTimeoutMs?: number }
  tunnel: Tunnel
  dispatcher: Dispatcher
  /** Closes the dialog that asks for project files. Null when none was opened. */
  openQuestion: AbortController | null
  releaseResources(): void
}

/** The session that runs now: there is one at most. */
let live: Session | null = null
/** How often a stop was asked for, with or without a session. By this, the start notices one that came while it was preparing. */
let stopRequests = 0

const statusResult = (): Result<RemoteSupportStatus> => ok(supportStatus())

// ── Beginning ────────────────────────────────────────────────────────────────────────────────────────────────────

export const startRemoteSupport = onceAtATime(async (): Promise<Result<RemoteSupportStatus>> => {
  if (live) return statusResult()
  const url = tunnelUrl(config().accountsUrl)
  const earlierStops = stopRequests
  let token: string | null
  try {
    token = await getIdToken()
  } catch {
    return fail('network_error', 'Couldn’t reach Plovin to check your session. Try again.')
  }
  if (!token) return fail('not_signed_in', 'Sign in to Plovin to start remote support.')

  registerScrubSource('mcp token', currentToken)
  registerScrubSource('gateway key', cachedGatewayKey)
  const keys = agentKeys()
  const prepared = prepareCatalog()
  // The tools that support gets, and the secrets that have to be hidden from it.
  await inTime(PREPARE_WAIT_MS, Promise.allSettled([prepared, keys, hideVault(), accountToken()]))
  if (stopRequests !== earlierStops) return statusResult()

  const code = generateCode()
  clearSupportActivity()
  const session = createSession(url, hashCode(code) ?? '')
  live = session
  const body = normalizeCode(code) ?? ''
  setScrubValue('support code', [code, `${body.slice(0, 4)}-${body.slice(4)}`, body])
  hideToken(session, token)
  resetStatus({ phase: 'connecting', code })
  logSupport('started')
  session.tunnel.start()
  tellStatus()
  void hideAgentKeys(session, keys)
  void offerLateTools(session, prepared)
  return statusResult()
})

async function hideAgentKeys(session: Session, keys: Promise<string[]>): Promise<void> {
  const foundKeys = await keys.catch(() => null)
  if (foundKeys && session === live) setScrubValue('agent key', foundKeys)
}

/** Offers the tools that weren't prepared in time when the session began. */
async function offerLateTools(session: Session, prepared: Promise<void>): Promise<void> {
  try {
    await prepared
  } catch {
    return
  }
  if (session === live && namesOf(offeredTools()) !== namesOf(session.catalog)) sendCaps(session)
}

function createSession(url: string, codeHash: string): Session {
  const offResume = shell().power.on('resume', () => scheduleEnd(session))
  // Until this is called, the diagnostics log keeps what support may need.
  const releaseLog = holdRetention()
  const session: Session = {
    codeHash,
    catalog: offeredTools(),
    startedAt: Date.now(),
    endsAt: null,
    idTokens: [],
    limits: {},
    dispatcher: newDispatcher(() => session),
    tunnel: new Tunnel({
      url,
      getIdToken,
      hello: idToken => helloOf(session, idToken, capabilities(session)),
      mayReconnect: () => session === live && Date.now() < endOf(session),
      onEvent: event => {
        if (session === live) onTunnelEvent(session, event)
      },
    }),
    openQuestion: null,
    releaseResources() {
      offResume()
      releaseLog()
    },
  }
  return session
}

const endOf = ({ endsAt, startedAt }: Session) => endsAt ?? startedAt + REMOTE_SUPPORT_TTL_MIN * MINUTE_MS

function newDispatcher(sessionOf: () => Session): Dispatcher {
  const isLive = () => sessionOf() === live
  const sharedProjects = () => {
    const { groups, codeProjects } = supportStatus()
    return isLive() && groups.code ? codeProjects : []
  }
  return createDispatcher({
    catalog: () => sessionOf().catalog,
    groups: () => (isLive() ? supportStatus().groups : ALL_GROUPS_OFF),
    isProjectAllowed: id => sharedProjects().some(({ projectId }) => projectId === id),
    allowedProjects: sharedProjects,
    send: frame => {
      if (isLive()) sessionOf().tunnel.send(frame)
    },
    limits: () => sessionOf().limits,
    onActivity: () => {
      if (isLive()) tellStatus()
    },
  })
}

const ALL_GROUPS_OFF: SupportGroups = { diagnostics: false, pipeline: false, screenshot: false, code: false }

/** Tells the server which tools can be called from now on. */
const sendCaps = (session: Session) =>
  session.tunnel.isOpen && session.tunnel.send({ t: 'caps', ...capabilities(session) })

function capabilities(session: Session) {
  session.catalog = offeredTools()
  const { groups } = supportStatus()
  return { groups, tools: descriptorsOf(session.catalog, groups) }
}

// ── What happens meanwhile ───────────────────────────────────────────────────────────────────────────────────────

/** Hides a new sign-in token in all that is sent. The last one is hidden as well, since it may still be valid. */
function hideToken(session: Session, token: string): void {
  session.idTokens = [...new Set([token, ...session.idTokens])].slice(0, 2)
  setScrubValue('id token', session.idTokens)
}

function onTunnelEvent(session: Session, event: TunnelEvent): void {
  switch (event.type) {
    case 'token':
      hideToken(session, event.idToken)
      break
    // The connection is a new one: calls that came through the last one can't be answered any more, and a dispatcher that has
    // stopped them takes no others.
    case 'open':
      session.dispatcher.abortAll()
      session.dispatcher = newDispatcher(() => session)
      break
    case 'frame':
      onFrame(session, event.frame)
      break
    case 'down':
      session.dispatcher.abortAll()
      changeStatus(
        event.ready
          ? { phase: 'reconnecting', lastError: null }
          : { phase: 'connecting', lastError: OFFLINE },
      )
      logSupport(`tunnel down, retry in ${Math.round(event.retryInMs / 1000)} s`, 'warn')
      tellStatus()
      break
    case 'ended':
      end(session, outcomeOf(event.end))
  }
}

const OFFLINE = { code: 'offline', message: 'Can’t reach Plovin right now. Trying again…' }

function onFrame(session: Session, frame: ReceivedFrame): void {
  switch (frame.t) {
    case 'ready':
      onReady(session, frame)
      break
    case 'attached': {
      const staff = isObject(frame.staff) ? frame.staff : {}
      const at = typeof frame.at === 'string' ? frame.at : new Date().toISOString()
      changeStatus({ phase: 'attached', staff: { name: textOf(staff.name), email: textOf(staff.email), at } })
      logSupport('support attached')
      tellStatus()
      break
    }
    case 'detached':
      changeStatus({ phase: 'waiting', staff: null })
      logSupport(`support detached (${frame.reason})`)
      tellStatus()
      break
    case 'call':
      session.dispatcher.handle(frame)
      break
    case 'cancel':
      session.dispatcher.cancel(frame.id)
      break
    case 'end':
      logSupport(`server ended the session (${frame.reason})`)
  }
}

function onReady(session: Session, frame: Extract<ReceivedFrame, { t: 'ready' }>): void {
  const endsAt = Date.parse(String(frame.expiresAt))
  // The session has only just begun, so an end in the past means that this computer's clock is wrong.
  if (endsAt > Date.now()) {
    session.endsAt = endsAt
    changeStatus({ expiresAt: new Date(endsAt).toISOString() })
  }
  const { maxFrameBytes, callTimeoutMs } = session.limits
  session.limits = {
    maxFrameBytes: positive(frame.maxFrameBytes) ?? maxFrameBytes,
    callTimeoutMs: positive(frame.callTimeoutMs) ?? callTimeoutMs,
  }
  changeStatus({ phase: 'waiting', staff: null, lastError: null })
  logSupport(frame.resumed ? 'tunnel resumed' : 'tunnel ready')
  tellStatus()
  scheduleEnd(session)
}

const positive = (value: unknown) => (typeof value === 'number' && value > 0 ? value : undefined)
const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

/** Ends the session when its time is over. It looks at the clock, because timers stand still while the computer sleeps. */
function scheduleEnd(session: Session): void {
  clearTimeout(session.endTimer)
  if (session !== live || session.endsAt === null) return
  const remainingMs = session.endsAt - Date.now()
  if (remainingMs > 0) session.endTimer = callAfter(remainingMs, () => scheduleEnd(session))
  else stopRemoteSupport('expired')
}

// ── The end ──────────────────────────────────────────────────────────────────────────────────────────────────────

function end(session: Session, outcome: Outcome, bye?: ByeReason): void {
  if (session !== live) return
  live = null
  session.tunnel.stop(bye)
  session.dispatcher.abortAll()
  session.openQuestion?.abort()
  clearTimeout(session.endTimer)
  session.releaseResources()
  clearScrubValues()
  resetStatus(outcome)
  const { phase, endedReason, lastError } = outcome
  logSupport(`ended (${endedReason ?? lastError?.code ?? phase})`, lastError ? 'warn' : 'info')
  tellStatus()
}

/** Ends the session. When there is none, the user has closed what the screen still shows of the last one. */
export function stopRemoteSupport(reason: ByeReason = 'user_ended'): RemoteSupportStatus {
  stopRequests++
  if (live) {
    end(live, endedOutcome(reason === 'quit' ? 'user_ended' : reason), reason)
  } else if (reason === 'user_ended' && supportStatus().phase !== 'off') {
    clearSupportActivity()
    resetStatus({ phase: 'off' })
    tellStatus()
  }
  return supportStatus()
}

// ── What the user lets support see ───────────────────────────────────────────────────────────────────────────────

export function setRemoteSupportScreenshot(enabled: boolean): Result<RemoteSupportStatus> {
  preferScreenshot(enabled)
  const { groups } = supportStatus()
  if (groups.screenshot === enabled) return statusResult()
  changeStatus({ groups: { ...groups, screenshot: enabled } })
  if (live) {
    if (!enabled) live.dispatcher.groupOff('screenshot')
    sendCaps(live)
    logSupport(`screenshots ${enabled ? 'on' : 'off'}`)
  }
  tellStatus()
  return statusResult()
}

/** Asks the user whether to share the files of these projects. If they agree, no others are shared any more. */
export async function allowRemoteSupportCode(
  projectIds: readonly string[] | null,
): Promise<Result<RemoteSupportStatus>> {
  const session = live
  if (!session) return fail('no_session', 'Start remote support first.')
  // Only the newest question stays open.
  session.openQuestion?.abort()
  session.openQuestion = new AbortController()
  const chosen = await askToAllowCode(projectIds, session.openQuestion.signal)
  if (!chosen.ok) return chosen
  const codeProjects = chosen.data
  if (!codeProjects || session !== live) return statusResult()
  changeStatus({ codeProjects, groups: { ...supportStatus().groups, code: true } })
  session.dispatcher.projectsChanged()
  sendCaps(session)
  logSupport(`project files shared (${codeProjects.length} project${codeProjects.length > 1 ? 's' : ''})`)
  tellStatus()
  return statusResult()
}

export function revokeRemoteSupportCode(): Result<RemoteSupportStatus> {
  // A question that is still open would share them again.
  live?.openQuestion?.abort()
  const { groups } = supportStatus()
  changeStatus({ codeProjects: [], groups: { ...groups, code: false } })
  if (!groups.code) return statusResult()
  if (live) {
    live.dispatcher.groupOff('code')
    sendCaps(live)
    logSupport('project files no longer shared')
  }
  tellStatus()
  return statusResult()
}
