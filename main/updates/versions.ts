// Which version is newer, by the rules of semantic versioning. A text that isn't a version is never newer than one.

interface ParsedVersion {
  major: number
  minor: number
  patch: number
  /** The parts of "beta.2" in "1.4.0-beta.2". Empty for a release. */
  prerelease: PrereleasePart[]
}
type PrereleasePart = number | string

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

/** 1 when the first version is newer, -1 when the second is. Null when either isn't a version. */
export function compareVersions(firstText: unknown, secondText: unknown): Order | null {
  const first = parseVersion(firstText)
  const second = parseVersion(secondText)
  if (!first || !second) return null
  const difference = first.major - second.major || first.minor - second.minor || first.patch - second.patch
  return sign(difference) || comparePrerelease(first.prerelease, second.prerelease)
}

export const isNewerVersion = (candidate: unknown, installed: unknown): boolean =>
  compareVersions(candidate, installed) === 1

/**
 * A release is newer than its prereleases. Otherwise the first part that differs decides: numbers come before words.
 */
function comparePrerelease(first: PrereleasePart[], second: PrereleasePart[]): Order {
  if (!first.length || !second.length) return sign(second.length - first.length)
  for (const [index, part] of first.entries()) {
    const otherPart = second[index]
    if (otherPart === undefined) return 1
    if (part === otherPart) continue
    if (typeof part === 'number' && typeof otherPart === 'number') return sign(part - otherPart)
    if (typeof part === 'number') return -1
    if (typeof otherPart === 'number') return 1
    return part < otherPart ? -1 : 1
  }
  return sign(first.length - second.length)
}

/** The sign of a difference: -1, 0 or 1. */
function sign(difference: number): Order {
  if (difference > 0) return 1
  if (difference < 0) return -1
  return 0
}
