// Keeps the values of secrets out of everything that is logged, shown or sent.

import { remember } from '../../core/process'

/**
 * Values that are settings rather than secrets. They stand in many documents as ordinary words. Replaced there, they would
 * only show what the secret's value is.
 */
const ORDINARY = ['production', 'development', 'localhost', 'workspace', 'postgres']

const KEY_FILE = /-----BEGIN [^-]+-----(.*?)-----END /gs
const KEY_LINE = /^[\w+/=]{20,}$/
const LONG_WORD = /[\w+/=-]{24,}/g

/** From now on, the value of the secret and the keys in it are replaced wherever they would be shown. */
export function hide(name: string, value: string): void {
  if (ORDINARY.includes(value.trim())) return
  remember(name, value)
  for (const key of keysIn(value)) remember(name, key)
}

/**
 * The keys inside a value, which have to be hidden by themselves: programs print a key file line by line, or take a key out
 * of a file of settings. The rest of such a file is ordinary text, which many documents have.
 */
function keysIn(value: string): string[] {
  const text = value.replace(/\\[rn]/g, '\n')
  const linesOfKeyFiles = [...text.matchAll(KEY_FILE)].flatMap(([, key = '']) => key.split(/\s+/))
  const longWords = text.match(LONG_WORD) ?? []
  return [...linesOfKeyFiles.filter(line => KEY_LINE.test(line)), ...longWords.filter(isRandom)]
}

/** Random characters change between small letters, capitals and digits all the time, words and paths don't. */
function isRandom(word: string): boolean {
  const changes = word.match(/[a-z](?=[A-Z\d])|[A-Z](?=[a-z\d])|\d(?=[A-Za-z])/g) ?? []
  return changes.length > word.length / 5
}
