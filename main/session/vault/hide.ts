// Keeps the values of secrets out of everything that is logged, shown or sent.

import { remember } from '../../core/process'

/** Settings rather than secrets. Documents are full of them: hidden there, they would be given away. */
const ORDINARY = ['production', 'development', 'localhost', 'workspace', 'postgres']

const KEY_FILE = /-----BEGIN [^-]+-----(.*?)-----END /gs
const KEY_LINE = /^[\w+/=]{20,}$/
const LONG_WORD = /[\w+/=-]{24,}/g

export function hide(name: string, value: string): void {
  if (ORDINARY.includes(value.trim())) return
  remember(name, value)
  for (const key of keysIn(value)) remember(name, key)
}

/**
 * The keys inside a value, each as good as the whole: programs print a key line by line, or take it out of a file of
 * settings. The settings around it are ordinary text, which many documents have.
 */
function keysIn(value: string): string[] {
  const text = value.replace(/\\[rn]/g, '\n')
  const lines = [...text.matchAll(KEY_FILE)].flatMap(([, key = '']) => key.split(/\s+/))
  return [...lines.filter(line => KEY_LINE.test(line)), ...(text.match(LONG_WORD) ?? []).filter(isRandom)]
}

/** Random characters change between small letters, capitals and digits all the time, words and paths don't. */
function isRandom(word: string): boolean {
  const changes = word.match(/[a-z](?=[A-Z\d])|[A-Z](?=[a-z\d])|\d(?=[A-Za-z])/g) ?? []
  return changes.length > word.length / 5
}
