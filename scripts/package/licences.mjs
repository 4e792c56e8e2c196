// The licences of everything that rides along in a package: most of the libraries are built into few files, where their
// own texts are gone.

import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { root } from '../prepare.mjs'
import { npmFolder } from './node.mjs'

/** The names of files with such texts: LICENSE, licence.md, COPYING, NOTICE.txt … */
const LICENCE_FILE = /^(licen[cs]e|copying|notice|copyright)/i

/** One text with all of them. */
export function licences() {
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8'))
  // The keys are folders such as "node_modules/hono". The project itself has an empty one.
  const libraries = Object.entries(packages)
    .filter(([folder, { dev }]) => folder && !dev && existsSync(join(root, folder)))
    .map(([folder, { version, license }]) => {
      const name = folder.split('node_modules/').at(-1)
      return chapter(`${name} ${version} (${license})`, join(root, folder))
    })
  const nodeFolder = join(dirname(process.execPath), '..')
  const npm = npmFolder()
  const { version: npmVersion, license: npmLicence } = JSON.parse(
    readFileSync(join(npm, 'package.json'), 'utf8'),
  )
  return [
    chapter(`Node.js ${process.version}, https://github.com/nodejs/node/blob/main/LICENSE`, nodeFolder),
    // Its own libraries lie in its folder as they are, each with its text.
    chapter(`npm ${npmVersion} (${npmLicence})`, npm),
    ...libraries,
  ].join('\n')
}

/** A title with all licence texts that lie in the folder. */
function chapter(title, folder) {
  const files = readdirSync(folder, { withFileTypes: true }).filter(
    file => file.isFile() && LICENCE_FILE.test(file.name),
  )
  const texts = files.map(({ name }) => readFileSync(join(folder, name), 'utf8').trim())
  return [`${'='.repeat(80)}\n${title}\n`, ...texts, ''].join('\n')
}
