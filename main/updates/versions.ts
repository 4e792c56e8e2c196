// Which version is newer, by the rules of semantic versioning. What isn't a version is never newer than one.

interface ParsedVersion {
  major: number
  minor: number
  patch: number
  /** Empty for a release. */
  prerelease: (number | string)[]
}

type Order = -1 | 0 | 1

const LONGEST = 256
const NUMBER = String.raw`(0|[1-9]\d*)`
const IDENTIFIER = String.raw`(?:0|[1-9]\d*|\d*[A-Za-z-][0-9A-Za-z-]*)`
const SEMVER = new RegExp(
  String.raw`^v?${NUMBER}\.${NUMBER}\.${NUMBER}(?:-(${IDENTIFIER}(?:\.${IDENTIFIER})*))?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$`,
)

function parseVersion(text: unknown): ParsedVersion | null {
  if (typeof text !== 'string' || text.length > LONGEST) return null
  const match = SEMVER.exec(text.trim())
  if (!match) return null
  const [major, minor, patch] = match.slice(1, 4).map(Number) as [number, number, number]
  if (![major, minor, patch].every(Number.isSafeInteger)) return null
  const prerelease = match[4]?.split('.').map(part => (/^\d+$/.test(part) ? Number(part) : part)) ?? []
  return { major, minor, patch, prerelease }
}

export const isVersion = (text: unknown): text is string => parseVersion(text) !== null

/** "v1.2.3 " → "1.2.3" */
export const plainVersion = (version: string): string => version.trim().replace(/^v/, '')

/** Null when either isn't a version. */
export function compareVersions(a: unknown, b: unknown): Order | null {
  const left = parseVersion(a)
  const right = parseVersion(b)
  if (!left || !right) return null
  const number = left.major - right.major || left.minor - right.minor || left.patch - right.patch
  return sign(number) || comparePrerelease(left.prerelease, right.prerelease)
}

export const isNewerVersion = (candidate: unknown, installed: unknown): boolean =>
  compareVersions(candidate, installed) === 1

function comparePrerelease(a: (number | string)[], b: (number | string)[]): Order {
  if (!a.length || !b.length) return sign(b.length - a.length)
  for (const [index, left] of a.entries()) {
    const right = b[index]
    if (right === undefined) return 1
    if (left === right) continue
    if (typeof left === 'number' && typeof right === 'number') return sign(left - right)
    if (typeof left === 'number') return -1
    if (typeof right === 'number') return 1
    return left < right ? -1 : 1
  }
  return sign(a.length - b.length)
}

const sign = (number: number): Order => {
  if (number > 0) return 1
  if (number < 0) return -1
  return 0
}
