// The id by which the pipeline service tells this computer from others: whose work on a run it is, and who looked at a
// stage for how long.

import { randomUUID } from 'node:crypto'
import { settingsFile } from './settings-file'

const file = settingsFile<{ deviceId: string }>('metrics-device.json')

let idOfDevice: string | null = null

/** Made once, then kept for good. */
export function device(): string {
  idOfDevice ??= readOrMake()
  return idOfDevice
}

function readOrMake(): string {
  const { deviceId } = file.read()
  if (typeof deviceId === 'string' && deviceId) return deviceId
  const newId = randomUUID()
  try {
    file.write({ deviceId: newId })
  } catch {
    // The id serves this process all the same.
  }
  return newId
}
