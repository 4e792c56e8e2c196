// The tools by which an admin's AI assistant looks on at a colleague's application. It gets them from the hosted MCP server.

import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'
import { clearMisses, startAttempt } from '../accounts/attempts'
import type { Holder } from '../accounts/callers'
import type { House } from '../house'
import type { ToolAnswer } from './frames'
import type { Session, Support } from './records'
import {
  canHelp,
  enterSession,
  hashOfCode,
  leaveSession,
  noteRequest,
  sessionHelpedBy,
  sessionWithCode,
  type UserSession,
} from './sessions'
import { LIST_TOOLS } from './tunnel'

const NO_ARGUMENTS = { type: 'object', properties: {}, additionalProperties: false } as const

// Programs that run without a person call only tools with `readOnlyHint`. Connecting and disconnecting don't have it:
// both change what the colleague sees.
export const SUPPORT_TOOLS: Tool[] = [
  {
    name: 'support_connect',
    description:
      'Looks on at a colleague’s Plovin Arbenza, read-only, to find out what is wrong there. Needs the code that they read out from Settings › Support. They see who is connected and each thing that is looked at, and can end it at any time. Answers what their application offers.',
    inputSchema: {
      type: 'object',
      properties: { code: { type: 'string', description: 'As they read it out: PLV-XXXX-XXXX' } },
      required: ['code'],
      additionalProperties: false,
    },
  },
  {
    name: LIST_TOOLS,
    description:
      'Lists what the connected application offers now, and the arguments of each tool. Its user allows project files and pictures of the window, or stops it, while you are connected.',
    inputSchema: NO_ARGUMENTS,
    annotations: { readOnlyHint: true },
  },
  {
    name: 'support_call',
    description: 'Has the connected application run one of the tools that support_list_tools lists.',
    inputSchema: {
      type: 'object',
      properties: {
        tool: { type: 'string', description: 'Its name, from support_list_tools' },
        arguments: { type: 'object', description: 'As its inputSchema says' },
      },
      required: ['tool'],
      additionalProperties: false,
    },
    annotations: { readOnlyHint: true },
  },
  {
    name: 'support_disconnect',
    description: 'Stops looking on. The colleague’s code still works until their session ends.',
    inputSchema: NO_ARGUMENTS,
  },
]

const Connect = z.object({ code: z.string().max(100) })
const Call = z.object({ tool: z.string(), arguments: z.record(z.string(), z.unknown()).default({}) })

/** Whether somebody gets these tools at all. Only admins do. */
export const hasSupportTools = (house: House, { session_id, id }: Holder) => canHelp(house, session_id, id)

/** Who asks, and what they need to be answered. */
interface Asker {
  house: House
  support: Support
  /** The assistant's sign-in. */
  holder: Holder
  /** Ends a call to an application whose answer nobody waits for any more. */
  signal: AbortSignal
}

/** Runs one of `SUPPORT_TOOLS`. */
export async function callSupport(
  { house, support, holder }: { house: House; support: Support; holder: Holder },
  name: string,
  toolInput: unknown,
  signal: AbortSignal,
): Promise<CallToolResult> {
  const asker: Asker = { house, support, holder, signal }
  switch (name) {
    case 'support_connect': {
      const input = Connect.safeParse(toolInput)
      if (input.success) return connect(asker, input.data.code)
      return refusal('Say the code that your colleague reads out, as {"code": "PLV-XXXX-XXXX"}.')
    }
    case LIST_TOOLS:
      return callApplication(asker, LIST_TOOLS, {})
    case 'support_call': {
      const input = Call.safeParse(toolInput)
      if (input.success) return callApplication(asker, input.data.tool, input.data.arguments)
      return refusal('Name a tool, and its arguments as an object: {"tool": "…", "arguments": {…}}.')
    }
    case 'support_disconnect': {
      const helped = await sessionHelpedBy(house, holder.session_id)
      if (helped) await disconnect(asker, helped)
      return { content: [{ type: 'text', text: helped ? 'Disconnected.' : 'You weren’t connected.' }] }
    }
    default:
      return refusal(`There is no tool “${name}”.`)
  }
}

/** Begins to look on at the colleague with this code, and answers what their application offers. */
async function connect(asker: Asker, code: string): Promise<CallToolResult> {
  const { house, support, holder, signal } = asker
  // Wrong codes are counted for each admin, so that nobody can try them all.
  const attemptsOfAdmin = `support ${holder.id}`
  if (!(await startAttempt(house, attemptsOfAdmin))) {
    return refusal('Too many codes that didn’t fit. Try again in some minutes.')
  }

  const codeHash = hashOfCode(code)
  const offered = codeHash && (await sessionWithCode(house, codeHash))
  if (!offered || !(await canHelp(house, holder.session_id, offered.userId))) {
    return refusal(
      'Nobody offers this code. It may have ended: ask your colleague for the one that they see now.',
    )
  }
  await clearMisses(house, attemptsOfAdmin)

  const earlier = await sessionHelpedBy(house, holder.session_id)
  if (earlier && earlier.userId !== offered.userId) await disconnect(asker, earlier)
  const helper = { sessionId: holder.session_id, name: holder.display_name, email: holder.email }
  const session = await enterSession(house, offered.userId, codeHash, helper)
  if (!session) return refusal('Somebody else is connected there. Only one person can look on at a time.')
  await support.refreshHelper(session)
  return resultOf(await support.call(session, holder.session_id, LIST_TOOLS, {}, signal))
}

/** Has the connected application run a tool. */
async function callApplication(
  asker: Asker,
  tool: string,
  args: Record<string, unknown>,
): Promise<CallToolResult> {
  const { support, holder, signal } = asker
  const session = await helpedSession(asker)
  if (!session) {
    return refusal(
      'You aren’t connected, or no longer. Ask your colleague for their code, and call support_connect.',
    )
  }
  return resultOf(await support.call(session, holder.session_id, tool, args, signal))
}

/** The session at which the assistant looks on. Null when there is none, or it may no longer: a role can change at any moment. */
async function helpedSession(asker: Asker): Promise<Session | null> {
  const { house, holder } = asker
  const helped = await sessionHelpedBy(house, holder.session_id)
  if (!helped) return null
  if (await canHelp(house, holder.session_id, helped.userId)) {
    return noteRequest(house, helped.userId, holder.session_id)
  }
  await disconnect(asker, helped)
  return null
}

/** Stops looking on, and has the application tell its user. */
async function disconnect(
  { house, support, holder }: Asker,
  { userId, session }: UserSession,
): Promise<void> {
  await leaveSession(house, userId, holder.session_id)
  await support.refreshHelper(session)
}

const refusal = (text: string): CallToolResult => ({ isError: true, content: [{ type: 'text', text }] })

const resultOf = (answer: ToolAnswer): CallToolResult =>
  answer.ok ? { content: answer.content } : refusal(`${answer.error.code}: ${answer.error.message}`)
