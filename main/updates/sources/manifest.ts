// Reads "latest.json", a list of signed installers for all systems.

import { isObject } from '../../../common/texts'
import type { UpdateConfig } from '../config'
import { UpdateFailure } from '../failures'
import type { UpdateTransport } from '../http'
import type { ArtifactKind, Release, ReleaseArtifact, ReleaseSource } from '../releases'
import { isVersion, plainVersion } from '../versions'
import { invalidResponse, lastSegment, type ReleaseContext, readReleaseFile } from './context'

/** How many characters of the notes are read. */
const LONGEST = { url: 2048, title: 200, summary: 4000 }

/**
 * Nothing is requested until `latest` is called, and a call reads the file anew. The address that
 * it was finally served from is checked before the parsing, because relative installer addresses
 * are resolved against it.
 */
export const manifestSource = (config: UpdateConfig, http: UpdateTransport): ReleaseSource => ({
  name: 'manifest-v1',
  async latest(channel, signal) {
    const { body, context } = await readReleaseFile('Release manifest', config, channel, http, signal)
    return parseManifest(body, context)
  },
})

const invalidManifest = (reason: string) => invalidResponse(`Release manifest ${reason}.`)

/**
 * Works without the network, so it can be called with a plain object and a context. A manifest
 * that breaks a rule throws `invalid_response`; one that is in order but has nothing for this
 * computer throws `no_artifact`. The schema comes first, since the other fields are read by the
 * rules of schema 1.
 */
export function parseManifest(body: unknown, context: ReleaseContext): Release {
  if (!isObject(body)) throw invalidManifest("isn't a JSON object")
  const { schemaVersion, artifacts } = body
  if (schemaVersion !== 1) {
    // The number 2 gives "newer than this app understands". The text "1" gives "has no
    // schemaVersion 1", because the comparison doesn't convert types.
    const isNewer = typeof schemaVersion === 'number' && schemaVersion > 1
    throw invalidManifest(
      isNewer ? `uses schema ${schemaVersion}, newer than this app understands` : 'has no schemaVersion 1',
    )
  }
  if (body.product !== context.product) {
    throw invalidManifest(`is for "${body.product}", not ${context.product}`)
  }
  if (body.channel !== context.channel) {
    throw invalidManifest(`is for channel "${body.channel}", not ${context.channel}`)
  }
  const version = versionOf(body, 'version')
  // The loose comparison takes a missing field and an explicit null alike: there is no minimum.
  // Anything else has to be a version.
  const minimumVersion = body.minimumVersion == null ? null : versionOf(body, 'minimumVersion')
  if (!Array.isArray(artifacts)) throw invalidManifest('has no artifacts list')

  // Entries for other systems are dropped before their addresses and checksums are read, so a
  // mistake in one of them doesn't spoil the release. Of the rest, the lowest rank wins, and the
  // earlier entry wins a tie, as the sort is stable. When the winner turns out to be invalid, the
  // manifest is refused; the next best isn't tried.
  const [entry] = artifacts
    .filter(isObject)
    .filter(installer => installer.platform === context.platform && rank(installer, context) !== null)
    .sort((one, other) => rank(one, context)! - rank(other, context)!)
  if (!entry) {
    const missing = `${context.kinds.join(' or ')} installer for ${context.platform}/${context.arch}`
    throw new UpdateFailure('no_artifact', `Release ${version} has no ${missing}.`)
  }
  return {
    product: context.product,
    channel: context.channel,
    version,
    minimumVersion,
    releasedAt: optionalDate(body.releasedAt, 'releasedAt'),
    notes: notesOf(body.notes, context.allowUrl),
    artifact: artifactOf(entry, context),
  }
}

function versionOf(body: Record<string, unknown>, field: string): string {
  const version = body[field]
  // Throws before `plainVersion` gets a value that isn't a version. "v1.4.0" comes out as "1.4.0".
  if (!isVersion(version)) throw invalidManifest(`${field} "${version}" isn't semver`)
  return plainVersion(version)
}

/**
 * The best installer for this computer has the lowest rank: it is of the preferred kind, and made for this very
 * processor. Null when it doesn't run here.
 */
function rank({ kind, arch }: Record<string, unknown>, context: ReleaseContext): number | null {
  // With the kinds zip and dmg on arm64, a zip for arm64 has 0, a universal zip 1, a dmg for arm64
  // 2 and a universal dmg 3. Doubling the position leaves room for the processor without letting
  // it outweigh the kind.
  const kindRank = context.kinds.indexOf(kind as ArtifactKind)
  if (kindRank < 0 || (arch !== context.arch && arch !== 'universal')) return null
  return kindRank * 2 + (arch === context.arch ? 0 : 1)
}

