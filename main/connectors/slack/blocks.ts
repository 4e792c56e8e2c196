// The blocks that Slack's messages are made of, within Slack's limits.

/** Null and undefined are left out of a message. */
type Text = string | null | undefined

export const SECTION_MAX = 3000
export const MAX_BLOCKS = 50

const mrkdwn = (text: string) => ({ type: 'mrkdwn', text })

export const section = (...lines: Text[]): object => ({
  type: 'section',
  text: mrkdwn(lines.filter(Boolean).join('\n').slice(0, SECTION_MAX)),
})

/** A small grey line. Null: there is nothing to put in it. */
export function context(...parts: Text[]): object | null {
  const text = parts.filter(Boolean).join('  ·  ')
  return text ? { type: 'context', elements: [mrkdwn(text)] } : null
}

/** The blocks of a message, without those that are null. */
export const blocks = (...parts: (object | null)[]): object[] =>
  parts.filter(part => part !== null).slice(0, MAX_BLOCKS)

export const clip = (text: string, size: number): string =>
  text.length > size ? `${text.slice(0, size - 1).trimEnd()}…` : text
