// Agents take "@path" in what they are told for a file, and send it to the model without asking anybody. Texts of a prompt
// come from other people and from the repository, so such a path must not lead out of the checkout.

/** Behind the "@" no agent takes the path for one, and people and models read the same text. */
const NOTHING = '\u2060'

const MENTION = /(?<=([\w`]?))@(?=["']?([^\s"'`]+))/gu

/** Paths within the checkout, packages ("@types/node") and names stay as they are. */
export const withoutOutsideFiles = (text: string, linksOut: readonly string[] = []): string => {
  const links = linksOut.map(beginning)
  return text.replace(MENTION, (at, before: string, given: string) => {
    const path = plain(given)
    // Gemini CLI finds them in the middle of words and of code, too, but keeps to the checkout but for some links.
    const leadsOut = (!before && isOutside(path)) || links.some(link => withoutSlashes(path).startsWith(link))
    return leadsOut ? at + NOTHING : at
  })
}

const plain = (path: string): string =>
  path
    .normalize()
    .toLowerCase()
    .replace(/^(?:\.[\\/]+)+/, '')

const isOutside = (path: string): boolean =>
  /^(?:[~/\\$%]|[a-z]:|file:)/.test(path) || /(?:^|[\\/])\.\.(?:[\\/]|$)/.test(path)

/** As much of a link's name as the pattern takes from a text. */
const beginning = (link: string): string => withoutSlashes(plain(link).split(/[\s"'`]/, 1)[0] ?? '')

/** They divide folders, or keep a sign from meaning something. */
const withoutSlashes = (path: string): string => path.replace(/[\\/]/g, '')
