// Compares versions of programs, and asks the package registries for the newest one.

import { config } from '../../core/config'
import type { Env } from '../../core/platform'
import { firstNonEmpty, run, which } from '../../core/process'
import { within } from '../../core/time-limit'

const LOOK_UP_MS = 8000

/** How long an answer of a registry is used. Screens ask again every few seconds. */
const REMEMBERED_MS = 10 * 60_000

const lookUps = new Map<string, { at: number; latest: Promise<string | null> }>()

/** Whether the first version is newer than the second. */
export function newer(first: string, second: string): boolean {
  const firstNumbers = threeNumbers(first)
  const secondNumbers = threeNumbers(second)
  const firstDifference = firstNumbers.findIndex((number, place) => number !== secondNumbers[place])
  return firstDifference >= 0 && firstNumbers[firstDifference]! > secondNumbers[firstDifference]!
}

function threeNumbers(version: string): number[] {
  const parts = version.split(/[.-]/)
  return [0, 1, 2].map(place => Number(parts[place]) || 0)
}

export async function latestOnNpm(pkg: string, env: Env): Promise<string | null> {
  const npm = await which('npm', env)
  if (!npm) return null
  return lookUpRarely(`${npm} ${pkg}`, async () => {
    // Without this, npm would try again and again while the computer is offline, and the user would wait for it.
    const once = { ...env, npm_config_fetch_retries: '0' }
    const { code, stdout } = await run(npm, ['view', pkg, 'version'], { env: once, timeoutMs: LOOK_UP_MS })
    return (code === 0 && firstNonEmpty(stdout)) || null
  })
}

/** Null in test mode, because there is no stand-in for this registry. */
export async function latestOnPypi(pkg: string): Promise<string | null> {
  if (config().testMode) return null
  return lookUpRarely(`pypi ${pkg}`, async () => {
    try {
      const address = `https://pypi.org/pypi/${encodeURIComponent(pkg)}/json`
      const response = await fetch(address, { signal: within(LOOK_UP_MS) })
      const body = response.ok ? ((await response.json()) as { info?: { version?: unknown } }) : null
      const version = body?.info?.version
      return typeof version === 'string' ? version : null
    } catch {
      return null
    }
  })
}

function lookUpRarely(key: string, lookUp: () => Promise<string | null>): Promise<string | null> {
  const lastLookUp = lookUps.get(key)
  if (lastLookUp && Date.now() - lastLookUp.at < REMEMBERED_MS) return lastLookUp.latest
  const latest = lookUp()
  lookUps.set(key, { at: Date.now(), latest })
  return latest
}
