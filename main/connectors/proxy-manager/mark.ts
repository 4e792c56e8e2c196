// Lines that the application writes into the settings of a proxy host. Whoever deploys next finds them there, on any computer.

// ── The mark of a version ────────────────────────────────────────────────────────────────────────────────────────
// With this line, the proxy itself answers at one path which version it leads to. The product's own answers don't show that: they
// may still come from the version before.

/** The path to ask for, and the header of the answer that has the mark. */
export const MARK = { path: '/.well-known/plovin', header: 'x-plovin-version' } as const

const MARK_LINE = /\n?location = \/\.well-known\/plovin \{.*/g

/** The settings without the mark. What the user has written there stays as it is. */
export const unmarked = (settings: string | null | undefined): string =>
  (settings ?? '').replace(MARK_LINE, '')

/** Whether the host leads to a version that this application has deployed. */
export const isMarked = (settings: string | null | undefined): boolean =>
  unmarked(settings) !== (settings ?? '')

/** The settings with this mark in place of an earlier one. */
export function marked(settings: string | null | undefined, mark: string): string {
  const userSettings = unmarked(settings)
  const headers = `add_header ${MARK.header} "${mark}" always; add_header cache-control no-store always;`
  const line = `location = ${MARK.path} { ${headers} return 204; } # By it, Plovin knows which version answers.`
  return userSettings ? `${userSettings}\n${line}` : line
}

// ── Refused certificates ─────────────────────────────────────────────────────────────────────────────────────────

const REFUSED = /\n?# Plovin was refused a certificate at ([\dTZ:.-]+)\./g

/** When Let's Encrypt has last refused a certificate, in milliseconds. Null: never. */
export function refusedAt(settings: string | null | undefined): number | null {
  const [, time] = [...(settings ?? '').matchAll(REFUSED)].at(-1) ?? []
  return time ? Date.parse(time) || null : null
}

export function withRefusal(settings: string | null | undefined): string {
  const otherSettings = (settings ?? '').replace(REFUSED, '')
  return `${otherSettings}\n# Plovin was refused a certificate at ${new Date().toISOString()}.`
}

// ── Requests for a certificate ───────────────────────────────────────────────────────────────────────────────────

const ASKED =
  /\n?# Plovin has asked for a certificate at ([\dTZ:.-]+), and puts the access list back after it\./g

/**
 * When a certificate was asked for, in milliseconds: since then, the address may be open to everybody. Null: there is no such
 * request, or whoever has made it has put the access list back.
 */
export function askedAt(settings: string | null | undefined): number | null {
  const [, time] = [...(settings ?? '').matchAll(ASKED)].at(-1) ?? []
  return time ? Date.parse(time) || null : null
}

export const withoutAsked = (settings: string | null | undefined): string =>
  (settings ?? '').replace(ASKED, '')

export const withAsked = (settings: string | null | undefined): string =>
  `${withoutAsked(settings)}\n# Plovin has asked for a certificate at ${new Date().toISOString()}, and puts the access list back after it.`
