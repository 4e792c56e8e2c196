/** Members named in a message, with "@" before them. */

interface TextPart {
  text: string
  mention: boolean
}

const byLength = (a: string, b: string) => b.length - a.length

/** Of names that begin alike, the longest that fits is meant. */
export function splitMentions(text: string, names: readonly string[]): TextPart[] {
  const whole = [{ text, mention: false }]
  const known = [...new Set(names)].filter(Boolean).sort(byLength)
  if (!known.length || !text.includes('@')) return whole
  const any = known.map(name => name.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')).join('|')
  const parts = text
    .split(new RegExp(`(@(?:${any}))`, 'iu'))
    .map((part, index) => ({ text: part, mention: index % 2 === 1 }))
    .filter(part => part.text)
  return parts.length ? parts : whole
}

/** Puts the name in the place of what was typed of it. */
export function insertMention(text: string, caret: number, name: string) {
  const before = text.slice(0, caret).replace(/@[^\s@]*$/, '')
  const start = `${before}${/\S$/.test(before) ? ' ' : ''}@${name} `
  return { text: start + text.slice(caret), caret: start.length }
}
