// The maker's MCP server for Nginx Proxy Manager. Nothing here needs it: where the user has installed it, the panel shows
// whether it works with the saved login.

import type { ConnectorStatus, ProxyServerProgram } from '../../../common/connections'
import { objectIn } from '../../../common/json'
import { firstLine, getShellEnv, tildify, which } from '../../core/process'
import { answerText, ServerError, serverOf, toolList, withMcpProgram } from '../../integrations'
import { ServiceError } from '../common/web'
import type { ProxyLogin } from './login'

const PROGRAM = 'proxydesk-mcp-server'
const EXCHANGE_MS = 30_000

type Answer = Pick<ConnectorStatus, 'server' | 'tools'> & { program: ProxyServerProgram }

/** Starts the program, and asks it how many hosts it sees. Null: it isn't installed. */
export async function askServerProgram(login: ProxyLogin): Promise<Answer | null> {
  const env = await getShellEnv()
  const command = await which(PROGRAM, env)
  if (!command) return null
  const path = tildify(command)
  const access = { NPM_BASE_URL: login.url, NPM_EMAIL: login.email, NPM_PASSWORD: login.password }
  const limit = { timeout: EXCHANGE_MS }
  try {
    return await withMcpProgram(
      { command, args: [], env: { ...env, ...access } },
      async client => {
        const { tools } = await client.listTools(undefined, limit)
        const report = await client.callTool({ name: 'npm_get_reports_hosts' }, undefined, limit)
        const text = answerText(report)
        if (report.isError) throw new ServiceError(refusal(text))
        const program = { path, error: null, hosts: hostCounts(text) }
        return { server: serverOf(client), tools: toolList(tools), program }
      },
      { timeoutMs: EXCHANGE_MS },
    )
  } catch (error) {
    return { server: null, tools: [], program: { path, error: explain(error as Error), hosts: null } }
  }
}

const refusal = (text: string) =>
  text.includes('Authentication failed (401)')
    ? 'The MCP server couldn’t sign in with the saved login.'
    : `The MCP server answered with an error: ${firstLine(text)}`

function explain(error: Error): string {
  if (error.cause instanceof ServiceError) return error.cause.message
  // The program writes its log there, with a time in brackets first.
  const output = error instanceof ServerError ? firstLine(error.stderr).replace(/^\[[^\]]*\]\s*/, '') : ''
  return `The MCP server didn’t answer: ${output || error.message || 'it ended'}`
}

function hostCounts(text: string): ProxyServerProgram['hosts'] {
  const { proxy, redirection } = objectIn(text) ?? {}
  return Number.isInteger(proxy) && Number.isInteger(redirection)
    ? ({ proxy, redirection } as ProxyServerProgram['hosts'])
    : null
}
