// The application's end of the support tunnel. It connects, keeps the connection alive, renews its sign-in, and connects again when the
// connection is lost. It doesn't know what the frames mean: session.ts does.

import WebSocket from 'ws'
import { SUBPROTOCOL } from '../../../common/support'
import { decodeJwt } from '../../session'
import {
  type ByeReason,
  type ClientFrame,
  type HelloFrame,
  LIMITS,
  PING_EVERY_MS,
  PONG_TIMEOUT_MS,
  parseServerFrame,
  type ReceivedFrame,
  TERMINAL_CLOSE_CODES,
} from './protocol'
import { callAfter } from './timer'
import { probeUpgrade, type UpgradeVerdict, verdictOf } from './upgrade'

const RECONNECT_BASE_MS = 1000
const RECONNECT_MAX_MS = 30_000
/** After so many failures before the first "ready", the server counts as unreachable. */
const FIRST_CONNECT_ATTEMPTS = 3
/** How long to wait for an answer. Some servers accept the connection and then say nothing. */
const HANDSHAKE_TIMEOUT_MS = 10_000
const AUTH_RENEW_BEFORE_MS = 45_000
const AUTH_RETRY_MS = 5000

/** The close code with which the application says that it gives up on this connection and makes another one. */
const GIVEN_UP = 4000

export type TunnelEnd =
  | { kind: 'signed_out' | 'offline' | 'expired' }
  | { kind: 'end'; reason: string }
  | { kind: 'closed'; code: number }
  | { kind: 'refused'; verdict: UpgradeVerdict }

export type TunnelEvent =
  | { type: 'token'; idToken: string }
  | { type: 'open' }
  | { type: 'frame'; frame: Exclude<ReceivedFrame, { t: 'pong' }> }
  /** `ready` is true when the server had accepted the session before the connection was lost. */
  | { type: 'down'; retryInMs: number; ready: boolean }
  | { type: 'ended'; end: TunnelEnd }

export interface TunnelOptions {
  url: string
  /** Null when nobody is signed in. It only throws for problems that will pass. */
  getIdToken(): Promise<string | null>
  hello(idToken: string): HelloFrame
  /** Asked after a connection was lost. False: the session's time is up. */
  mayReconnect?(): boolean
  onEvent(event: TunnelEvent): void
}

export class Tunnel {
  private readonly options: TunnelOptions
  private socket: WebSocket | null = null
  /** Whether the current socket has opened. */
  private hasOpened = false
  private wasEverReady = false
  /** Before the first "ready". */
  private failuresBeforeReady = 0
  /** Since the last "ready". */
  private attemptsSinceReady = 0
  private hasStopped = false
  private token: string | null = null
  private lastPing = 0
  private pingTimer?: NodeJS.Timeout
  private silenceTimer?: NodeJS.Timeout
  private retryTimer?: NodeJS.Timeout
  private authTimer?: NodeJS.Timeout

  constructor(options: TunnelOptions) {
    this.options = options
  }

  start(): void {
    void this.connect()
  }

  get isOpen(): boolean {
    return this.hasOpened && this.socket?.readyState === WebSocket.OPEN
  }

  /** False when there is no connection. The frame isn't sent later, either. */
  send(frame: ClientFrame): boolean {
    if (!this.isOpen) return false
    try {
      this.socket?.send(JSON.stringify(frame))
      return true
    } catch {
      return false
    }
  }

  /** Ends the tunnel for good, and tells the server why. */
  stop(reason?: ByeReason): void {
    if (this.hasStopped) return
    if (reason) this.send({ t: 'bye', reason })
    this.end(reason ?? 'bye')
  }

  /** Stops everything, and tells nobody in the application. */
  private end(reason: string): void {
    this.hasStopped = true
    clearTimeout(this.retryTimer)
    this.detach()?.close(1000, reason)
  }

  /** Ends the tunnel for a reason that the application doesn't know yet, and tells it. */
  private finish(end: TunnelEnd): void {
    if (this.hasStopped) return
    this.end('ended')
    this.tell({ type: 'ended', end })
  }

  private tell(event: TunnelEvent): void {
    try {
      this.options.onEvent(event)
    } catch (error) {
      console.error('[plovin] Remote support:', error)
    }
  }

  private async connect(): Promise<void> {
    try {
      const token = await this.options.getIdToken()
      if (this.hasStopped) return
      if (token) {
        this.useToken(token)
        this.listen(this.open(token), token)
      } else {
        this.finish({ kind: 'signed_out' })
      }
    } catch {
      this.retry()
    }
  }

  private open(token: string): WebSocket {
    return new WebSocket(this.options.url, SUBPROTOCOL, {
      headers: { authorization: `Bearer ${token}` },
      maxPayload: LIMITS.MAX_FRAME_BYTES,
      // Compression takes a moment, and the last frame before the application quits has to be sent at once.
      perMessageDeflate: false,
    })
  }

