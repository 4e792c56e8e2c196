// Checks the link to a design in Figma that a user has typed, and finds the node that it points at.

/** In characters. */
const LONGEST = 600
const FOLDERS = /^\/(design|file|proto|board)\//

/** Null: this is no link to a design. */
export function cleanFigmaLink(raw: unknown): string | null {
  const link = typeof raw === 'string' ? URL.parse(raw.trim()) : null
  if (link?.protocol !== 'https:' || !/(^|\.)figma\.com$/.test(link.hostname)) return null
  return FOLDERS.test(link.pathname) ? link.href.slice(0, LONGEST) : null
}

/** "node-id=12-34" is the node 12:34. */
export function figmaNodeOf(link: string | null): string | null {
  const parameter = link && URL.parse(link)?.searchParams.get('node-id')
  const node = parameter?.trim().replaceAll('-', ':') ?? ''
  return /^\d+:\d+$/.test(node) ? node : null
}
