// What both formats of release file have in common: how they are requested, and what else is needed to read them.

import { allowedUrl, endpointUrl, type UpdateConfig, userAgent } from '../config'
import { UpdateFailure } from '../failures'
import { getJson, type RequestOptions, type UpdateTransport } from '../http'
import type { UpdateChannel } from '../records'
import type { ArtifactKind } from '../releases'

export interface ReleaseContext {
  /** Where the file came from after all redirects. Addresses in the file may be relative to that. */
  url: string
  product: string
  channel: UpdateChannel
  platform: string
  arch: string
  /** The kinds of installers that this system can use, the preferred one first. */
  kinds: readonly ArtifactKind[]
  allowUrl(address: string): boolean
}

export const invalidResponse = (message: string) => new UpdateFailure('invalid_response', message)

export const requestOptions = (
  config: UpdateConfig,
  channel: UpdateChannel,
  signal?: AbortSignal,
): RequestOptions => ({
  timeoutMs: config.requestTimeoutMs,
  maxAttempts: config.maxAttempts,
  retryBaseMs: config.retryBaseMs,
  signal,
  headers: { 'user-agent': userAgent(config, channel) },
})

/** Requests the release file. `name` is what messages call it. `parseJson` is for files that aren't quite JSON. */
export async function readReleaseFile(
  name: string,
  config: UpdateConfig,
  channel: UpdateChannel,
  http: UpdateTransport,
  signal?: AbortSignal,
  parseJson?: (text: string) => unknown,
): Promise<{ body: unknown; context: ReleaseContext }> {
  const options = requestOptions(config, channel, signal)
  const headers = { ...options.headers, accept: 'application/json' }
  const { body, url } = await getJson(endpointUrl(config, channel), { ...options, headers, parseJson }, http)
  const allowUrl = (address: string) => allowedUrl(config, address)
  if (!allowUrl(url)) {
    throw invalidResponse(`${name} was served from ${url}, which isn't allowed (https only).`)
  }
  const { product, platform, arch, artifactKinds: kinds } = config
  return { body, context: { url, product, channel, platform, arch, kinds, allowUrl } }
}

/** The file name at the end of an address. Empty when that can't be read. */
export function lastSegment(address: string): string {
  try {
    return decodeURIComponent(new URL(address).pathname.split('/').at(-1)!)
  } catch {
    return ''
  }
}
