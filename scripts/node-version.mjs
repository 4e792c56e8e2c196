// Importing this file ends a start on a Node.js that is too old. It comes first: the other imports may use what such a
// version doesn't know, and would fail without a word that helps.

import { readFileSync } from 'node:fs'

const { engines } = JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8'))

/** Whether a version such as "22.12.0" is in a range such as "^20.19.0 || >=24.0.0".
 * @type {(version: string, range: string) => boolean} */
export function isInRange(version, range) {
  const [major, minor] = version.split('.').map(Number)
  return range.split('||').some(part => {
    const [, sign, oldestMajor, oldestMinor] = /(\^|>=)(\d+)\.(\d+)/.exec(part)
    if (major === Number(oldestMajor)) return minor >= Number(oldestMinor)
    return sign === '>=' && major > Number(oldestMajor)
  })
}

/** A range as people read it: "20 (from 20.19), 24 or newer" for "^20.19.0 || >=24.0.0".
 * @type {(range: string) => string} */
const rangeInWords = range =>
  range
    .split(' || ')
    .map(part => part.replace(/^\^(\d+)\.(\d+).*/, '$1 (from $1.$2)').replace(/^>=(\d+).*/, '$1 or newer'))
    .join(', ')

if (!isInRange(process.versions.node, engines.node)) {
  console.error(
    `Plovin Arbenza runs on Node.js ${rangeInWords(engines.node)}, and this is ${process.versions.node}.\n` +
      'Install one from https://nodejs.org and start again.',
  )
  process.exit(1)
}
