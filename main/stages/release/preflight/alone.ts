// Checks whether visitors are served throughout a release. They aren't when the live version has a database in its own container:
// two databases can't work on the same files, so the live version has to end before the next one begins.

import { holdsData } from '../../../deploy/host/holds-data'
import type { Live, Stage10Memory } from '../memory'
import { addressNow, contextFor } from '../record/live'
import { liveRelease, nameOf } from '../record/versions'
import type { LocalCheck } from '../records'

/** Null: they are served throughout, or the user knows already that they aren't. */
export async function servedThroughoutCheck(
  record: Stage10Memory,
  live: Live | null,
): Promise<LocalCheck | null> {
  // With fixed ports, the live version always stops first, and the setup says so.
  if (!record.host || !live?.container || record.config?.ports.length) return null
  const holder = await holdsData(await contextFor(record), live.container)
  if (!holder) return null
  const migrations = record.config?.migrationCommand ? ' The migrations run in that time too.' : ''
  const version = live.version === null ? 'The live version' : nameOf(record, live.version)
  const detail = `${version} has the stored data for itself (${holder}), so it stops first: ${addressNow(record)} doesn’t answer until the new version does${lastStartText(record)}.${migrations}`
  // `asks`: people can confirm it. Once another container is live, they are asked again.
  return { passed: false, detail, toolId: null, asks: `alone ${live.container}` }
}

/** How long visitors may have to wait, by the live version's own start. Empty: nobody knows. */
function lastStartText(record: Stage10Memory): string {
  const step = liveRelease(record)?.deployment.steps.find(({ key }) => key === 'start_container')
  if (!step?.startedAt || !step.finishedAt) return ''
  const seconds = Math.ceil((Date.parse(step.finishedAt) - Date.parse(step.startedAt)) / 1000)
  return ` (its own start took ${seconds} s)`
}
