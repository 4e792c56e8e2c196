// The maker's MCP server for containers on a remote host. Nothing here needs it: where the user has installed it, the
// panel shows whether it works with the saved host.

import type { ConnectorStatus, DockerServerProgram, RemoteHost } from '../../../common/connections'
import type { Env } from '../../core/platform'
import { firstLine, tildify, which } from '../../core/process'
import { ServerError, serverOf, toolList, withMcpProgram } from '../../integrations'

const PROGRAM = 'dudiduvor-mcp-server'
const EXCHANGE_MS = 45_000

/** Variables of the user's that this program would read, too: they could let it log in elsewhere, or let it do more. */
const OWN_SETTING =
  /^(?:SSH_(?:PRIVATE_KEY(?:_DATA)?|PASSPHRASE|PASSWORD)|(?:ALLOWED|DENIED)_CONTAINERS|EXEC_ALLOWLIST|ALLOW_EXEC|USE_SUDO)$/

export interface ServerAnswer extends Pick<ConnectorStatus, 'server' | 'tools'> {
  /** Null: it isn't installed. */
  program: DockerServerProgram | null
}

/**
 * Starts the program for a host that answers, and asks for its tools. With null, it only looks whether the program is installed.
 */
export async function askServerProgram(host: RemoteHost | null, env: Env): Promise<ServerAnswer> {
  const command = await which(PROGRAM, env)
  const path = command && tildify(command)
  const withoutAnswer = { server: null, tools: [], program: path ? { path, error: null } : null }
  if (!command || !path || !host) return withoutAnswer
  try {
    return await withMcpProgram(
      { command, args: [], env: serverEnv(host, env) },
      async client => {
        const { tools } = await client.listTools(undefined, { timeout: EXCHANGE_MS })
        return { ...withoutAnswer, server: serverOf(client), tools: toolList(tools) }
      },
      { timeoutMs: EXCHANGE_MS },
    )
  } catch (error) {
    // The program writes its log there, with a time in brackets first.
    const output = error instanceof ServerError ? firstLine(error.stderr).replace(/^\[[^\]]*\]\s*/, '') : ''
    const why = output || (error as Error).message || 'it ended'
    return { ...withoutAnswer, program: { path, error: `The MCP server didn’t answer: ${why}` } }
  }
}

function serverEnv(host: RemoteHost, env: Env): Env {
  const { auth, keyPath, passphrase } = host
  return {
    ...Object.fromEntries(Object.entries(env).filter(([name]) => !OWN_SETTING.test(name))),
    SSH_HOST: host.host,
    SSH_PORT: String(host.port),
    SSH_USER: host.user,
    ALLOW_LIFECYCLE: String(host.lifecycle),
    ...(auth === 'key' &&
      keyPath && { SSH_PRIVATE_KEY: keyPath, ...(passphrase && { SSH_PASSPHRASE: passphrase }) }),
  }
}
