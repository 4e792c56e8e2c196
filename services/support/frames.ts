// Checks what an application sends through its tunnel. Each message there is called a frame.

import { z } from 'zod'
import type { ClientFrame, ResultFrame } from '../../main/mcp-support/support/protocol'
import { hasTooManyValues } from '../http/large'

/**
 * Frames with more values than this are refused before they are parsed.
 * An application that offers some dozen tools needs far less.
 */
const MOST_VALUES = 10_000

/** What an application lets the assistant use: groups that its user has allowed, and the tools in them. */
const OFFER_FIELDS = {
  groups: z.object({
    diagnostics: z.boolean(),
    pipeline: z.boolean(),
    screenshot: z.boolean(),
    code: z.boolean(),
  }),
  tools: z.array(
    z.object({
      name: z.string(),
      group: z.enum(['diagnostics', 'pipeline', 'screenshot', 'code']),
      description: z.string(),
      inputSchema: z.looseObject({ type: z.literal('object') }),
    }),
  ),
}

const ContentBlock = z.discriminatedUnion('type', [
  z.object({ type: z.literal('text'), text: z.string() }),
  z.object({ type: z.literal('image'), mimeType: z.enum(['image/jpeg', 'image/png']), data: z.string() }),
])

const Frame = z.union([
  z.object({ t: z.literal('ping'), n: z.number() }),
  z.object({ t: z.literal('result'), id: z.string(), ok: z.literal(true), content: z.array(ContentBlock) }),
  z.object({
    t: z.literal('result'),
    id: z.string(),
    ok: z.literal(false),
    error: z.object({ code: z.string(), message: z.string() }),
  }),
  z.object({
    t: z.literal('hello'),
    v: z.literal(1),
    idToken: z.string(),
    ...OFFER_FIELDS,
    codeHash: z.string().regex(/^[0-9a-f]{64}$/),
    ttlMin: z.number().int().positive(),
    app: z.object({ version: z.string(), platform: z.string(), arch: z.string() }),
  }),
  z.object({ t: z.literal('auth'), idToken: z.string() }),
  z.object({ t: z.literal('caps'), ...OFFER_FIELDS }),
  z.object({ t: z.literal('bye'), reason: z.enum(['user_ended', 'quit', 'expired', 'signed_out']) }),
])

/** Null when the frame has too many values, or when this server doesn't know such a frame. */
export function readFrame(text: string): ClientFrame | null {
  if (hasTooManyValues(Buffer.from(text), MOST_VALUES)) return null
  try {
    return Frame.parse(JSON.parse(text))
  } catch {
    return null
  }
}

/** What a tool has answered, or why there is no answer. */
export type ToolAnswer = Pick<Extract<ResultFrame, { ok: true }>, 'ok' | 'content'> | Failure
type Failure = Pick<Extract<ResultFrame, { ok: false }>, 'ok' | 'error'>

export const failure = (code: string, message: string): Failure => ({ ok: false, error: { code, message } })
