// Members named in a message, with "@" before them: the same for who reads it and for who is told of it.

import { literally } from './texts'

interface TextPart {
  text: string
  mention: boolean
}

/** Where names begin alike, the longest that fits is meant. */
export function splitMentions(text: string, names: readonly string[]): TextPart[] {
  const whole = [{ text, mention: false }]
  const longestFirst = [...new Set(names.map(name => name.trim()))]
    .filter(Boolean)
    .sort((one, other) => other.length - one.length)
  if (!longestFirst.length || !text.includes('@')) return whole
  const anyName = longestFirst.map(literally).join('|')
  const parts = text
    .split(new RegExp(`(@(?:${anyName}))`, 'iu'))
    .map((part, index) => ({ text: part, mention: index % 2 === 1 }))
    .filter(part => part.text)
  return parts.length ? parts : whole
}

/** What an address has before its "@": one of mail, or of a page. Chinese and Japanese have no blanks between words. */
const IN_ADDRESS = /(?:[\p{Script=Latin}\d][_-]*|:\/\/\S*)$/u
const isInAddress = (before?: TextPart) => !!before && !before.mention && IN_ADDRESS.test(before.text)

/** Whether the text speaks to this member. "@Anabel" isn't Ana, nor is "@Ana Maria" where both are members, nor "info@ana.example". */
export const isMentioned = (text: string, name: string, names: readonly string[]): boolean =>
  splitMentions(text, [name, ...names]).some(
    (part, index, parts) =>
      part.mention &&
      part.text.slice(1).toLowerCase() === name.trim().toLowerCase() &&
      !isInAddress(parts[index - 1]) &&
      !/^[\p{L}\p{N}]/u.test(parts[index + 1]?.text ?? ''),
  )
