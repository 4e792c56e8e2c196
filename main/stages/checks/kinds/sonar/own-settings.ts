// What the repository's own settings may not say: they come from others, and the scanner has the user's token.

import { readInside } from '../../../../git'

export const SETTINGS_FILE = 'sonar-project.properties'

/** Where the scanner is itself told what to run and whom to ask, and folders outside of the repository. */
const ASTRAY =
  /^[ \t\f]*(?:(sonar\.scanner\.[\w.]+)|([\w.-]*sonar\.projectBaseDir)[ \t=:]+(?:[/\\~]|[a-z]:|.*\.\.))/im

/** As its format has them: a letter by its number, and a line that goes on in the next one. */
const ESCAPES = /\\(?:u([\da-f]{4})|(?:\r\n?|\n)[ \t\f]*|([\s\S]))/gi

/** The name of the first such setting. */
export async function settingAstray(root: string): Promise<string | null> {
  const text = (await readInside(root, SETTINGS_FILE).catch(() => null)) ?? ''
  const plain = text.replace(ESCAPES, (_, code?: string, letter?: string) =>
    code ? String.fromCharCode(Number.parseInt(code, 16)) : (letter ?? ''),
  )
  const found = ASTRAY.exec(plain)
  return found?.[1] ?? found?.[2] ?? null
}
