// What the Docker host of the test environment runs images for. It hardly ever changes, so it is remembered.

import { mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { hostLabel, type SshHost } from '../../connectors/ssh/host'
import type { Env } from '../../core/platform'
import { lastLine } from '../../core/process'
import { shell } from '../../core/shell'
import { neighbours } from '../neighbours'
import { type Fields, parseFields, textOf } from '../program/json'

const COMMAND = "docker version --format '{{.Server.Os}}/{{.Server.Arch}}'"
const ASK_MS = 15_000
const SILENCE_MS = 10 * 60_000

/** When a host has failed to answer. */
const failedAt = new Map<string, number>()

const file = () => join(shell().app.path('userData'), 'stage08', 'host-platform.json')

function known(): Fields {
  try {
    return parseFields(readFileSync(file(), 'utf8').trim()) ?? {}
  } catch {
    return {}
  }
}

/** "linux/amd64"; null when the host doesn't tell. */
export async function hostPlatform(host: SshHost, env: Env): Promise<string | null> {
  const label = hostLabel(host)
  const remembered = textOf(known()[label])
  if (remembered) return remembered
  if (Date.now() - (failedAt.get(label) ?? Number.NEGATIVE_INFINITY) < SILENCE_MS) return null
  const { code, stdout } = await neighbours().ssh(host, COMMAND, env, { timeoutMs: ASK_MS })
  const platform = lastLine(stdout)
  if (code !== 0 || !/^linux\/[\w-]+$/.test(platform)) {
    failedAt.set(label, Date.now())
    return null
  }
  rememberHostPlatform(host, platform)
  return platform
}

export function rememberHostPlatform(host: SshHost, platform: string): void {
  const platforms = known()
  const label = hostLabel(host)
  if (platforms[label] === platform) return
  try {
    mkdirSync(dirname(file()), { recursive: true })
    replaceFile(file(), JSON.stringify({ ...platforms, [label]: platform }, null, 1))
  } catch {
    // It is asked again next time.
  }
}
