/**
 * Takes the front matter off a document: the lines between two lines of dashes at its very beginning. Null when there is none, or
 * nothing between the dashes.
 */
export function splitFrontMatter(text: string): { frontMatter: string | null; body: string } {
  const match = /^---\r?\n(.*?)\r?\n---(?:\r?\n)?/s.exec(text)
  if (!match) return { frontMatter: null, body: text }
  return { frontMatter: match[1] ?? '', body: text.slice(match[0].length) }
}
