// Counts, tokens, money and sizes in words. Several look alike and differ in a detail: each belongs to its screens.

type Amount = number | null | undefined

/** Made once: a long list has hundreds of counts, and they are told anew with every letter that is typed. */
const grouped = new Intl.NumberFormat('en-US')

/** 12,345 */
export const formatCount = (count: Amount) => (count == null ? '—' : grouped.format(Math.round(count)))

/** On screens: "1 run", "12,345 runs" */
export const counted = (count: number, one: string, many = `${one}s`) =>
  `${formatCount(count)} ${count === 1 ? one : many}`

/** In documents, logs and what agents read, where others may search for the number: "1 run", "12345 runs" */
export const plural = (count: number, one: string, many = `${one}s`): string =>
  `${count} ${count === 1 ? one : many}`

/** One decimal, or none where it would be zero. */
const short = (number: number) => String(Math.round(number * 10) / 10)

/** Beside a run: 12k; 1.25M */
export function tokenCount(tokens: number) {
  if (tokens >= 1e6) return `${Number((tokens / 1e6).toFixed(2))}M`
  return tokens >= 1000 ? `${Math.round(tokens / 1000)}k` : String(tokens)
}

/** In metrics: 12K; 1.3M; 1.0B */
export function formatTokens(tokens: Amount) {
  if (tokens == null) return '—'
  if (tokens >= 1e9) return `${(tokens / 1e9).toFixed(1)}B`
  if (tokens >= 1e6) return `${(tokens / 1e6).toFixed(1)}M`
  return tokens >= 1000 ? `${Math.round(tokens / 1000)}K` : String(Math.round(tokens))
}

/** $1,234.50; $1,235 when whole; <$0.01 */
export function formatUsd(usd: Amount, { whole = false } = {}) {
  if (usd == null) return '—'
  if (!whole && usd > 0 && usd < 0.005) return '<$0.01'
  const digits = whole || Math.abs(usd) >= 10_000 ? 0 : 2
  return `$${usd.toLocaleString('en-US', { minimumFractionDigits: digits, maximumFractionDigits: digits })}`
}

/** What a part of a run cost: $1.50; <$0.01. Nothing is said of what cost nothing. */
export const formatPartCost = (usd: Amount) => costIn('$', usd)

/** What a run cost: US$1.50; <US$0.01 */
export const formatCost = (usd: Amount) => costIn('US$', usd)

function costIn(currency: string, usd: Amount): string | null {
  if (!usd || usd <= 0) return null
  return usd < 0.005 ? `<${currency}0.01` : currency + usd.toFixed(2)
}

const KB = 1024
const MB = KB * KB

/** For artifacts: 1023 B; 1.0 KB; 1.0 MB */
export function formatBytes(bytes: Amount) {
  if (bytes == null || !(bytes >= 0)) return '—'
  if (bytes < KB) return `${bytes} B`
  return bytes < MB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / MB).toFixed(1)} MB`
}

/** For what the design stages make: 1.5 KB; 2 KB */
export const kb = (bytes: number) => (bytes < KB ? `${bytes} B` : `${short(bytes / KB)} KB`)

/** For attachments: 2 KB; 1.0 MB */
export function sizeLabel(bytes: number) {
  if (bytes < KB) return `${bytes} B`
  return bytes < MB ? `${Math.round(bytes / KB)} KB` : `${(bytes / MB).toFixed(1)} MB`
}

/** For an update: 2 KB; 1.5 MB; 10 MB */
export function updateSize(bytes: Amount) {
  if (!bytes || !(bytes > 0)) return null
  if (bytes < MB) return bytes < KB ? `${bytes} B` : `${Math.round(bytes / KB)} KB`
  return `${bytes < 10 * MB ? short(bytes / MB) : Math.round(bytes / MB)} MB`
}

/** For a disk, in its makers' units: 9.5 GB free; 120 GB free; 1.2 TB free. */
export function formatFreeSpace(bytes: Amount) {
  if (bytes == null || !Number.isFinite(bytes)) return null
  const gigabytes = bytes / 1e9
  if (gigabytes >= 1000) return `${short(gigabytes / 1000)} TB free`
  return `${gigabytes >= 10 ? Math.round(gigabytes) : gigabytes.toFixed(1)} GB free`
}
