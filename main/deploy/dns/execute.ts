// Runs a script in the user's Cloudflare account, through the tool that Cloudflare's MCP server has for it.

import { jsonIn } from '../../../common/json'
import { firstLine } from '../../core/process'
import { answerText, callTool, hostedServer, withSession } from '../../integrations'
import { isNetworkFailure, mcpFailure } from '../steps/mcp-failure'

interface Failure {
  /** The failure may pass by itself. */
  network?: boolean
  /** The user has to let the application in again. */
  grant?: boolean
  /** The account is let in, but not to this. */
  permission?: boolean
}

export class DnsError extends Error {
  readonly network: boolean
  readonly grant: boolean
  readonly permission: boolean

  constructor(message: string, { network = false, grant = false, permission = false }: Failure = {}) {
    super(message)
    this.network = network
    this.grant = grant
    this.permission = permission
  }
}

interface Options {
  signal?: AbortSignal
  timeoutMs: number
}

/** The script is the body of an async function, and finds its values in the variable `want`. Throws a `DnsError`. */
export async function execute<T>(script: string, want: object, { signal, timeoutMs }: Options): Promise<T> {
  const code = `async () => {\n  const want = ${JSON.stringify(want)}\n${script}}`
  try {
    const answer = await withSession(
      hostedServer('cloudflare'),
      client => callTool(client, { name: 'execute', arguments: { code } }, { signal, timeout: timeoutMs }),
      { signal },
    )
    const text = answerText(answer)
    if (answer.isError) throw toolError(text)
    const value = jsonIn(text)
    if (value && typeof value === 'object') return value as T
    throw new DnsError(`Unexpected answer from Cloudflare: ${text.slice(0, 200)}`)
  } catch (error) {
    if (signal?.aborted) throw new DnsError('Canceled.')
    if (error instanceof DnsError) throw error
    const { message, ...failure } = mcpFailure(error as Error)
    throw new DnsError(message, failure)
  }
}

/** The number in front of what Cloudflare has against a request: "10000: Authentication error" */
const CODE = /\b(\d{4,6}): /g
const NOT_PERMITTED = '10000'

function toolError(text: string): DnsError {
  const line = firstLine(text).replace(/^Error: /, '')
  const codes = [...line.matchAll(CODE)].map(([, code]) => code)
  const message = line.replace(CODE, '') || 'Cloudflare’s execute tool failed.'
  return new DnsError(message, {
    network: !codes.length && isNetworkFailure(message),
    grant: /authoriz/i.test(message),
    permission: codes.includes(NOT_PERMITTED),
  })
}
