// What the updater remembers between runs. When the file is damaged,
// it begins without it: the application starts all the same.

import { mkdirSync, readFileSync, renameSync } from 'node:fs'
import { dirname, isAbsolute } from 'node:path'
import { z } from 'zod'
import { replaceFile } from '../../common/node/replace-file'
import { isObject } from '../../common/texts'
import type { UpdateLog } from './http'
import type { UpdateChannel, UpdateError } from './records'
import { ARTIFACT_KINDS, type InstallPlan, type Release, UPDATE_CHANNELS } from './releases'
import { isVersion } from './versions'

/**
 * Every field but schema may be null by itself, so a state can hold a chosen channel and no check
 * yet.
 */
export interface UpdateStateFile {
  /**
   * cleanState refuses any other number, and read then sets the whole file aside. Raising it
   * therefore drops what users have saved, unless cleanState learns to convert the old form.
   */
  schema: 1
  /** The channel that the user has chosen. Null: none yet. */
  channel: UpdateChannel | null
  /** The last check that got an answer. */
  lastCheck: { at: string; channel: UpdateChannel; installedVersion: string; release: Release } | null
  /** How many checks have failed since, with the last error. */
  failures: { count: number; at: string; error: UpdateError } | null
  /** A verified installer that waits to be installed. */
  download: InstallPlan | null
}

export interface StateStore {
  read(): UpdateStateFile
  /** Throws when the disk refuses. */
  write(state: UpdateStateFile): void
}

/**
 * A function and not a constant, so that callers get an object of their own to fill, as cleanState
 * does.
 */
export const emptyState = (): UpdateStateFile => ({
  schema: 1,
  channel: null,
  lastCheck: null,
  failures: null,
  download: null,
})

export function fileStore(path: string, log: Pick<UpdateLog, 'warn'>): StateStore {
  // Moves the damaged file away so that the next write doesn't destroy what was in it. The copy of
  // an earlier damaged file is overwritten.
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
        // ENOENT is the ordinary first run and needs no warning. After another error, such as a
        // refused permission, the file stays where it is, as its content may be good.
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
      // One bad field doesn't condemn the file: the others are used, and the file isn't renamed.
      if (clean.dropped.length) {
        log.warn(`dropped invalid saved ${clean.dropped.join(', ')} from ${path}`)
      }
      return clean.state
    },
    write(state) {
      // Nothing else here makes the directory, so the first write has to. With recursive, one that
      // exists is no error.
      mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
      replaceFile(path, `${JSON.stringify(state, null, 2)}\n`, { mode: 0o600 })
    },
  }
}

/** What can be used of a saved state. `dropped` names the fields that can't. Null: it isn't such a state at all. */
export function cleanState(value: unknown): { state: UpdateStateFile; dropped: string[] } | null {
  if (!isObject(value) || value.schema !== 1) return null
  const state: Record<string, unknown> = { ...emptyState() }
  const dropped: string[] = []
  // Fields are judged one by one. From { schema: 1, channel: 5, failures: null } the channel stays
  // null, dropped is ['channel'], and the rest is kept.
  for (const [name, shape] of Object.entries(FIELD_SHAPES)) {
    const saved = value[name] ?? null
    // The saved value itself is kept, not the parsed copy, so keys that a nested shape doesn't
    // know survive.
    if (saved === null || shape.safeParse(saved).success) state[name] = saved
    else dropped.push(name)
  }
  return { state: state as unknown as UpdateStateFile, dropped }
}

const text = z.string().min(1)
const textOrNull = z.string().nullable()
const date = z.string().refine(value => !Number.isNaN(Date.parse(value)))
/**
 * Zero is refused, also for failures.count: no failures means that the whole field is null.
 */
const size = z.int().positive()
const hex = (length: number) =>
  z
    .string()
    .length(length)
    .regex(/^[0-9a-f]+$/)
const version = z.string().refine(isVersion)
const channel = z.enum(UPDATE_CHANNELS)
const kind = z.enum(ARTIFACT_KINDS)

/**
 * Nullable facts must be there as null. One missing key fails the shape and costs the whole
 * lastCheck.
 */
const release = z.object({
  product: text,
  channel,
  version,
  releasedAt: date.nullable(),
  minimumVersion: version.nullable(),
  notes: z.object({ title: textOrNull, summary: textOrNull, url: textOrNull }),
  artifact: z.object({
    kind,
    platform: text,
    arch: text,
    url: text,
    fileName: text,
    size: size.nullable(),
    sha256: hex(64).nullable(),
    sha512: hex(128).nullable(),
    signature: textOrNull,
  }),
})

/**
 * The Record type demands a shape for each new field of the state, but doesn't compare the shape
 * with the field's type: keep the two in step by hand.
 */
const FIELD_SHAPES: Record<Exclude<keyof UpdateStateFile, 'schema'>, z.ZodType> = {
  channel,
  lastCheck: z.object({ at: date, channel, installedVersion: version, release }),
  failures: z.object({
    count: size,
    at: date,
    error: z.object({ code: text, message: z.string(), retryable: z.boolean(), at: date }),
  }),
  download: z.object({
    version,
    fromVersion: version,
    channel,
    kind,
    platform: text,
    arch: text,
    artifactPath: z.string().refine(isAbsolute),
    fileName: text,
    size,
    sha256: hex(64),
    checksumVerified: z.boolean(),
    signatureVerified: z.boolean(),
    signature: textOrNull,
    appId: text,
    productName: text,
    appBundleName: text,
    targetAppPath: textOrNull,
    downloadedAt: date,
  }),
}
