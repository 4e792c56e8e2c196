/**
 * The last answers of the main process, kept across restarts, so that a screen shows at once what it showed before.
 * Each user and workspace has answers of their own.
 */
import { sharedValue, useShared } from './shared-value'

const PREFIX = 'plovin.api.1.'
/** A longer answer isn't kept. */
const MOST_CHARACTERS = 400_000
const MOST_ANSWERS = 80
/** So many of the oldest answers go when the browser's storage is full. */
const DROPPED_WHEN_FULL = 8

/**
 * The build of these screens, by the name of its first script, which changes with any of them. What another build has
 * kept may lack what they read by now.
 */
const currentBuild = () => document.querySelector('script[type=module][src]')?.getAttribute('src') ?? ''

/** The user and the workspace whose answers are read and written. "_" while nobody is signed in. */
let scope = '_'

export function setApiCacheScope(userId?: string | null, workspaceId?: string | null) {
  scope = userId && workspaceId ? `${userId}:${workspaceId}` : '_'
}

/** Ask for it before loading, and write under it: by the time of the answer another user may be signed in. */
export const apiCacheScope = () => scope

/** A short key for a request that is named by `source`, with what it depends on. */
export function apiCacheKey(source: string, deps: unknown[] = []): string {
  // The FNV-1a hash: all that counts here is that different texts hardly ever get the same key.
  let hash = 2_166_136_261
  for (const unit of `${source}\0${asText(deps)}`.split('')) {
    hash = Math.imul(hash ^ unit.charCodeAt(0), 16_777_619)
  }
  return (hash >>> 0).toString(36)
}

function asText(deps: unknown[]) {
  try {
    return JSON.stringify(deps)
  } catch {
    return String(deps)
  }
}

/** Undefined when there is none; a cached null is an answer too. */
export function readApiCache<T>(key: string): T | undefined {
  try {
    const entry = JSON.parse(localStorage.getItem(`${PREFIX}${scope}.${key}`) ?? '{}')
    return entry.build === currentBuild() ? entry.data : undefined
  } catch {
    return undefined
  }
}

export function writeApiCache(key: string, data: unknown, under = scope): void {
  try {
    const text = JSON.stringify({ at: Date.now(), build: currentBuild(), data })
    if (text.length > MOST_CHARACTERS) return
    keepText(`${PREFIX}${under}.${key}`, text)
    dropOldest(cachedKeys().length - MOST_ANSWERS)
  } catch {
    // The cache only saves time: without it the screens load.
  }
}

export function dropApiCache(key: string, under = scope): void {
  try {
    localStorage.removeItem(`${PREFIX}${under}.${key}`)
  } catch {
    // Without storage there is nothing to drop.
  }
}

/** Forgets the answers of every user and workspace, for when one among them makes a screen fail. */
export function forgetApiCache(): void {
  try {
    for (const name of cachedKeys()) localStorage.removeItem(name)
  } catch {
    // Without storage there is nothing to forget.
  }
}

/** Writes into the browser's storage. When that is full, old answers make room. */
export function keepText(name: string, text: string) {
  try {
    localStorage.setItem(name, text)
  } catch {
    dropOldest(DROPPED_WHEN_FULL)
    localStorage.setItem(name, text)
  }
}

const cachedKeys = () =>
  Array.from({ length: localStorage.length }, (_, index) => localStorage.key(index)!).filter(name =>
    name.startsWith(PREFIX),
  )

function dropOldest(count: number) {
  if (count <= 0) return
  const byAge = cachedKeys()
    .map(name => ({ name, at: writtenAt(name) }))
    .sort((a, b) => a.at - b.at)
  for (const { name } of byAge.slice(0, count)) localStorage.removeItem(name)
}

function writtenAt(name: string): number {
  try {
    const { at } = JSON.parse(localStorage.getItem(name)!)
    return typeof at === 'number' ? at : 0
  } catch {
    return 0
  }
}

/** How many answers that are already shown are being asked for again. */
const refreshes = sharedValue(0)

/** Call it before asking for an answer again, and the function that it returns when that is done. */
export function trackCachedRefresh(key: string): () => void {
  if (readApiCache(key) === undefined) return () => {}
  let isCounted = true
  refreshes.set(refreshes.get() + 1)
  return () => {
    if (isCounted) refreshes.set(refreshes.get() - 1)
    isCounted = false
  }
}

export const useRefreshing = () => useShared(refreshes) > 0
