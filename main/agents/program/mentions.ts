// Agents take "@path" in a prompt for a file, and send that file to the model without asking anybody. Parts of a prompt come from
// other people and from the repository, so such a path must not lead out of the checkout.

/** Finds the path behind an "@", and a quote that ends it. */
const PATH = /(?=["']?([^\s"'`]+)(["'](?=[\s,;:.)\]}>]|$))?)/.source

/**
 * `mention`: where the program takes an "@" for the beginning of a path. Elsewhere it is code or an e-mail address.
 * `marked`: what to write in place of the "@" so that the program leaves it alone. It has to be readable, because agents copy texts
 * into files.
 * `leadsOut`: whether the program would read a file outside the checkout there.
 */
const READERS = {
  claude: { mention: new RegExp(`(?<=^|[\\s。、？！])@${PATH}`, 'gu'), marked: '\\@', leadsOut: isOutside },
  // Gemini CLI finds paths within words and code, too. It keeps to the checkout by itself, except for links that lead out of it.
  gemini: { mention: new RegExp(`(?<!\\\\)@${PATH}`, 'gu'), marked: '\\@', leadsOut: () => false },
  // OpenCode looks for paths only in the arguments of a command. It takes a closing quote for a part of the path, as in
  // `from "@/db"`, and finds no such file. But behind a comma or two dots, what it takes for the path has ended before the quote.
  opencode: {
    mention: new RegExp(`(?<![\\w\`])@${PATH}`, 'gu'),
    marked: '@ ',
    leadsOut: (path: string, quote?: string) => isOutside(path) && !(quote && !/,|\.\./.test(path)),
  },
}

/**
 * Marks every "@" before a path that leads out of the checkout. Other paths, packages ("@types/node") and names stay as they are.
 * `linksOut` are the paths of links in the checkout whose targets are outside.
 */
export function withoutOutsideFiles(
  reader: keyof typeof READERS,
  text: string,
  linksOut: readonly string[] = [],
): string {
  const { mention, marked, leadsOut } = READERS[reader]
  const links = linksOut.map(recognizableStart)
  return text.replace(mention, (original, writtenPath: string, quote?: string) => {
    const path = normalized(writtenPath)
    const isLinkOut = links.some(link => withoutSlashes(path).startsWith(link))
    return leadsOut(path, quote) || isLinkOut ? marked : original
  })
}

const normalized = (path: string): string =>
  path
    .normalize()
    .toLowerCase()
    .replace(/^(?:\.[\\/]+)+/, '')

function isOutside(path: string): boolean {
  return /^(?:[~/\\$%]|[a-z]:|file:)/.test(path) || /(?:^|[\\/])\.\.(?:[\\/]|$)/.test(path)
}

/** A link's name up to its first blank or quote: so much of it the pattern finds in a text. */
const recognizableStart = (link: string): string =>
  withoutSlashes(normalized(link).split(/[\s"'`]/, 1)[0] ?? '')

/** A slash may divide folders, or only escape the next character. So paths are compared without any. */
const withoutSlashes = (path: string): string => path.replace(/[\\/]/g, '')
