// The tool that reads the application's own settings files. Only files on a list can be read, and secrets and people's messages to
// each other are left out.

import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { fieldsOf } from '../../../../common/json'
import { shell } from '../../../core/shell'
import { type SupportErrorCode, type SupportTool, SupportToolError } from '../tool'
import { givenArgs } from './arguments'
import { openPlain } from './open-plain'
import { jsonBlocks } from './results'
import { schema, text } from './schema'

const MAX_BYTES = 2 * 1024 * 1024
const MAX_DEPTH = 20
/** Below a secret's name, as in "credentials", these fields tell whose it is and where it counts. */
const ABOUT_SECRET =
  /^(?:id|kind|type|name|label|user|username|login|email|host|url|(?:created|expires|updated)At)$/i
const SECRET_KEY = /token|secret|passw|apikey|api_key|credential|private|bearer|cookie|authorization/i

interface AllowedFile {
  name: string | RegExp
  /** Picks what is shown of the content. Without it, everything is. */
  show?: (content: unknown) => unknown
}

const onlyFields =
  (...keys: string[]) =>
  (content: unknown) => {
    const allFields = fieldsOf(content)
    return Object.fromEntries(
      keys.filter(key => Object.hasOwn(allFields, key)).map(key => [key, allFields[key]]),
    )
  }

/** A support person can be a colleague, so notices of conversations are left out: these are for their members alone. */
const withoutMessages = (content: unknown) =>
  (Array.isArray(content) ? content : []).filter(item => {
    const { kind, open: target } = fieldsOf(item)
    return typeof kind === 'string' && kind !== 'team' && fieldsOf(target).type !== 'conversation'
  })

const ALLOWED: AllowedFile[] = [
  { name: 'checkouts.json' },
  { name: 'workspace.json' },
  { name: 'onboarding.json' },
  { name: 'repositories.json' },
  { name: 'stage06.json' },
  { name: 'harness-limits.json' },
  { name: 'notification-prefs.json' },
  { name: 'notification-inbox.json', show: withoutMessages },
  { name: 'mcp-server.json', show: onlyFields('enabled', 'port', 'allowApprovals') },
  { name: 'metrics-device.json' },
  { name: /^in-flight-\d{1,10}\.json$/ },
  { name: 'plovin-platform.json', show: onlyFields('defaultModel') },
  { name: 'ollama.json', show: onlyFields('url', 'model', 'primary', 'fallback') },
]

const allowedOf = (name: string): AllowedFile | undefined =>
  ALLOWED.find(allowed =>
    typeof allowed.name === 'string' ? allowed.name === name : allowed.name.test(name),
  )

export const localSettingsTools = (): SupportTool[] => [
  {
    name: 'local_settings',
    group: 'diagnostics',
    description:
      'The app’s own settings files on this computer (JSON in its data folder, from a fixed allowlist with no secrets: checkouts.json, workspace.json, onboarding.json, repositories.json, stage06.json, harness-limits.json, notification-prefs.json, notification-inbox.json, mcp-server.json, metrics-device.json, in-flight-<pid>.json, plovin-platform.json, ollama.json). Without file: the ones present, with size and time. With file: its content. Tokens, keys and sessions are never readable.',
    inputSchema: schema({ file: { ...text(80, 'A file name from the list (no folders).'), minLength: 1 } }),
    async run(args) {
      const { file } = givenArgs<{ file?: string }>(args)
      return file
        ? jsonBlocks(await readSetting(file), 'the file is shortened')
        : jsonBlocks({ files: await listSettings() })
    },
  },
]

const dataDir = () => shell().app.path('userData')

async function listSettings() {
  const folder = dataDir()
  const names = (await readdir(folder).catch(() => [])).filter(allowedOf).sort()
  const stats = await Promise.all(names.map(name => lstat(join(folder, name)).catch(() => null)))
  return names.flatMap((name, at) => (stats[at]?.isFile() ? [entryOf(name, stats[at])] : []))
}

const entryOf = (file: string, { size, mtime }: { size: number; mtime: Date }) => ({
  file,
  bytes: size,
  modifiedAt: mtime.toISOString(),
})

async function readSetting(name: string) {
  const refuse = (code: SupportErrorCode, what: string) => new SupportToolError(code, `${name} ${what}`)
  const allowed = allowedOf(name)
  if (!allowed) {
    throw refuse(
      'blocked_path',
      'isn’t one of the settings files support can read. Call local_settings without file for the list.',
    )
  }

  const check = (found: { isFile(): boolean; size: number }) => {
    if (!found.isFile()) throw refuse('blocked_path', 'isn’t a regular file.')
    if (found.size > MAX_BYTES) throw refuse('too_large', 'is over 2 MB.')
  }

  const path = join(dataDir(), name)
  const statsBefore = await lstat(path).catch(() => null)
  if (!statsBefore) throw refuse('not_found', 'isn’t on this computer.')
  check(statsBefore)

  const handle = await openPlain(path).catch(({ code }) => {
    throw refuse(code === 'ENOENT' ? 'not_found' : 'blocked_path', 'couldn’t be opened.')
  })
  try {
    // The file may have been replaced since, so the one that was opened is checked again.
    const stats = await handle.stat()
    check(stats)
    return { ...entryOf(name, stats), content: shownContent(allowed, await handle.readFile('utf8')) }
  } finally {
    await handle.close().catch(() => {})
  }
}

function shownContent({ show }: AllowedFile, json: string): unknown {
  try {
    const content = JSON.parse(json)
    return redactSecrets(show ? show(content) : content)
  } catch {
    return { invalidJson: true, note: 'The file isn’t valid JSON; its content isn’t shown.' }
  }
}

const REDACTED = '[redacted]'

/**
 * Hides the texts that have a secret's name, alone, in a list or in an object: of its fields, only those are shown that tell whose
 * secret it is. `isSecret` says whether `value` itself has such a name.
 */
export function redactSecrets(value: unknown, depth = 0, isSecret = false): unknown {
  if (typeof value === 'string') return isSecret ? REDACTED : value
  if (typeof value !== 'object' || value === null) return value
  if (depth > MAX_DEPTH) return '[nested too deep]'
  if (Array.isArray(value)) return value.map(each => redactSecrets(each, depth + 1, isSecret))
  return Object.fromEntries(
    Object.entries(value).map(([key, each]) => [
      key,
      redactSecrets(each, depth + 1, SECRET_KEY.test(key) || (isSecret && !ABOUT_SECRET.test(key))),
    ]),
  )
}
