// Requests to servers whose certificates no public authority has signed.

import type { RequestInit } from 'undici'

/** Nobody's word is taken, or only that of one authority (PEM). */
export type Trust = 'unverified' | { ca: string }

export async function agentFor(trust: Trust) {
  const { Agent } = await import('undici')
  // Streams of an MCP server may be silent for hours.
  const patient = { headersTimeout: 0, bodyTimeout: 0 }
  return new Agent({ ...patient, connect: trust === 'unverified' ? { rejectUnauthorized: false } : trust })
}

/** The connections end with the work. */
export async function withTrust<T>(trust: Trust, use: (ask: typeof fetch) => Promise<T>): Promise<T> {
  const { fetch } = await import('undici')
  const dispatcher = await agentFor(trust)
  try {
    // The library's types and those of the global one name the same things.
    const ask = (url: string | URL, init?: object) =>
      fetch(url, { redirect: 'manual', ...(init as RequestInit), dispatcher })
    return await use(ask as unknown as typeof globalThis.fetch)
  } finally {
    await dispatcher.destroy()
  }
}
