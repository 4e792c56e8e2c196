// The tools with which an admin's AI assistant looks on, through the hosted MCP server.

import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'
import { clearMisses, startAttempt } from '../accounts/attempts'
import type { Holder } from '../accounts/callers'
import type { House } from '../house'
import type { Answer } from './frames'
import type { Support } from './records'
import { ask, enter, hashOfCode, leave, mayHelp, sessionHelpedBy, sessionWith } from './sessions'
import { LIST_TOOLS } from './tunnel'

const NOTHING = { type: 'object', properties: {}, additionalProperties: false } as const

// Programs that run without a person call only what says that it reads. Entering and leaving change what the user sees.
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
    inputSchema: NOTHING,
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
    inputSchema: NOTHING,
  },
]

const Connect = z.object({ code: z.string().max(100) })
const Call = z.object({ tool: z.string(), arguments: z.record(z.string(), z.unknown()).default({}) })

/** Admins only: for everybody else there are no tools. */
export const offersSupport = (house: House, { session_id, id }: Holder) => mayHelp(house, session_id, id)

export async function callSupport(
  { house, support, holder }: { house: House; support: Support; holder: Holder },
  name: string,
  given: unknown,
  signal: AbortSignal,
): Promise<CallToolResult> {
  const by = holder.session_id
  switch (name) {
    case 'support_connect': {
      const asked = Connect.safeParse(given)
      if (!asked.success) {
        return refusal('Say the code that your colleague reads out, as {"code": "PLV-XXXX-XXXX"}.')
      }
      const tries = `support ${holder.id}`
      if (!(await startAttempt(house, tries))) {
        return refusal('Too many codes that didn’t fit. Try again in some minutes.')
      }
      const codeHash = hashOfCode(asked.data.code)
      const found = codeHash && (await sessionWith(house, codeHash))
      if (!found || !(await mayHelp(house, by, found.userId))) {
        return refusal(
          'Nobody offers this code. It may have ended: ask your colleague for the one that they see now.',
        )
      }
      await clearMisses(house, tries)
      const before = await sessionHelpedBy(house, by)
      if (before && before.userId !== found.userId) await goFrom(before)
      const helper = { sessionId: by, name: holder.display_name, email: holder.email }
      const session = await enter(house, found.userId, codeHash, helper)
      if (!session) return refusal('Somebody else is connected there. Only one person can look on at a time.')
      await support.look(session)
      return resultOf(await support.call(session, by, LIST_TOOLS, {}, signal))
    }
    case LIST_TOOLS:
      return pass(LIST_TOOLS, {})
    case 'support_call': {
      const asked = Call.safeParse(given)
      return asked.success
        ? pass(asked.data.tool, asked.data.arguments)
        : refusal('Name a tool, and its arguments as an object: {"tool": "…", "arguments": {…}}.')
    }
    case 'support_disconnect': {
      const before = await sessionHelpedBy(house, by)
      if (before) await goFrom(before)
      return { content: [{ type: 'text', text: before ? 'Disconnected.' : 'You weren’t connected.' }] }
    }
    default:
      return refusal(`There is no tool “${name}”.`)
  }

  async function pass(tool: string, args: Record<string, unknown>): Promise<CallToolResult> {
    const found = await sessionHelpedBy(house, by)
    // Who may look on can change at any moment.
    const allowed = found && (await mayHelp(house, by, found.userId))
    if (found && !allowed) await goFrom(found)
    const session = allowed && (await ask(house, found.userId, by))
    if (!session) {
      return refusal(
        'You aren’t connected, or no longer. Ask your colleague for their code, and call support_connect.',
      )
    }
    return resultOf(await support.call(session, by, tool, args, signal))
  }

  async function goFrom({ userId, session }: NonNullable<Awaited<ReturnType<typeof sessionHelpedBy>>>) {
    await leave(house, userId, by)
    await support.look(session)
  }
}

const refusal = (text: string): CallToolResult => ({ isError: true, content: [{ type: 'text', text }] })

const resultOf = (answer: Answer): CallToolResult =>
  answer.ok ? { content: answer.content } : refusal(`${answer.error.code}: ${answer.error.message}`)
