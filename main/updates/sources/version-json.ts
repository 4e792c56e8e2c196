// Reads "version.json", which only has the file names of the newest
// installers. It has no checksums and no signatures to verify them with.

import { isObject } from '../../../common/texts'
import type { UpdateConfig } from '../config'
import { UpdateFailure } from '../failures'
import { head, type UpdateTransport } from '../http'
import type { UpdateChannel } from '../records'
import type { ArtifactKind, Release, ReleaseSource } from '../releases'
import { isNewerVersion, isVersion } from '../versions'
import { invalidResponse, lastSegment, type ReleaseContext, readReleaseFile, requestOptions } from './context'

/** The part of the file for one system. */
type Section = Record<string, unknown>

/** The field of a section that names the channel's newest installer. */
const CHANNEL_FIELDS: Record<UpdateChannel, string> = {
  primary: 'current_version',
  beta: 'beta_channel',
}
/** How the files call the section for a system. */
const SECTION_NAMES: Record<string, string[]> = {
  darwin: ['mac', 'darwin', 'macos'],
  win32: ['windows', 'win32', 'win'],
}
/** "Plovin Arbenza-1.4.0-arm64.zip" */
const FILE_NAME =
  /^[a-z\d][a-z\d._ -]*?-(\d+\.\d+\.\d+(?:-[a-z\d.-]+?)?(?:\+[a-z\d.-]+?)?)-(arm64|x64|universal)\.(dmg|zip|exe|appimage)$/i
/** Of an installer's file name or address, in characters. */
const LONGEST_ADDRESS = 1024
/** Statuses with which a server says that it has no such file. */
const NOT_THERE = new Set([404, 410])

export const versionJsonSource = (config: UpdateConfig, http: UpdateTransport): ReleaseSource => ({
  name: 'version-json',
  async latest(channel, signal) {
    const { body, context } = await readReleaseFile(
      'version.json',
      config,
      channel,
      http,
      signal,
      decodeVersionJson,
    )
    const release = parseVersionJson(body, context)
    if (!isNewerVersion(release.version, config.currentVersion)) return release

    const { artifact, version } = release
    const options = requestOptions(config, channel, signal)
    const { size, url } = await head(artifact.url, options, http).catch((failure: UpdateFailure) => {
      if (!NOT_THERE.has(failure.status ?? 0)) throw failure
      const message = `version.json announces ${version}, but ${artifact.fileName} isn't on the server yet.`
      throw new UpdateFailure('no_artifact', message, { retryable: true, status: failure.status })
    })
    if (!context.allowUrl(url)) {
      throw invalidResponse(`version.json installer redirects to ${url}, which isn't allowed (https only).`)
    }
    return { ...release, artifact: { ...artifact, size } }
  },
})

/** Reads the file's text. In some of these files, the name of a section has a colon too many: `"mac:": {`. */
export const decodeVersionJson = (text: string): unknown =>
  JSON.parse(text.replace(/"([A-Za-z][A-Za-z\d]*):"(\s*)\{/g, '"$1":$2{'))

const invalidVersionJson = (reason: string) => invalidResponse(`version.json ${reason}.`)

export function parseVersionJson(body: unknown, context: ReleaseContext): Release {
  if (!isObject(body)) throw invalidVersionJson("isn't a JSON object")
  const { product, channel, platform, arch, kinds } = context
  const section = channelBody(platform, body)
  const entry = newestEntry(section, context)
  const { version, kind, fileName, url } = entry

  if (!kinds.includes(kind) || (entry.arch !== arch && entry.arch !== 'universal')) {
    const message = `Release ${version} is ${fileName}, not an installer for ${platform}/${arch}.`
    throw new UpdateFailure('no_artifact', message)
  }

  const unknownFacts = { size: null, sha256: null, sha512: null, signature: null }
  return {
    product,
    channel,
    version,
    releasedAt: null,
    minimumVersion: null,
    notes: { title: null, summary: null, url: null },
    artifact: { kind, platform, arch: entry.arch, url, fileName, ...unknownFacts },
  }
}

/**
 * The newest installer for the channel. People on the beta channel
 * get a release as soon as it is newer than the last beta.
 */
function newestEntry(section: Section, context: ReleaseContext): Entry {
  const entry = entryOf(section, CHANNEL_FIELDS[context.channel], context)
  if (context.channel !== 'beta' || !('current_version' in section)) return entry
  try {
    const primary = entryOf(section, 'current_version', context)
    return isNewerVersion(primary.version, entry.version) ? primary : entry
  } catch {
    // What is wrong with the release is no matter to those who can have the beta.
    return entry
  }
}

/** The section for a system. A file without sections is one itself, for all systems. */
function channelBody(platform: string, body: Section): Section {
  const sections = Object.entries(body).filter((member): member is [string, Section] => isSection(member[1]))
  if (!sections.length) return body
  const names = SECTION_NAMES[platform] ?? ['linux', platform]
  const [, section] = sections.find(([name]) => names.includes(platformKeyOf(name))) ?? []
  if (!section) throw new UpdateFailure('no_artifact', `version.json has no installer for ${platform}.`)
  return section
}

const isSection = (value: unknown): value is Section =>
  isObject(value) && Object.values(CHANNEL_FIELDS).some(field => typeof value[field] === 'string')

const platformKeyOf = (name: string): string => name.trim().replace(/:+$/, '').toLowerCase()

/** An installer, as far as its file name says. */
interface Entry {
  version: string
  arch: string
  kind: ArtifactKind
  url: string
  fileName: string
}

function entryOf(section: Section, field: string, { url: base, allowUrl }: ReleaseContext): Entry {
  const value = section[field]
  if (typeof value !== 'string' || !value.trim() || value.length > LONGEST_ADDRESS) {
    throw invalidVersionJson(`has no ${field}`)
  }
  const address = value.trim()
  if (!URL.canParse(address, base)) {
    throw invalidVersionJson(`${field} "${address}" isn't a file name or URL`)
  }
  const url = new URL(address, base).href
  if (!allowUrl(url)) throw invalidVersionJson(`${field} points to ${url}, which isn't allowed (https only)`)
  const fileName = lastSegment(url)
  const [, version, arch, extension] = FILE_NAME.exec(fileName) ?? []
  if (!isVersion(version)) {
    const form = '<name>-<version>-<arch>.dmg|.zip|.exe|.AppImage'
    throw invalidVersionJson(`${field} "${address}" doesn't name an installer as ${form}`)
  }
  return { version, arch: arch!, kind: extension!.toLowerCase() as ArtifactKind, url, fileName }
}
