// Requests to servers whose certificates no public authority has signed.

import type { RequestInit } from 'undici'

/**
 * "unverified": any certificate will do. `ca`: only one that this authority has signed, whose own certificate this is, as PEM.
 */
export type Trust = 'unverified' | { ca: string }

/** Makes connections with that trust. */
export async function agentFor(trust: Trust) {
  const { Agent } = await import('undici')
  return new Agent({
    // Without time limits: streams of an MCP server may be silent for hours.
    headersTimeout: 0,
    bodyTimeout: 0,
    connect: trust === 'unverified' ? { rejectUnauthorized: false } : trust,
  })
}

/** `use` gets a `fetch` with that trust. Its connections end with the work. */
export async function withTrust<T>(trust: Trust, use: (ask: typeof fetch) => Promise<T>): Promise<T> {
  const { fetch } = await import('undici')
  const dispatcher = await agentFor(trust)
  try {
    // The library's fetch and the global one do the same, but TypeScript has types of their own for them. Redirects aren't followed:
    // they could carry the key to another server.
    const ask = (url: string | URL, init?: object) =>
      fetch(url, { redirect: 'manual', ...(init as RequestInit), dispatcher })
    return await use(ask as unknown as typeof globalThis.fetch)
  } finally {
    await dispatcher.destroy()
  }
}
