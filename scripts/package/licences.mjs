// The licences of everything that rides along in a package: most of the libraries are built into few files, where their
// own texts are gone.

import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { root } from '../prepare.mjs'

const LICENCE = /^(licen[cs]e|copying|notice|copyright)/i

export function licences() {
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8'))
  const libraries = Object.entries(packages)
    .filter(([place, { dev }]) => place && !dev && existsSync(join(root, place)))
    .map(([place, { version, license }]) =>
      chapter(`${place.split('node_modules/').at(-1)} ${version} (${license})`, join(root, place)),
    )
  const node = join(dirname(process.execPath), '..')
  return [
    chapter(`Node.js ${process.version}, https://github.com/nodejs/node/blob/main/LICENSE`, node),
    ...libraries,
  ].join('\n')
}

function chapter(title, folder) {
  const files = readdirSync(folder, { withFileTypes: true }).filter(
    file => file.isFile() && LICENCE.test(file.name),
  )
  const texts = files.map(({ name }) => readFileSync(join(folder, name), 'utf8').trim())
  return [`${'='.repeat(80)}\n${title}\n`, ...texts, ''].join('\n')
}
