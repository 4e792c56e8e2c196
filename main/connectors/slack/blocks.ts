// The blocks that Slack's messages are made of, within Slack's limits.

type Text = string | null | undefined

export const SECTION_MAX = 3000
export const MAX_BLOCKS = 50

const mrkdwn = (text: string) => ({ type: 'mrkdwn', text })

export const section = (...lines: Text[]): object => ({
  type: 'section',
  text: mrkdwn(lines.filter(Boolean).join('\n').slice(0, SECTION_MAX)),
})

/** Null without anything to say. */
export function context(...parts: Text[]): object | null {
  const text = parts.filter(Boolean).join('  ·  ')
  return text ? { type: 'context', elements: [mrkdwn(text)] } : null
}

export const blocks = (...all: (object | null)[]): object[] =>
  all.filter(block => block !== null).slice(0, MAX_BLOCKS)

export const clip = (text: string, size: number): string =>
  text.length > size ? `${text.slice(0, size - 1).trimEnd()}…` : text