function artifactOf(entry: Record<string, unknown>, context: ReleaseContext): ReleaseArtifact {
  // The casts of `kind` and `arch` hold because `rank` has let through known kinds and fitting
  // processors.
  const kind = entry.kind as ArtifactKind
  const address = typeof entry.url === 'string' ? entry.url.trim() : ''
  if (!address) throw invalidManifest('installer has no url')
  // `new URL` would throw a TypeError of its own, so the address is tried first. "app-1.4.0.zip"
  // in a manifest from /a/latest.json becomes /a/app-1.4.0.zip on the same server.
  if (!URL.canParse(address, context.url)) throw invalidManifest(`installer url "${address}" isn't a URL`)
  const url = new URL(address, context.url).href
  // Checks the resolved address, since an absolute one in the manifest replaces the server
  // altogether.
  if (!context.allowUrl(url)) throw invalidManifest(`installer url ${url} isn't allowed (https only)`)
  const size = entry.size ?? null
  // Null means that the size isn't known. Zero, fractions and numbers in quotes are refused.
  if (size !== null && !(Number.isSafeInteger(size) && (size as number) > 0)) {
    throw invalidManifest("installer size isn't a positive whole number")
  }
  const signature = signatureOf(entry.signature)
  return {
    kind,
    platform: context.platform,
    arch: entry.arch as string,
    url,
    size: size as number | null,
    signature,
    fileName: fileNameOf(entry.fileName, url, kind),
    sha256: hex(entry.sha256, 'sha256', { length: 64, isRequired: true }),
    sha512: hex(entry.sha512, 'sha512', { length: 128, isRequired: false }),
  }
}

function signatureOf(value: unknown): string | null {
  if (value == null) return null
  // An empty signature is refused, not taken as missing: the pattern wants at least one character.
  // Spaces around it count towards the 1024.
  const isBase64 =
    typeof value === 'string' && value.length <= 1024 && /^[A-Za-z0-9+/]+={0,2}$/.test(value.trim())
  if (!isBase64) throw invalidManifest("installer signature isn't base64")
  return value.trim()
}

function fileNameOf(raw: unknown, address: string, kind: ArtifactKind): string {
  const name = typeof raw === 'string' ? raw.trim() : lastSegment(address)
  // Checked after `lastSegment` has decoded the address, because "%2F" becomes a slash only then.
  // An address without a readable name gives an empty text, which fails here too. The ending may
  // be in capitals.
  const isPlain =
    name.length > 0 &&
    name.length <= 255 &&
    !/[/\\\0]/.test(name) &&
    !name.startsWith('.') &&
    name.toLowerCase().endsWith(`.${kind}`)
  if (!isPlain) throw invalidManifest(`installer file name "${name}" isn't a plain .${kind} file name`)
  return name
}

function notesOf(value: unknown, allowUrl: (address: string) => boolean): Release['notes'] {
  if (value == null) return { title: null, summary: null, url: null }
  if (!isObject(value)) throw invalidManifest('notes is not an object')
  const text = (name: keyof typeof LONGEST) => optionalText(value[name], `notes.${name}`, LONGEST[name])
  const address = text('url')
  const title = text('title')
  const summary = text('summary')
  const url = address && URL.canParse(address) ? new URL(address) : null
  // A link that can't be shown is left out, and the release stays usable. Https links may lead to
  // any server, http links just to where `allowUrl` permits it.
  const isShown = url && (url.protocol === 'https:' || (url.protocol === 'http:' && allowUrl(url.href)))
  return { title, summary, url: isShown ? url.href : null }
}

function optionalText(value: unknown, field: string, max: number): string | null {
  if (value == null) return null
  if (typeof value !== 'string') throw invalidManifest(`field ${field} isn't text`)
  // Text that is too long is cut, not refused. Nothing but spaces becomes null.
  return value.trim().slice(0, max) || null
}

function optionalDate(value: unknown, field: string): string | null {
  if (value == null) return null
  // What isn't text becomes NaN, so it ends in the same failure as an unreadable date.
  const time = typeof value === 'string' ? Date.parse(value) : Number.NaN
  if (Number.isNaN(time)) throw invalidManifest(`field ${field} isn't a date`)
  return new Date(time).toISOString()
}

/** Reads a field with hexadecimal digits. */
function hex(
  value: unknown,
  field: string,
  { length, isRequired }: { length: number; isRequired: boolean },
): string | null {
  if (value == null) {
    if (isRequired) throw invalidManifest(`installer has no ${field}`)
    return null
  }
  const text = typeof value === 'string' ? value.trim().toLowerCase() : ''
  // The length also rules out the empty text, which stands for values of another type and would
  // match the pattern.
  if (text.length !== length || !/^[0-9a-f]*$/.test(text)) {
    throw invalidManifest(`installer ${field} isn't ${length} hex digits`)
  }
  return text
}
