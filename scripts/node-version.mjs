// Ends a start on a Node.js that is too old, before anything is loaded that such a one doesn't know: it is imported first.

import { readFileSync } from 'node:fs'

const { engines } = JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8'))

/** Whether a range such as "^20.19.0 || >=24.0.0" has the version.
 * @type {(version: string, range: string) => boolean} */
export function isIn(version, range) {
  const [major, minor] = version.split('.').map(Number)
  return range.split('||').some(part => {
    const [, sign, from, least] = /(\^|>=)(\d+)\.(\d+)/.exec(part)
    const isLater = major > Number(from) && sign === '>='
    return isLater || (major === Number(from) && minor >= Number(least))
  })
}

/** @type {(range: string) => string} */
export const inWords = range =>
  range
    .split(' || ')
    .map(part => part.replace(/^\^(\d+)\.(\d+).*/, '$1 (from $1.$2)').replace(/^>=(\d+).*/, '$1 or newer'))
    .join(', ')

if (!isIn(process.versions.node, engines.node)) {
  console.error(
    `Plovin Arbenza runs on Node.js ${inWords(engines.node)}, and this is ${process.versions.node}.\n` +
      'Install one from https://nodejs.org and start again.',
  )
  process.exit(1)
}
