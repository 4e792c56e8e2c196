/** Naming a member while a message is written. */

/** Puts the name in the place of what was typed of it. */
export function insertMention(text: string, caret: number, name: string) {
  const before = text.slice(0, caret).replace(/@[^\s@]*$/, '')
  const start = `${before}${/\S$/.test(before) ? ' ' : ''}@${name} `
  return { text: start + text.slice(caret), caret: start.length }
}
