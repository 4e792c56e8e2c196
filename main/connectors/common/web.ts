// Requests to the services that users bring along. Whatever goes wrong on the way comes back as one error with a
// sentence, and says whether the service was reached at all.

const TIMEOUT_MS = 12_000

/** The message is a whole sentence for the user. */
export class ServiceError extends Error {
  /** Nobody answered. */
  readonly unreachable: boolean

  constructor(
    message: string,
    { unreachable = false, cause }: { unreachable?: boolean; cause?: unknown } = {},
  ) {
    super(message, { cause })
    this.unreachable = unreachable
  }
}

export interface WebRequest extends Omit<RequestInit, 'signal'> {
  timeoutMs?: number
  signal?: AbortSignal
  /** "Ollama": without it the host is named. */
  name?: string
}

/** Redirects are not followed: they could carry a login to another server. */
export const webRequest = (url: string, request?: WebRequest): Promise<Response> =>
  attempt(url, request, async response => response)

export interface WebAnswer<T> {
  status: number
  headers: Headers
  text: string
  /** Null when the text is something else. */
  json: T | null
}

/** The same, with all that the server has answered. */
export const exchange = <T>(url: string, request?: WebRequest): Promise<WebAnswer<T>> =>
  attempt(url, request, async response => {
    const text = await response.text()
    return { status: response.status, headers: response.headers, text, json: parsed<T>(text) }
  })

function parsed<T>(text: string): T | null {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

async function attempt<T>(
  url: string,
  { name, timeoutMs = TIMEOUT_MS, signal, ...request }: WebRequest = {},
  read: (response: Response) => Promise<T>,
): Promise<T> {
  const limit = AbortSignal.timeout(timeoutMs)
  try {
    const signals = signal ? AbortSignal.any([signal, limit]) : limit
    return await read(await fetch(url, { redirect: 'manual', ...request, signal: signals }))
  } catch (error) {
    if (signal?.aborted) throw new ServiceError('Canceled.')
    const who = name ?? new URL(url).host
    if (limit.aborted)
      throw new ServiceError(`${who} didn’t answer within ${timeoutMs / 1000} s.`, {
        unreachable: true,
        cause: error,
      })
    const code = codeOf(error)
    throw new ServiceError(`Couldn’t reach ${who}${code ? ` (${code})` : ''}.`, {
      unreachable: true,
      cause: error,
    })
  }
}

/** "ECONNREFUSED": what lies below "fetch failed". */
export function codeOf(error: unknown): string | null {
  const { code, cause } = (error ?? {}) as { code?: unknown; cause?: unknown }
  if (typeof code === 'string') return code
  return cause ? codeOf(cause) : null
}
