// Which version of a program is newer, and which is the newest that its makers have published.

import { config } from '../../core/config'
import type { Env } from '../../core/platform'
import { firstNonEmpty, run, which } from '../../core/process'
import { within } from '../../core/time-limit'

const LOOK_UP_MS = 8000

/** Long enough for a screen that asks again and again, and short enough to hear of a release the same day. */
const REMEMBERED_MS = 10 * 60_000

const lookUps = new Map<string, { at: number; latest: Promise<string | null> }>()

export function newer(a: string, b: string): boolean {
  const one = numbers(a)
  const other = numbers(b)
  const at = one.findIndex((number, place) => number !== other[place])
  return at >= 0 && one[at]! > other[at]!
}

function numbers(version: string): number[] {
  const parts = version.split(/[.-]/)
  return [0, 1, 2].map(place => Number(parts[place]) || 0)
}

export async function latestOnNpm(pkg: string, env: Env): Promise<string | null> {
  const npm = await which('npm', env)
  if (!npm) return null
  return remembered(`${npm} ${pkg}`, async () => {
    // Offline, npm would try again until the time is up, and whoever looks at the program waits for it.
    const once = { ...env, npm_config_fetch_retries: '0' }
    const { code, stdout } = await run(npm, ['view', pkg, 'version'], { env: once, timeoutMs: LOOK_UP_MS })
    return (code === 0 && firstNonEmpty(stdout)) || null
  })
}

/** Not in test mode: there is no address to send this one to but the real one. */
export async function latestOnPypi(pkg: string): Promise<string | null> {
  if (config().testMode) return null
  return remembered(`pypi ${pkg}`, async () => {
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

function remembered(what: string, lookUp: () => Promise<string | null>): Promise<string | null> {
  const known = lookUps.get(what)
  if (known && Date.now() - known.at < REMEMBERED_MS) return known.latest
  const latest = lookUp()
  lookUps.set(what, { at: Date.now(), latest })
  return latest
}
