// Whose account the MCP server of a code host works for.

import type { ProviderId } from './providers'

export interface ToolSession {
  callTool(name: string, args?: Record<string, unknown>): Promise<ToolResult>
}

interface ToolResult {
  [field: string]: unknown
}

/** `verify` throws, with a sentence for the user, when the account can't be told. */
export const ADAPTERS: { readonly [Id in ProviderId]?: { verify(session: ToolSession): Promise<void> } } = {
  github: {
    async verify(session) {
      const account = resultJson(await session.callTool('get_me')) as { login?: unknown } | null
      if (!account?.login || typeof account.login !== 'string')
        throw new Error('Não foi possível identificar sua conta GitHub (verifique o token).')
    },
  },
}

export function resultJson(result: ToolResult): unknown {
  const text = firstText(result)
  if (result.isError) throw new Error(text || 'A ferramenta MCP retornou um erro.')
  if (result.structuredContent) return result.structuredContent
  try {
    return JSON.parse(text ?? '')
  } catch {
    return null
  }
}

export function firstText({ content }: ToolResult): string | undefined {
  const blocks = Array.isArray(content) ? (content as { type?: string; text?: string }[]) : []
  return blocks.find(({ type }) => type === 'text')?.text
}
