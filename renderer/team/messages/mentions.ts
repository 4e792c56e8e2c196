/** Replaces the "@" before the caret, and the part of a name behind it, by a member's whole name. */
export function insertMention(text: string, caret: number, name: string) {
  const textBefore = text.slice(0, caret).replace(/@[^\s@]*$/, '')
  const space = /\S$/.test(textBefore) ? ' ' : ''
  const start = `${textBefore}${space}@${name} `
  return { text: start + text.slice(caret), caret: start.length }
}
