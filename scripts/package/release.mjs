// Signs packages, and lists them in the file that installations look into for a newer version.

import { createHash, createPrivateKey, createPublicKey, generateKeyPairSync, sign } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const PRODUCT = 'plovin-arbenza-client'
/** Installations check the same lines: main/updates/download/verify.ts. */
const PAYLOAD_TAG = 'plovin-update.v1'

export function signingKey(file) {
  if (!existsSync(file)) {
    mkdirSync(dirname(file), { recursive: true })
    const { privateKey } = generateKeyPairSync('ed25519')
    writeFileSync(file, privateKey.export({ format: 'pem', type: 'pkcs8' }), { mode: 0o600, flag: 'wx' })
  }
  const key = createPrivateKey(readFileSync(file))
  if (key.asymmetricKeyType !== 'ed25519') throw new Error(`${file} holds another kind of key than Ed25519.`)
  const publicKey = createPublicKey(key).export({ format: 'der', type: 'spki' }).toString('base64')
  return { key, publicKey }
}

const numbers = version => version.split(/[-+]/)[0].split('.').map(Number)

function isOlder(version, other) {
  const ours = numbers(version)
  const theirs = numbers(other)
  const at = ours.findIndex((number, place) => number !== theirs[place])
  return at >= 0 && ours[at] < theirs[at]
}

/**
 * Gives the file its name, and only then its place in the list. `build` names what the package was built from: made again from the
 * same, with other settings or none, it takes the place of the one before.
 * @param {string} folder
 * @param {{ version: string, fileName: string, unfinished: string, key: { key: import('node:crypto').KeyObject }, build?: string, arch?: string }} release
 */
export function addRelease(folder, { version, fileName, unfinished, key, build, arch = process.arch }) {
  const data = readFileSync(unfinished)
  const sha256 = createHash('sha256').update(data).digest('hex')
  const list = join(folder, 'latest.json')
  const before = existsSync(list) ? JSON.parse(readFileSync(list, 'utf8')) : null
  if (before && isOlder(version, before.version)) {
    rmSync(unfinished)
    return { added: false, message: `${before.version} is released already, and ${version} is older.` }
  }
  const same = before?.version === version ? before : null
  const isThis = entry => entry.platform === 'linux' && entry.arch === arch
  const there = same?.artifacts.find(isThis)
  const isSameBuild = build !== undefined && there?.build === build
  if (there && there.sha256 !== sha256 && !isSameBuild) {
    rmSync(unfinished)
    const message = `${version} is there already, with other contents. Give the new one another version in package.json.`
    return { added: false, message }
  }
  const payload = [PAYLOAD_TAG, PRODUCT, version, 'linux', arch, sha256].join('\n')
  const artifact = {
    platform: 'linux',
    arch,
    kind: 'zip',
    url: fileName,
    size: statSync(unfinished).size,
    sha256,
    ...(build && { build }),
    signature: sign(null, Buffer.from(payload), key.key).toString('base64'),
  }
  renameSync(unfinished, join(folder, fileName))
  const release = {
    schemaVersion: 1,
    product: PRODUCT,
    channel: 'primary',
    version,
    releasedAt: new Date().toISOString(),
    notes: {},
    ...same,
    artifacts: [...(same?.artifacts.filter(entry => !isThis(entry)) ?? []), artifact],
  }
  writeFileSync(`${list}.part`, `${JSON.stringify(release, null, 2)}\n`)
  renameSync(`${list}.part`, list)
  return { added: true, message: null }
}
