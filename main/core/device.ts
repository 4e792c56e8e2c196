// The id by which the pipeline service tells this computer from others: whose work on a run it is, and who looked at a
// stage for how long.

import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../common/node/replace-file'
import { shell } from './shell'

let deviceId: string | null = null

/** Made once, then kept for good. */
export function device(): string {
  deviceId ??= readOrMake(join(shell().app.path('userData'), 'metrics-device.json'))
  return deviceId
}

function readOrMake(file: string): string {
  try {
    const { deviceId } = JSON.parse(readFileSync(file, 'utf8'))
    if (typeof deviceId === 'string' && deviceId) return deviceId
  } catch {
    // There is none yet, or it can't be read: a new one does as well.
  }
  const made = randomUUID()
  try {
    replaceFile(file, JSON.stringify({ deviceId: made }))
  } catch {
    // It serves this process.
  }
  return made
}
