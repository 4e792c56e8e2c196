// What both formats of release file are read with.

import { allowedUrl, endpointUrl, type UpdateConfig, userAgent } from '../config'
import { UpdateFailure } from '../failures'
import { getJson, type RequestOptions, type UpdateTransport } from '../http'
import type { UpdateChannel } from '../records'
import type { ArtifactKind } from '../releases'

export interface ReleaseContext {
  /** Where the file finally came from: what it names may be relative to that. */
  url: string
  product: string
  channel: UpdateChannel
  platform: string
  arch: string
  /** Preferred first. */
  kinds: readonly ArtifactKind[]
  allowUrl(address: string): boolean
}

export const invalid = (message: string) => new UpdateFailure('invalid_response', message)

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

/** `name` is how messages call the file. */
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
  if (!allowUrl(url)) throw invalid(`${name} was served from ${url}, which isn't allowed (https only).`)
  const { product, platform, arch, artifactKinds: kinds } = config
  return { body, context: { url, product, channel, platform, arch, kinds, allowUrl } }
}

/** As a web server would name the file; empty when that can't be read. */
export function lastSegment(address: string): string {
  try {
    return decodeURIComponent(new URL(address).pathname.split('/').at(-1)!)
  } catch {
    return ''
  }
}
