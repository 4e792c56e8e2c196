// Signs packages, and lists them in the file that installations look into for a newer version.

import { createHash, createPrivateKey, createPublicKey, generateKeyPairSync, sign } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const PRODUCT = 'plovin-arbenza-client'
/** Begins what is signed. Installations put the same lines together to check it, in main/updates/download/verify.ts. */
const PAYLOAD_TAG = 'plovin-update.v1'

/** The key in this file, which is made when it isn't there. `publicKey` is as installations get it, in base64. */
export function signingKey(file) {
  if (!existsSync(file)) {
    mkdirSync(dirname(file), { recursive: true })
    const { privateKey } = generateKeyPairSync('ed25519')
    writeFileSync(file, privateKey.export({ format: 'pem', type: 'pkcs8' }), { mode: 0o600, flag: 'wx' })
  }
  const privateKey = createPrivateKey(readFileSync(file))
  if (privateKey.asymmetricKeyType !== 'ed25519') {
    throw new Error(`${file} holds another kind of key than Ed25519.`)
  }
  const publicKey = createPublicKey(privateKey).export({ format: 'der', type: 'spki' }).toString('base64')
  return { privateKey, publicKey }
}

/** [1, 4, 2] for "1.4.2-beta". */
const versionNumbers = version => version.split(/[-+]/)[0].split('.').map(Number)

function isOlder(version, other) {
  const ours = versionNumbers(version)
  const theirs = versionNumbers(other)
  const firstDifference = ours.findIndex((number, index) => number !== theirs[index])
  return firstDifference >= 0 && ours[firstDifference] < theirs[firstDifference]
}

/**
 * Signs a package, gives its file the final name, and only then puts it into the list of the newest release. Answers null,
 * or why the package can't be released: then its file is deleted.
 *
 * `build` names what the package was built from. Made again from the same sources, with other settings, it takes the place
 * of the one before.
 * @param {string} folder
 * @param {{ version: string, fileName: string, unfinished: string, key: { privateKey: import('node:crypto').KeyObject }, build?: string, arch?: string }} release
 * @returns {string | null}
 */
export function addRelease(folder, { version, fileName, unfinished, key, build, arch = process.arch }) {
  const sha256 = createHash('sha256').update(readFileSync(unfinished)).digest('hex')
  const listFile = join(folder, 'latest.json')
  const newest = existsSync(listFile) ? JSON.parse(readFileSync(listFile, 'utf8')) : null
  if (newest && isOlder(version, newest.version)) {
    rmSync(unfinished)
    return `${newest.version} is released already, and ${version} is older.`
  }

  // Another kind of computer may have added its package to this version before.
  const sameVersion = newest?.version === version ? newest : null
  const isForThisSystem = artifact => artifact.platform === 'linux' && artifact.arch === arch
  const existing = sameVersion?.artifacts.find(isForThisSystem)
  const isSameBuild = build !== undefined && existing?.build === build
  if (existing && existing.sha256 !== sha256 && !isSameBuild) {
    rmSync(unfinished)
    return `${version} is there already, with other contents. Give the new one another version in package.json.`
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
    signature: sign(null, Buffer.from(payload), key.privateKey).toString('base64'),
  }
  renameSync(unfinished, join(folder, fileName))

  const otherArtifacts = sameVersion?.artifacts.filter(each => !isForThisSystem(each)) ?? []
  const release = {
    schemaVersion: 1,
    product: PRODUCT,
    channel: 'primary',
    version,
    releasedAt: new Date().toISOString(),
    notes: {},
    // Of a version that is released already, its date and its notes stay.
    ...sameVersion,
    artifacts: [...otherArtifacts, artifact],
  }
  writeFileSync(`${listFile}.part`, `${JSON.stringify(release, null, 2)}\n`)
  renameSync(`${listFile}.part`, listFile)
  return null
}
