// What the updater remembers between runs. A damaged file costs the memory, never the start.

import { mkdirSync, readFileSync, renameSync } from 'node:fs'
import { dirname, isAbsolute } from 'node:path'
import { replaceFile } from '../../common/node/replace-file'
import { isObject } from '../../common/texts'
import type { UpdateLog } from './http'
import type { UpdateChannel, UpdateError } from './records'
import { ARTIFACT_KINDS, type InstallPlan, type Release, UPDATE_CHANNELS } from './releases'
import { isVersion } from './versions'

export interface UpdateStateFile {
  schema: 1
  /** What the user chose; null: nothing yet. */
  channel: UpdateChannel | null
  /** The last one that got an answer. */
  lastCheck: { at: string; channel: UpdateChannel; installedVersion: string; release: Release } | null
  /** Since then, one after the other. */
  failures: { count: number; at: string; error: UpdateError } | null
  download: InstallPlan | null
}

export interface StateStore {
  read(): UpdateStateFile
  /** Throws when the disk refuses. */
  write(state: UpdateStateFile): void
}

export const emptyState = (): UpdateStateFile => ({
  schema: 1,
  channel: null,
  lastCheck: null,
  failures: null,
  download: null,
})

export function fileStore(path: string, log: Pick<UpdateLog, 'warn'>): StateStore {
  function setAside(reason: string): UpdateStateFile {
    log.warn(`${path} ${reason}; starting from a clean state (kept as state.json.corrupt)`)
    try {
      renameSync(path, `${path}.corrupt`)
    } catch {
      // The next write replaces it.
    }
    return emptyState()
  }

  return {
    read() {
      let text: string
      try {
        text = readFileSync(path, 'utf8')
      } catch (error) {
        const { code, message } = error as NodeJS.ErrnoException
        if (code !== 'ENOENT') log.warn(`couldn't read ${path}: ${message}`)
        return emptyState()
      }
      let value: unknown
      try {
        value = JSON.parse(text)
      } catch {
        return setAside("isn't valid JSON")
      }
      const clean = cleanState(value)
      if (!clean) return setAside("isn't schema 1")
      if (clean.dropped.length) {
        log.warn(`dropped invalid saved ${clean.dropped.join(', ')} from ${path}`)
      }
      return clean.state
    },
    write(state) {
      mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
      replaceFile(path, `${JSON.stringify(state, null, 2)}\n`, 0o600)
    },
  }
}

type Check = (value: unknown) => boolean

/** With the names of what was no good; null: nothing of it can be used. */
export function cleanState(value: unknown): { state: UpdateStateFile; dropped: string[] } | null {
  if (!isObject(value) || value.schema !== 1) return null
  const state: Record<string, unknown> = { ...emptyState() }
  const dropped: string[] = []
  for (const [name, isValid] of Object.entries(FIELDS)) {
    const saved = value[name] ?? null
    if (saved === null || isValid(saved)) state[name] = saved
    else dropped.push(name)
  }
  return { state: state as unknown as UpdateStateFile, dropped }
}

const oneOf =
  (values: readonly string[]): Check =>
  value =>
    values.includes(value as string)
const isString: Check = value => typeof value === 'string'
const isText: Check = value => typeof value === 'string' && value !== ''
const isBoolean: Check = value => typeof value === 'boolean'
const isDate: Check = value => typeof value === 'string' && !Number.isNaN(Date.parse(value))
const isSize: Check = value => Number.isSafeInteger(value) && (value as number) > 0
const isPath: Check = value => typeof value === 'string' && isAbsolute(value)
const isHex =
  (length: number): Check =>
  value =>
    typeof value === 'string' && value.length === length && /^[0-9a-f]+$/.test(value)
const orNull =
  (isValid: Check): Check =>
  value =>
    value === null || isValid(value)
const having =
  (fields: Record<string, Check>): Check =>
  value =>
    isObject(value) && Object.entries(fields).every(([name, isValid]) => isValid(value[name]))

const isChannel = oneOf(UPDATE_CHANNELS)
const isKind = oneOf(ARTIFACT_KINDS)
const isError = having({ code: isText, message: isString, retryable: isBoolean, at: isDate })
const isRelease = having({
  product: isText,
  channel: isChannel,
  version: isVersion,
  releasedAt: orNull(isDate),
  minimumVersion: orNull(isVersion),
  notes: having({ title: orNull(isString), summary: orNull(isString), url: orNull(isString) }),
  artifact: having({
    kind: isKind,
    platform: isText,
    arch: isText,
    url: isText,
    fileName: isText,
    size: orNull(isSize),
    sha256: orNull(isHex(64)),
    sha512: orNull(isHex(128)),
    signature: orNull(isString),
  }),
})

const FIELDS: Record<Exclude<keyof UpdateStateFile, 'schema'>, Check> = {
  channel: isChannel,
  lastCheck: having({ at: isDate, channel: isChannel, installedVersion: isVersion, release: isRelease }),
  failures: having({ count: isSize, at: isDate, error: isError }),
  download: having({
    version: isVersion,
    fromVersion: isVersion,
    channel: isChannel,
    kind: isKind,
    platform: isText,
    arch: isText,
    artifactPath: isPath,
    fileName: isText,
    size: isSize,
    sha256: isHex(64),
    checksumVerified: isBoolean,
    signatureVerified: isBoolean,
    signature: orNull(isString),
    appId: isText,
    productName: isText,
    appBundleName: isText,
    targetAppPath: orNull(isString),
    downloadedAt: isDate,
  }),
}
