// Counts, tokens, money and sizes in words, the same on every screen, in every log and in every document.

type Amount = number | null | undefined

/** Made once: a long list has hundreds of counts, and they are told anew with every letter that is typed. */
const grouped = new Intl.NumberFormat('en-US')

/** 12,345 */
export const formatCount = (count: Amount) => (count == null ? '—' : grouped.format(Math.round(count)))

/** "1 run", "2 runs" */
export const counted = (count: number, one: string, many = `${one}s`) =>
  `${formatCount(count)} ${count === 1 ? one : many}`

/** One decimal, or none where it would be zero. */
const short = (number: number) => String(Math.round(number * 10) / 10)

/** 12K; 1.3M; 1.0B */
export function formatTokens(tokens: Amount) {
  if (tokens == null) return '—'
  if (tokens >= 1e9) return `${(tokens / 1e9).toFixed(1)}B`
  if (tokens >= 1e6) return `${(tokens / 1e6).toFixed(1)}M`
  return tokens >= 1000 ? `${Math.round(tokens / 1000)}K` : String(Math.round(tokens))
}

/** $1,234.50; $1,235 when whole; <$0.01 */
export function formatUsd(usd: Amount, whole = false) {
  if (usd == null) return '—'
  if (!whole && usd > 0 && usd < 0.005) return '<$0.01'
  const digits = whole || Math.abs(usd) >= 10_000 ? 0 : 2
  return `$${usd.toLocaleString('en-US', { minimumFractionDigits: digits, maximumFractionDigits: digits })}`
}

/** What a run cost. Nothing is said of what cost nothing. */
export const formatCost = (usd: Amount) => (usd && usd > 0 ? formatUsd(usd) : null)

const SIZES = ['B', 'KB', 'MB', 'GB']

/**
 * 1023 B; 1.5 KB; 12 MB: a decimal only where it tells something. `thousand`: 1000 for what Docker and Ollama show too, who
 * count so.
 */
export function formatBytes(bytes: Amount, thousand = 1024) {
  if (bytes == null || !(bytes >= 0)) return '—'
  let size = bytes
  let unit = 0
  // 1023.6 KB would be written as 1024.
  for (; Math.round(size) >= thousand && unit < SIZES.length - 1; unit++) size /= thousand
  return `${size < 10 && unit > 0 ? short(size) : Math.round(size)} ${SIZES[unit]}`
}

/** Of a disk, in its makers' units: 9.5 GB free; 120 GB free; 1.2 TB free. */
export function formatFreeSpace(bytes: Amount) {
  if (bytes == null || !Number.isFinite(bytes)) return null
  const gigabytes = bytes / 1e9
  if (gigabytes >= 1000) return `${short(gigabytes / 1000)} TB free`
  return `${gigabytes >= 10 ? Math.round(gigabytes) : gigabytes.toFixed(1)} GB free`
}
