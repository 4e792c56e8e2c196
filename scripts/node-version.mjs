// Ends a start on a Node.js that is too old, before anything is loaded that such a one doesn't know: it is imported first.

import { readFileSync } from 'node:fs'

const { engines } = JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8'))

/** Whether a range such as "^20.19.0 || >=22.12.0" has the version.
 * @type {(version: string, range: string) => boolean} */
export function isIn(version, range) {
  const [major, minor] = version.split('.').map(Number)
  return range.split('||').some(part => {
    const [, sign, from, least] = /(\^|>=)(\d+)\.(\d+)/.exec(part)
    const isLater = major > Number(from) && sign === '>='
    return isLater || (major === Number(from) && minor >= Number(least))
  })
}

if (!isIn(process.versions.node, engines.node)) {
  console.error(
    `Plovin Arbenza needs Node.js ${engines.node.replace(/\^|>=/g, '').replace(' || ', ' or newer, or ')} or newer, and this is ${process.versions.node}.\n` +
      'Install one from https://nodejs.org and start again.',
  )
  process.exit(1)
}
