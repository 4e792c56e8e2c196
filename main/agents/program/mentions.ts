// Agents take "@path" in what they are told for a file, and send it to the model without asking anybody. Texts of a prompt
// come from other people and from the repository, so such a path must not lead out of the checkout.

/** The path, and a quote that ends it. */
const PATH = /(?=["']?([^\s"'`]+)(["'](?=[\s,;:.)\]}>]|$))?)/.source

/**
 * Where each program looks for a file, and what keeps it from doing so. An "@" elsewhere is code or an address. People see
 * the mark, because agents copy texts into files.
 */
const READERS = {
  claude: { mention: new RegExp(`(?<=^|[\\s。、？！])@${PATH}`, 'gu'), marked: '\\@', outside: isOutside },
  // Finds them within words and code, too, but keeps to the checkout but for some links.
  gemini: { mention: new RegExp(`(?<!\\\\)@${PATH}`, 'gu'), marked: '\\@', outside: () => false },
  // Only in the arguments of a command. The quote behind an import belongs to the name that it looks for.
  opencode: {
    mention: new RegExp(`(?<![\\w\`])@${PATH}`, 'gu'),
    marked: '@ ',
    outside: (path: string, quote?: string) => isOutside(path) && !(quote && !/,|\.\./.test(path)),
  },
}

/** Paths within the checkout, packages ("@types/node") and names stay as they are. */
export function withoutOutsideFiles(
  reader: keyof typeof READERS,
  text: string,
  linksOut: readonly string[] = [],
): string {
  const { mention, marked, outside } = READERS[reader]
  const links = linksOut.map(beginning)
  return text.replace(mention, (at, given: string, quote?: string) => {
    const path = plain(given)
    return outside(path, quote) || links.some(link => withoutSlashes(path).startsWith(link)) ? marked : at
  })
}

const plain = (path: string): string =>
  path
    .normalize()
    .toLowerCase()
    .replace(/^(?:\.[\\/]+)+/, '')

function isOutside(path: string): boolean {
  return /^(?:[~/\\$%]|[a-z]:|file:)/.test(path) || /(?:^|[\\/])\.\.(?:[\\/]|$)/.test(path)
}

/** As much of a link's name as the pattern takes from a text. */
const beginning = (link: string): string => withoutSlashes(plain(link).split(/[\s"'`]/, 1)[0] ?? '')

/** Slashes divide folders, or keep a sign from meaning something. */
const withoutSlashes = (path: string): string => path.replace(/[\\/]/g, '')
