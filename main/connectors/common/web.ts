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
export async function webRequest(
  url: string,
  { name, timeoutMs = TIMEOUT_MS, signal, ...request }: WebRequest = {},
): Promise<Response> {
  const limit = AbortSignal.timeout(timeoutMs)
  try {
    return await fetch(url, {
      redirect: 'manual',
      ...request,
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    })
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
