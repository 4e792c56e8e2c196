// A user can let a helper look at their application from afar. This is what the application agrees on with the server between the two.

export const SUBPROTOCOL = 'plovin-support.v1'
export const MAX_FRAME_BYTES = 1024 * 1024

/** The codes with which the server closes the WebSocket for good. They tell the application why the session has ended. */
export const CLOSE = { auth: 4401, disabled: 4403, codeInUse: 4409, expired: 4410 } as const

/** Without the characters that people mix up when they hear or read them. */
export const CODE_ALPHABET = '23456789ABCDEFGHJKLMNPQRSTUVWXYZ'
export const CODE_LENGTH = 8

const CODE = new RegExp(`^[${CODE_ALPHABET}]{${CODE_LENGTH}}$`)

/** The eight characters of a code, however it was typed: "plv-abcd-2345" is "ABCD2345". Null: it is none. */
export function normalizeCode(typed: unknown): string | null {
  const letters = String(typed ?? '')
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '')
  const body = letters.length === CODE_LENGTH + 3 && letters.startsWith('PLV') ? letters.slice(3) : letters
  return CODE.test(body) ? body : null
}

/** Only the SHA-256 of this leaves the user's computer, and the helper's server makes the same. */
export const hashedForm = (code: string): string => `${SUBPROTOCOL}:${code}`

export type SupportGroup = 'diagnostics' | 'pipeline' | 'screenshot' | 'code'

/** What the helper may see when a session starts. Project files are only ever shared once the user has agreed. */
export const DEFAULT_SUPPORT_GROUPS: Readonly<Record<SupportGroup, boolean>> = {
  diagnostics: true,
  pipeline: true,
  screenshot: true,
  code: false,
}
