// Agents take "@path" in what they are told for a file, and send it to the model without asking anybody. Texts of a prompt
// come from other people and from the repository, so such a path must not lead out of the checkout.

/** Behind the "@" no agent takes the path for one, and people and models read the same text. */
const NOTHING = '\u2060'

const MENTION = /(?<![\w`])@(?=["']?([^\s"'`]+))/gu

/** Paths within the checkout, packages ("@types/node") and names stay as they are. */
export const withoutOutsideFiles = (text: string, linksOut: readonly string[] = []): string =>
  text.replace(MENTION, (at, path: string) => (mayLeadOut(path, linksOut) ? at + NOTHING : at))

const mayLeadOut = (path: string, linksOut: readonly string[]): boolean => {
  const plain = path
    .normalize()
    .toLowerCase()
    .replace(/^(?:\.[\\/]+)+/, '')
  return (
    /^(?:[~/\\$%]|[a-z]:|file:)/.test(plain) ||
    /(?:^|[\\/])\.\.(?:[\\/]|$)/.test(plain) ||
    linksOut.some(link => plain.startsWith(link.normalize().toLowerCase()))
  )
}
