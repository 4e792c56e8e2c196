/** What a document says of itself before it begins: between two lines of dashes, with at least one line in it. */
export function splitFrontMatter(text: string): { frontMatter: string | null; body: string } {
  const found = /^---\r?\n(.*?)\r?\n---(?:\r?\n)?/s.exec(text)
  return found
    ? { frontMatter: found[1] ?? '', body: text.slice(found[0].length) }
    : { frontMatter: null, body: text }
}
