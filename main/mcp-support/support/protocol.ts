// The messages of the support tunnel. That is a WebSocket to the accounts service, through which a support person's assistant calls
// tools on this computer. Each message, or frame, is one JSON object, whose `t` says of which kind it is.

import { objectIn } from '../../../common/json'
import { CLOSE, MAX_FRAME_BYTES } from '../../../common/support'
import { isObject } from '../../../common/texts'
import type { SupportGroup } from '../records'
import type { SupportBlock, SupportTool } from './tool'

export const PROTOCOL_VERSION = 1

/** In minutes: how long a session lasts, unless the server says otherwise. */
export const REMOTE_SUPPORT_TTL_MIN = 60

export const PING_EVERY_MS = 25_000
/** When nothing comes for so long, the connection counts as lost. */
export const PONG_TIMEOUT_MS = 60_000

/** How much one frame may hold. A tool's result consists of blocks, which are texts and pictures. */
export const LIMITS = {
  MAX_FRAME_BYTES,
  /** In characters. */
  TEXT_BLOCK_CAP: 40_000,
  MAX_TEXT_BLOCKS: 3,
  MAX_BLOCKS: 16,
  /** For what is said of a failed call, in characters. */
  MESSAGE_MAX: 500,
} as const

/** When the server closes the connection with one of these codes, the session is over, and the application doesn't try again. */
export const TERMINAL_CLOSE_CODES: ReadonlySet<number> = new Set(Object.values(CLOSE))

export type SupportGroups = Record<SupportGroup, boolean>

export type ToolDescriptor = Pick<SupportTool, 'name' | 'group' | 'description' | 'inputSchema'>

/** Why the application ends a session itself. */
export type ByeReason = 'user_ended' | 'quit' | 'expired' | 'signed_out'

// ── From the application ─────────────────────────────────────────────────────────────────────────────────────────

/** The first frame on every new connection. */
export interface HelloFrame {
  t: 'hello'
  v: typeof PROTOCOL_VERSION
  /** The hash of the support code, in 64 hex digits. The code itself never leaves the computer. */
  codeHash: string
  ttlMin: number
  idToken: string
  app: { version: string; platform: string; arch: string }
  groups: SupportGroups
  /** The tools of groups that are switched on. */
  tools: ToolDescriptor[]
}

interface PingFrame {
  t: 'ping'
  /** Counts the pings of a connection. */
  n: number
}

/** Sends a new token before the last one expires. */
interface AuthFrame {
  t: 'auth'
  idToken: string
}

/** Tells which tools can be called from now on. */
export interface CapsFrame {
  t: 'caps'
  groups: SupportGroups
  tools: ToolDescriptor[]
}

export type ResultFrame =
  | { t: 'result'; id: string; ok: true; content: SupportBlock[] }
  | { t: 'result'; id: string; ok: false; error: { code: string; message: string } }

interface ByeFrame {
  t: 'bye'
  reason: ByeReason
}

export type ClientFrame = HelloFrame | PingFrame | AuthFrame | CapsFrame | ResultFrame | ByeFrame

// ── From the server ──────────────────────────────────────────────────────────────────────────────────────────────

/** The server has accepted the session. Times are ISO 8601. */
interface ReadyFrame {
  t: 'ready'
  expiresAt: string
  /** The largest frame that the server takes, if that is less than our own limit. */
  maxFrameBytes?: number
  callTimeoutMs?: number
  /** Whether this is a session that goes on after its connection was lost. */
  resumed?: boolean
}

interface AttachedFrame {
  t: 'attached'
  staff: { name: string; email: string }
  at: string
}

interface DetachedFrame {
  t: 'detached'
  reason: string
}

export interface CallFrame {
  t: 'call'
  id: string
  tool: string
  args: Record<string, unknown>
}

interface CancelFrame {
  t: 'cancel'
  id: string
}

interface PongFrame {
  t: 'pong'
}

/** The reason can be "server_shutdown", after which the application connects again, or "replaced", by a session on another computer. */
interface EndFrame {
  t: 'end'
  reason: string
}

export type ServerFrame =
  ReadyFrame | AttachedFrame | DetachedFrame | CallFrame | CancelFrame | PongFrame | EndFrame

const SERVER_TYPES = ['ready', 'attached', 'detached', 'call', 'cancel', 'pong', 'end'] as const

/**
 * The frames as they arrive. Only the fields of a call and of its cancellation are checked, so all others may be missing or of
 * another type.
 */
export type ReceivedFrame =
  | CallFrame
  | CancelFrame
  | PongFrame
  | Unchecked<ReadyFrame>
  | Unchecked<AttachedFrame>
  | Unchecked<DetachedFrame>
  | Unchecked<EndFrame>

type Unchecked<F extends ServerFrame> = { t: F['t'] } & { [K in Exclude<keyof F, 't'>]?: unknown }

export function parseServerFrame(text: string): ReceivedFrame | null {
  const frame = objectIn(text)
  if (!frame || !SERVER_TYPES.includes(frame.t as ServerFrame['t'])) return null
  if (frame.t === 'cancel' && typeof frame.id !== 'string') return null
  if (frame.t !== 'call') return frame as unknown as ReceivedFrame
  const { id, tool, args = null } = frame
  if (typeof id !== 'string' || typeof tool !== 'string' || !(args === null || isObject(args))) return null
  return { t: 'call', id, tool, args: args ?? {} }
}

/** The tunnel's address at an accounts service. */
export function tunnelUrl(baseAddress: string): string {
  const { protocol, host } = new URL(baseAddress)
  return `${protocol === 'https:' ? 'wss' : 'ws'}://${host}/api/support/tunnel`
}
