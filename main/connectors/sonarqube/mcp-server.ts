// Asks SonarQube's MCP server for its tools. Newer SonarQubes run one themselves; for others, it runs in a container on this
// machine.

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js'
import type { ConnectorStatus, SonarLogin, SonarQubeConfig } from '../../../common/connections'
import { objectIn } from '../../../common/json'
import { type Env, OS } from '../../core/platform'
import { firstLine, which } from '../../core/process'
import {
  allTools,
  answerText,
  explainMcpError,
  limitedFetch,
  ServerError,
  serverOf,
  withMcp,
  withMcpProgram,
} from '../../integrations'
import { hostForContainer, urlForContainer } from '../common/addresses'
import { exchange, ServiceError } from '../common/web'
import { IMAGE } from './image'

/**
 * These limits apply to the connection and again to the requests made over it. The one for Docker
 * also has to cover the start of the container.
 */
const HOSTED_MS = 30_000
const DOCKER_MS = 60_000
/** The tool that is called to see whether the server works. */
const PROBE = 'search_my_sonarqube_projects'

/** Whether this SonarQube runs an MCP server itself, as newer ones with a licence do. */
export async function hostsMcp({ url, token }: SonarLogin, signal?: AbortSignal): Promise<boolean> {
  const params = {
    protocolVersion: '2025-06-18',
    capabilities: {},
    clientInfo: { name: 'plovin-arbenza', version: '0' },
  }
  try {
    const { status, headers } = await exchange(`${url}/mcp`, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${token}`,
        'content-type': 'application/json',
        accept: 'application/json, text/event-stream',
      },
      body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'initialize', params }),
      signal,
    })
    const type = headers.get('content-type') ?? ''
    // The status isn't enough, because a web server may answer an unknown path with 200 and an
    // HTML page. "text/event-stream; charset=utf-8" passes, "text/html" doesn't.
    return status >= 200 && status < 300 && /^(?:application\/json|text\/event-stream)\b/i.test(type)
  } catch (error) {
    // If a cancellation returned false, the caller would take it for a server without MCP and go
    // on to save a login that uses Docker.
    if (signal?.aborted) throw error
    return false
  }
}

/**
 * What one visit to the MCP server yields. When the visit fails, the server and the projects are
 * null and the list of tools is empty.
 */
export interface McpAnswer extends Pick<ConnectorStatus, 'server' | 'tools' | 'error'> {
  /** How many projects the token's user sees. */
  projects: number | null
  /** The copy of the image on this machine is damaged, and can't start. */
  damaged: boolean
}

/** Never throws: the answer has the error. */
export async function askMcpServer(
  sonar: SonarQubeConfig,
  env: Env,
  signal?: AbortSignal,
): Promise<McpAnswer> {
  const inDocker = sonar.via === 'docker'
  const options = { signal, timeout: inDocker ? DOCKER_MS : HOSTED_MS }
  try {
    const answer = await (inDocker ? inContainer(sonar, env, options) : atSonarQube(sonar, options))
    return { ...answer, error: null, damaged: false }
  } catch (error) {
    // Checked before the error is explained, since a canceled call can surface as an ordinary
    // connection error and would be reported as a fault of the server.
    const why = signal?.aborted
      ? { error: 'The check of the MCP server was canceled.', damaged: false }
      : explain(error as Error)
    return { server: null, tools: [], projects: null, ...why }
  }
}

async function atSonarQube({ mcpUrl, token, organization }: SonarQubeConfig, options: RequestOptions) {
  // Loaded only when a hosted server is asked; the Docker route doesn't need it.
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js')
  const headers = {
    authorization: `Bearer ${token}`,
    ...(organization && { SONARQUBE_ORG: organization }),
  }
  // The address is set here as long as the rule from configure holds: "hosted" is saved only
  // together with an MCP address.
  const transport = new StreamableHTTPClientTransport(new URL(mcpUrl!), {
    fetch: limitedFetch(),
    // Redirects aren't followed: another address must not get the token.
    requestInit: { headers, redirect: 'manual' },
  })
  return withMcp(transport, client => lookAround(client, options), connection(options))
}

async function inContainer({ url, token, organization }: SonarQubeConfig, env: Env, options: RequestOptions) {
  // The container's settings. The URL is translated because "localhost" inside a container means
  // the container itself. Without an organization the variable is left out, not set to an empty
  // value.
  const access: Env = {
    SONARQUBE_TOKEN: token,
    SONARQUBE_URL: urlForContainer(url),
    ...(organization && { SONARQUBE_ORG: organization }),
    SONARQUBE_LOG_TO_FILE_DISABLED: 'true',
  }
  // The MCP messages travel over standard input, which -i keeps open. A missing image fails at
  // once instead of starting a download within the time limit, and --rm leaves no stopped
  // container behind. The image has to come last, as Docker hands whatever follows it to the
  // container.
  const args = [
    'run',
    '--init',
    '--pull=never',
    '-i',
    '--rm',
    ...hostForContainer(url),
    // Only the names of the variables: everybody on this machine could read their values in the command line. Docker takes them
    // out of its environment.
    ...Object.keys(access).flatMap(name => ['-e', name]),
    IMAGE,
  ]
  // If Docker isn't found, the plain name is tried anyway, so the failure to start it comes back
  // as an error that askMcpServer explains.
  const command = (await which('docker', env)) ?? 'docker'
  // The access values are spread last, so they win over variables of the same name in the user's
  // shell, such as another SONARQUBE_TOKEN.
  const program = { command, args, env: { ...env, ...access } }
  return withMcpProgram(program, client => lookAround(client, options), connection(options))
}

/**
 * The MCP client's request options call the limit "timeout", while the connection helpers expect
 * "timeoutMs".
 */
const connection = ({ signal, timeout }: RequestOptions) => ({ signal, timeoutMs: timeout })

async function lookAround(client: Client, options: RequestOptions) {
  const tools = await allTools(client, options)
  // The tool is called only if the server lists it. Otherwise the count is null, meaning unknown,
  // and the server still counts as working.
  const canCount = tools.some(({ name }) => name === PROBE)
  const projects = canCount ? await countProjects(client, options) : null
  return { server: serverOf(client), tools, projects }
}

async function countProjects(client: Client, options: RequestOptions): Promise<number | null> {
  // One project per page is enough, because the total comes with the paging details.
  const answer = await client.callTool({ name: PROBE, arguments: { pageSize: 1 } }, undefined, options)
  const text = answerText(answer)
  // Being able to list tools doesn't prove that the token works. An error here fails the whole
  // check, and askMcpServer then returns no tools either.
  if (answer.isError) throw new ServiceError(firstLine(text) || 'The MCP server couldn’t list your projects.')
  // Prefers the structured result and otherwise looks for JSON in the text. If there is neither,
  // the count ends up as null.
  const { paging, projects } = (answer.structuredContent ?? objectIn(text) ?? {}) as {
    paging?: { total?: number }
    projects?: unknown[]
  }
  // With a total of 42 and one project on the page, this gives 42. A total of 0 is kept, since
  // only null and undefined move on to the next value.
  return paging?.total ?? projects?.length ?? null
}

const REFUSED = /token required|authentication denied|unauthori[sz]ed/i
/**
 * Messages from Java and the operating system when the program in the image can't be loaded. They
 * are looked for only in the error output, so an error without such output can't mark the image as
 * damaged.
 */
const DAMAGED = /corrupt jarfile|unable to access jarfile|exec format error|ZipException|opening zip/i

/**
 * Goes from the specific to the general: a rejected token, a damaged image, an error of the MCP
 * client, then a server program that failed for another reason. A rejection is tested first, so it
 * never leads to advice to download the image again.
 */
function explain(error: Error & { code?: unknown }): Pick<McpAnswer, 'error' | 'damaged'> {
  const stderr = error instanceof ServerError ? error.stderr : ''
  if (error.code === 401 || error.code === 403 || REFUSED.test(`${error.message}\n${stderr}`)) {
    return { error: 'The MCP server rejected the token. Paste a new user token.', damaged: false }
  }
  const output = firstLine(stderr)
  if (DAMAGED.test(stderr)) {
    // "Error: Invalid or corrupt jarfile app.jar" becomes "Invalid or corrupt jarfile app.jar",
    // which fits inside the brackets of the message.
    const why = output.replace(/^Error:\s*/, '')
    return {
      error: `The copy of ${IMAGE} on ${OS.thisDevice} is damaged (${why}). Download it again.`,
      damaged: true,
    }
  }
  if (!(error instanceof ServerError)) return { error: explainMcpError(error), damaged: false }
  // Uses || because the message and the output can be empty strings, which ?? would let through.
  const why = error.message || output || 'it ended'
  return { error: `The SonarQube MCP server didn’t answer: ${why}`, damaged: false }
}
