// What the Docker host of the test environment runs images for. It hardly ever changes, so it is remembered.

import type { SshHost } from '../../../common/connections'
import { type Fields, textOf } from '../../../common/json'
import { hostLabel } from '../../connectors/ssh/host'
import type { Env } from '../../core/platform'
import { lastLine } from '../../core/process'
import { settingsFile } from '../../core/settings-file'
import { neighbours } from '../neighbours'

const COMMAND = "docker version --format '{{.Server.Os}}/{{.Server.Arch}}'"
const TIME_LIMIT_MS = 15_000

/** A host that hasn't answered is left alone for so long. */
const ASK_AGAIN_AFTER_MS = 10 * 60_000

/** When a host has last failed to answer, by its label. */
const failedAt = new Map<string, number>()

const platformsFile = settingsFile<Fields>('stage08/host-platform.json')

/** "linux/amd64"; null when the host doesn't tell. */
export async function hostPlatform(host: SshHost, env: Env): Promise<string | null> {
  const label = hostLabel(host)
  const remembered = textOf(platformsFile.read()[label])
  if (remembered) return remembered

  if (Date.now() - (failedAt.get(label) ?? Number.NEGATIVE_INFINITY) < ASK_AGAIN_AFTER_MS) return null

  // The connectors hand their functions in at the start, since they can't be imported here.
  const { code, stdout } = await neighbours().ssh(host, COMMAND, env, { timeoutMs: TIME_LIMIT_MS })
  const platform = lastLine(stdout)
  if (code !== 0 || !/^linux\/[\w-]+$/.test(platform)) {
    failedAt.set(label, Date.now())
    return null
  }
  rememberHostPlatform(host, platform)
  return platform
}

export function rememberHostPlatform(host: SshHost, platform: string): void {
  const label = hostLabel(host)
  if (platformsFile.read()[label] === platform) return
  try {
    platformsFile.change({ [label]: platform })
  } catch {
    // The host is asked again next time.
  }
}
