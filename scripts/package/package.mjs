// `npm run package`: makes an installation for people who have no checkout, and the signed release that updates theirs.
//
//   npm run package -- FOLDER     where a web server finds the releases; a team's server has them in its own folder
//
// It is for the system and processor that it is made on. Another machine adds its own to the same release.

import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import { ensureBuild, ensureDependencies, root } from '../prepare.mjs'
import { canPack } from '../zip.mjs'
import { layOut, zipInstallation } from './layout.mjs'
import { whyNotPortable } from './node.mjs'
import { addRelease, signingKey } from './release.mjs'
import { remarksOn, sharedSettings, whyUseless } from './settings.mjs'

function stop(message) {
  console.error(message)
  process.exit(1)
}

if (process.platform !== 'linux') {
  stop('Packages are made on Linux, for Linux. Elsewhere the application runs from its checkout.')
}
const nodeProblem = whyNotPortable()
if (nodeProblem) stop(nodeProblem)
if (!canPack()) {
  stop('A package is a zip file, and neither zip nor python3 was found. Install one of them and start again.')
}

const keyFile = process.env.PLOVIN_UPDATE_SIGNING_KEY?.trim()
if (!keyFile || resolve(keyFile).startsWith(`${root}/`)) {
  stop(
    'Say where the key lies that signs releases, outside the checkout: PLOVIN_UPDATE_SIGNING_KEY=~/plovin-update.pem\n' +
      'It is made when it isn’t there. Keep it: installations accept no other.',
  )
}

const releases = resolve(process.argv[2] ?? join(root, 'dist', 'releases'))
const settings = sharedSettings(process.env, releases)
const problem = whyUseless(settings)
if (problem) stop(problem)
const key = signingKey(resolve(keyFile))

ensureDependencies()
const build = ensureBuild()
const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))

const workFolder = mkdtempSync(join(tmpdir(), 'plovin-package-'))
// `stop` ends the process at once, without any `finally`.
process.on('exit', () => rmSync(workFolder, { recursive: true, force: true }))
layOut(workFolder, {
  version,
  build,
  settings: {
    ...settings,
    PLOVIN_UPDATE_SOURCE: 'manifest-v1',
    PLOVIN_UPDATE_PUBLIC_KEY: key.publicKey,
  },
})

// Where installations look for a newer version.
const folder = join(releases, 'plovin-arbenza-client', 'primary')
mkdirSync(folder, { recursive: true })
const fileName = `plovin-arbenza-${version}-linux-${process.arch}.zip`
const unfinished = join(folder, `.${fileName}.part`)
rmSync(unfinished, { force: true })
if (!zipInstallation(workFolder, unfinished)) stop('The package couldn’t be zipped.')
const refusal = addRelease(folder, {
  version,
  fileName,
  unfinished,
  key,
  build: basename(build),
})
if (refusal) stop(refusal)

console.log(`${join(folder, fileName)}\n\nWhoever unpacks it starts plovin-arbenza/plovin-arbenza.`)
for (const remark of remarksOn(settings)) console.log(remark)
