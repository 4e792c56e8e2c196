// Looks through the repository's own settings for the scanner. They come from others, and must not have it send the source or the user's
// token elsewhere.

import { readInside } from '../../../../git'

export const SETTINGS_FILE = 'sonar-project.properties'

/** Settings of the scanner itself, as which program it runs and which server it asks, and a base folder outside of the repository. */
const FORBIDDEN =
  /^[ \t\f]*(?:(sonar\.scanner\.[\w.]+)|([\w.-]*sonar\.projectBaseDir)[ \t=:]+(?:[/\\~]|[a-z]:|.*\.\.))/im

/** Escapes in a properties file: "\u0073" for a letter, and a backslash before a line's end, where the line goes on in the next one. */
const ESCAPES = /\\(?:u([\da-f]{4})|(?:\r\n?|\n)[ \t\f]*|([\s\S]))/gi

/** The name of the first setting that isn't allowed. Null: there is none. */
export async function findForbiddenSetting(root: string): Promise<string | null> {
  const text = (await readInside(root, SETTINGS_FILE).catch(() => null)) ?? ''
  const plain = text.replace(ESCAPES, (_, code?: string, letter?: string) =>
    code ? String.fromCharCode(Number.parseInt(code, 16)) : (letter ?? ''),
  )
  const match = FORBIDDEN.exec(plain)
  return match?.[1] ?? match?.[2] ?? null
}
