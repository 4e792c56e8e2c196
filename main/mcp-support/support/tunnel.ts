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
  private readonly opts: TunnelOptions
  private socket: WebSocket | null = null
  /** Whether the current socket has opened. */
  private opened = false
  /** Whether the server has accepted the session at any time. */
  private everReady = false
  /** Failed attempts to connect before the first "ready". */
  private failures = 0
  /** Attempts to connect since the last "ready". */
  private attempt = 0
  /** Whether the tunnel has ended for good. */
  private stopped = false
  private token: string | null = null
  /** The number of the last ping on this socket. */
  private pingN = 0
  private pingTimer?: NodeJS.Timeout
  /** Gives up on the connection when nothing comes for too long. */
  private watchdog?: NodeJS.Timeout
  private retryTimer?: NodeJS.Timeout
  private authTimer?: NodeJS.Timeout

  constructor(options: TunnelOptions) {
    this.opts = options
  }

  start(): void {
    void this.connect()
  }

  get isOpen(): boolean {
    return this.opened && this.socket?.readyState === WebSocket.OPEN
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
    if (this.stopped) return
    if (reason) this.send({ t: 'bye', reason })
    this.end(reason ?? 'bye')
  }

  /** Stops everything, and tells nobody in the application. */
  private end(reason: string): void {
    this.stopped = true
    clearTimeout(this.retryTimer)
    this.detach()?.close(1000, reason)
  }

  /** Ends the tunnel for a reason that the application doesn't know yet, and tells it. */
  private finish(end: TunnelEnd): void {
    if (this.stopped) return
    this.end('ended')
    this.tell({ type: 'ended', end })
  }

  private tell(event: TunnelEvent): void {
    try {
      this.opts.onEvent(event)
    } catch (error) {
      console.error('[plovin] Remote support:', error)
    }
  }

  private async connect(): Promise<void> {
    try {
      const token = await this.opts.getIdToken()
      if (this.stopped) return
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
    return new WebSocket(this.opts.url, SUBPROTOCOL, {
      headers: { authorization: `Bearer ${token}` },
      maxPayload: LIMITS.MAX_FRAME_BYTES,
      // Compression takes a moment, and the last frame before the application quits has to be sent at once.
      perMessageDeflate: false,
    })
  }

  private listen(socket: WebSocket, token: string): void {
    this.socket = socket
    this.restartWatchdog(HANDSHAKE_TIMEOUT_MS)
    const isCurrent = () => socket === this.socket && !this.stopped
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
    this.opened = true
    try {
      this.send(this.opts.hello(token))
    } catch {
      this.giveUp('hello failed')
      return
    }
    this.pingN = 0
    this.pingTimer = setInterval(() => this.send({ t: 'ping', n: ++this.pingN }), PING_EVERY_MS)
    this.restartWatchdog()
    this.scheduleAuth(token)
    this.tell({ type: 'open' })
  }

  /** To call whenever something comes. When nothing comes for too long, the connection is given up. */
  private restartWatchdog(patience = PONG_TIMEOUT_MS): void {
    clearTimeout(this.watchdog)
    this.watchdog = setTimeout(() => this.giveUp('no answer'), patience)
  }

  private onMessage(text: string | null): void {
    this.restartWatchdog()
    const frame = text === null ? null : parseServerFrame(text)
    if (!frame || frame.t === 'pong') return
    if (frame.t === 'ready') {
      this.everReady = true
      this.attempt = 0
      this.failures = 0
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
    const wasOpen = this.opened
    this.detach()
    void this.afterClose(code, wasOpen, token)
  }

  private detach(): WebSocket | null {
    const { socket } = this
    this.socket = null
    this.opened = false
    clearInterval(this.pingTimer)
    clearTimeout(this.watchdog)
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
    return verdictOf(await probeUpgrade(this.opts.url, headers))
  }

  private retry(): void {
    if (this.stopped) return
    const isHopeless = !this.everReady && ++this.failures >= FIRST_CONNECT_ATTEMPTS
    if (isHopeless || this.opts.mayReconnect?.() === false) {
      this.finish({ kind: isHopeless ? 'offline' : 'expired' })
      return
    }
    const retryInMs = Math.min(RECONNECT_MAX_MS, RECONNECT_BASE_MS * 2 ** this.attempt++)
    clearTimeout(this.retryTimer)
    this.retryTimer = setTimeout(() => void this.connect(), retryInMs)
    this.tell({ type: 'down', retryInMs, ready: this.everReady })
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
    const token = await this.opts.getIdToken().catch(() => this.token)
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
