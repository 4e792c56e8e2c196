// What the status file says about this application to the maker's other ones, and how the screens change it. Patches
// come from the page and are cleaned here, never refused.

/** The scheme of the links that open this application. */
export const LINK_SCHEME = 'plovin-sdlc'

export const SLUG = 'arbenza'
const MAX_RECENT = 20

export interface RecentItem {
  id: string
  title: string
  detail?: string
  at: string
  url?: string
}

/** The file's content; a field without a value is absent. */
export interface EcosystemStatus {
  schema: 1
  app: typeof SLUG
  version: string
  executable: string
  status: 'running' | 'busy' | 'error' | 'stopped'
  lastOpenedAt: string
  updatedAt: string
  pid?: number
  message?: string
  highlight?: string
  notifications?: number
  recent?: RecentItem[]
}

export interface EcosystemPatch {
  status?: 'running' | 'busy' | 'error'
  message?: string | null
  highlight?: string | null
  notifications?: number
  recent?: RecentItem[]
  /** While on, the file shows nothing of the user's projects. */
  maintenance?: boolean
}

/** The status with the page's changes, which may be anything. During maintenance it names nothing of the user's projects. */
export function patched(
  current: EcosystemStatus,
  patch: Record<string, unknown>,
  maintenance: boolean,
): EcosystemStatus {
  const next = { ...current }
  const { status } = patch
  if (status === 'running' || status === 'busy' || status === 'error') next.status = status
  if ('message' in patch) next.message = text(patch.message, 200)
  if ('highlight' in patch) next.highlight = text(patch.highlight, 120)
  if ('notifications' in patch) next.notifications = count(patch.notifications)
  if ('recent' in patch) next.recent = sanitizeRecent(patch.recent)
  // The message says what the application is busy with, or what is wrong.
  if (next.status === 'running') next.message = undefined
  return maintenance ? { ...next, highlight: undefined, notifications: 0, recent: [] } : next
}

/** Valid items only, each id once, the newest first. */
export function sanitizeRecent(items: unknown): RecentItem[] {
  const itemsById = new Map<string, RecentItem>()
  for (const item of Array.isArray(items) ? items : []) {
    const id = text(item?.id, 100)
    const title = text(item?.title, 200)
    const at = isoTime(item?.at)
    if (!id || !title || !at || itemsById.has(id)) continue
    itemsById.set(id, { id, title, detail: text(item.detail, 200), at, url: link(item.url) })
  }
  const newestFirst = [...itemsById.values()].sort((a, b) => Date.parse(b.at) - Date.parse(a.at))
  return newestFirst.slice(0, MAX_RECENT)
}

/** Trimmed and cut to so many characters. Undefined when nothing remains. */
function text(value: unknown, limit: number): string | undefined {
  if (typeof value !== 'string') return undefined
  const cut = value.trim().slice(0, limit)
  // Half a surrogate pair at the cut would make the file unreadable for strict JSON readers.
  return cut.replace(/[\uD800-\uDBFF]$/, '') || undefined
}

const count = (value: unknown): number => (Number.isInteger(value) && Number(value) >= 0 ? Number(value) : 0)

function isoTime(value: unknown): string | undefined {
  const time = typeof value === 'string' ? Date.parse(value) : Number.NaN
  return Number.isNaN(time) ? undefined : new Date(time).toISOString()
}

function link(value: unknown): string | undefined {
  const url = text(value, 500)
  const isAllowed = [`${LINK_SCHEME}://`, 'https://'].some(start => url?.toLowerCase().startsWith(start))
  return isAllowed ? url : undefined
}
