// Whether visitors are served throughout a release. They aren't where the live version has a database of its own inside: that must end
// before the next one begins.

import { holdsData } from '../../../deploy/host/holds-data'
import type { Live, Stage10Memory } from '../memory'
import { addressNow, contextFor } from '../record/live'
import { liveRelease, nameOf } from '../record/versions'
import type { LocalCheck } from '../records'

export async function aloneCheck(record: Stage10Memory, live: Live | null): Promise<LocalCheck | null> {
  // With ports of its own, it stops first anyway.
  if (!record.host || !live?.container || record.config?.ports.length) return null
  const holder = await holdsData(await contextFor(record), live.container)
  if (!holder) return null
  const migrations = record.config?.migrationCommand ? ' The migrations run in that time too.' : ''
  const detail = `${live.version === null ? 'The live version' : nameOf(record, live.version)} has the stored data for itself (${holder}), so it stops first: ${addressNow(record)} doesn’t answer until the new version does${lastStart(record)}.${migrations}`
  return { passed: false, detail, toolId: null, asks: `alone ${live.container}` }
}

function lastStart(record: Stage10Memory): string {
  const step = liveRelease(record)?.deployment.steps.find(({ key }) => key === 'start_container')
  if (!step?.startedAt || !step.finishedAt) return ''
  const seconds = Math.ceil((Date.parse(step.finishedAt) - Date.parse(step.startedAt)) / 1000)
  return ` (its own start took ${seconds} s)`
}