  private listen(socket: WebSocket, token: string): void {
    this.socket = socket
    this.restartWatchdog(HANDSHAKE_TIMEOUT_MS)
    const isCurrent = () => socket === this.socket && !this.hasStopped
    socket.on('open', () => {
      if (isCurrent()) this.onOpen(token)
    })
    socket.on('message', (data, isBinary) => {
      if (isCurrent()) this.onMessage(isBinary ? null : String(data))
    })
    socket.on('close', code => {
      if (isCurrent()) this.lose(code, token)
    })
    // After an error comes "close", which handles it.
    socket.on('error', () => {})
  }

  private onOpen(token: string): void {
    this.hasOpened = true
    try {
      this.send(this.options.hello(token))
    } catch {
      this.giveUp('hello failed')
      return
    }
    this.lastPing = 0
    this.pingTimer = setInterval(() => this.send({ t: 'ping', n: ++this.lastPing }), PING_EVERY_MS)
    this.restartWatchdog()
    this.scheduleAuth(token)
    this.tell({ type: 'open' })
  }

  /** To call whenever something comes. When nothing comes for too long, the connection is given up. */
  private restartWatchdog(patience = PONG_TIMEOUT_MS): void {
    clearTimeout(this.silenceTimer)
    this.silenceTimer = setTimeout(() => this.giveUp('no answer'), patience)
  }

  private onMessage(text: string | null): void {
    this.restartWatchdog()
    const frame = text === null ? null : parseServerFrame(text)
    if (!frame || frame.t === 'pong') return
    if (frame.t === 'ready') {
      this.wasEverReady = true
      this.attemptsSinceReady = 0
      this.failuresBeforeReady = 0
    }
    this.tell({ type: 'frame', frame })
    if (frame.t === 'end' && frame.reason !== 'server_shutdown') {
      this.finish({ kind: 'end', reason: String(frame.reason ?? 'ended') })
    }
  }

  /** Gives up on the current socket, without waiting until it is closed. */
  private giveUp(reason: string): void {
    const { socket, token } = this
    this.lose(GIVEN_UP, token)
    socket?.close(GIVEN_UP, reason)
  }

  private lose(code: number, token: string | null): void {
    const wasOpen = this.hasOpened
    this.detach()
    void this.afterClose(code, wasOpen, token)
  }

  private detach(): WebSocket | null {
    const { socket } = this
    this.socket = null
    this.hasOpened = false
    clearInterval(this.pingTimer)
    clearTimeout(this.silenceTimer)
    clearTimeout(this.authTimer)
    return socket
  }

  private async afterClose(code: number, wasOpen: boolean, token: string | null): Promise<void> {
    const isOver = TERMINAL_CLOSE_CODES.has(code)
    // When it was closed before it had opened, the socket doesn't say why. So the server is asked again.
    const isRefused = !isOver && !wasOpen && code !== GIVEN_UP
    const verdict = isRefused && token ? await this.askWhy(token) : 'retry'
    if (isOver) this.finish({ kind: 'closed', code })
    else if (verdict !== 'retry') this.finish({ kind: 'refused', verdict })
    else this.retry()
  }

  private async askWhy(token: string): Promise<UpgradeVerdict> {
    const headers = { authorization: `Bearer ${token}`, 'sec-websocket-protocol': SUBPROTOCOL }
    return verdictOf(await probeUpgrade(this.options.url, headers))
  }

  private retry(): void {
    if (this.hasStopped) return
    const isHopeless = !this.wasEverReady && ++this.failuresBeforeReady >= FIRST_CONNECT_ATTEMPTS
    if (isHopeless || this.options.mayReconnect?.() === false) {
      this.finish({ kind: isHopeless ? 'offline' : 'expired' })
      return
    }
    const retryInMs = Math.min(RECONNECT_MAX_MS, RECONNECT_BASE_MS * 2 ** this.attemptsSinceReady++)
    clearTimeout(this.retryTimer)
    this.retryTimer = setTimeout(() => void this.connect(), retryInMs)
    this.tell({ type: 'down', retryInMs, ready: this.wasEverReady })
  }

  private useToken(token: string): void {
    if (token === this.token) return
    this.token = token
    this.tell({ type: 'token', idToken: token })
  }

  private scheduleAuth(token: string): void {
    clearTimeout(this.authTimer)
    const expiry = jwtExpiry(token)
    if (expiry === null) return
    this.authTimer = callAfter(expiry - AUTH_RENEW_BEFORE_MS - Date.now(), () => void this.renew(expiry))
  }

  private async renew(expiry: number): Promise<void> {
    const { socket } = this
    const isStillOpen = () => this.isOpen && socket === this.socket
    if (!isStillOpen()) return
    const token = await this.options.getIdToken().catch(() => this.token)
    // When the user has signed out, the session is ended elsewhere.
    if (!isStillOpen() || !token) return
    if (token !== this.token) {
      this.useToken(token)
      this.send({ t: 'auth', idToken: token })
      this.scheduleAuth(token)
    } else if (Date.now() < expiry) {
      this.authTimer = setTimeout(() => void this.renew(expiry), AUTH_RETRY_MS)
    }
  }
}

/** When the token expires, in milliseconds. Null when it doesn't say. */
function jwtExpiry(token: string): number | null {
  const { exp } = decodeJwt(token)
  return typeof exp === 'number' && Number.isFinite(exp) ? exp * 1000 : null
}
