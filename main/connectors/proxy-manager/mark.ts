// Lines in the settings of a proxy host, where whoever deploys next finds them, on any computer. One makes the proxy itself tell
// where it leads by now. Nothing else does: what the product answers may come from the version before.

/** Where to ask, and the header of the answer. */
export const MARK = { path: '/.well-known/plovin', header: 'x-plovin-version' } as const

const LINE = /\n?location = \/\.well-known\/plovin \{.*/g

/** What the user has written there stays as it is. */
export const unmarked = (settings: string | null | undefined): string => (settings ?? '').replace(LINE, '')

/** The host leads to a version that was deployed. */
export const isMarked = (settings: string | null | undefined): boolean =>
  unmarked(settings) !== (settings ?? '')

export function marked(settings: string | null | undefined, mark: string): string {
  const own = unmarked(settings)
  const headers = `add_header ${MARK.header} "${mark}" always; add_header cache-control no-store always;`
  const line = `location = ${MARK.path} { ${headers} return 204; } # By it, Plovin knows which version answers.`
  return own ? `${own}\n${line}` : line
}

const REFUSED = /\n?# Plovin was refused a certificate at ([\dTZ:.-]+)\./g

/** In ms; null without one. */
export function refusedAt(settings: string | null | undefined): number | null {
  const [, time] = [...(settings ?? '').matchAll(REFUSED)].at(-1) ?? []
  return time ? Date.parse(time) || null : null
}

export function withRefusal(settings: string | null | undefined): string {
  const others = (settings ?? '').replace(REFUSED, '')
  return `${others}\n# Plovin was refused a certificate at ${new Date().toISOString()}.`
}

const ASKED =
  /\n?# Plovin has asked for a certificate at ([\dTZ:.-]+), and puts the access list back after it\./g

/** In ms: since then, the address may be open to everybody. Null: nobody asks, or whoever has asked has put it in order. */
export function askedAt(settings: string | null | undefined): number | null {
  const [, time] = [...(settings ?? '').matchAll(ASKED)].at(-1) ?? []
  return time ? Date.parse(time) || null : null
}

export const withoutAsked = (settings: string | null | undefined): string =>
  (settings ?? '').replace(ASKED, '')

export const withAsked = (settings: string | null | undefined): string =>
  `${withoutAsked(settings)}\n# Plovin has asked for a certificate at ${new Date().toISOString()}, and puts the access list back after it.`
