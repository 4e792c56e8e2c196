// Checks whether the live version has stored files in its container, where the next version wouldn't find them.

import { placesOf, shownFiles, writtenOutside } from '../../../deploy/host/written'
import { succeededDeployments } from '../../common/deploying/deployments'
import type { Live, Stage10Memory } from '../memory'
import { contextFor } from '../record/live'
import { calledOf, nameOf } from '../record/versions'
import type { LocalCheck } from '../records'
import { testedContainer } from './as-tested'

/**
 * Before a first release, the container on the test environment shows what the version is going to store. Null: nothing
 * would be lost.
 */
export async function storedDataCheck(record: Stage10Memory, live: Live | null): Promise<LocalCheck | null> {
  if (!record.host || !record.image) return null
  const context = await contextFor(record)
  const isFirst = !live?.container && !succeededDeployments(record).length
  const tested = isFirst ? await testedContainer(record, context) : null
  // A container that has ended still has its files.
  const [last] = succeededDeployments(record)
  const container = live?.container ?? tested?.name ?? (last && record.entries[last.id]?.plan.container)
  if (!container) return null

  const files = await writtenOutside(context, container)
  if (!files.length) return null

  const places = shownFiles(files)
  const lastVersion = live?.version ? nameOf(record, live.version) : last && calledOf(record, last)
  const detail = tested
    ? `${tested.version} stores ${places} in its container, and each release would start without that.`
    : `${lastVersion} has stored ${places} in its container, and the next one starts without that. The container stays.`
  const copying = tested ? '' : ', and copy the files there'
  return {
    passed: false,
    detail,
    advice: `Keep the folder with VOLUME in the Dockerfile${copying}.`,
    toolId: null,
    // What somebody confirms who releases nevertheless. When the container has stored more by then, they are asked again.
    asks: `stored ${container} ${placesOf(files).join(' ')}`,
  }
}

/** The result while the host can't be asked, and never was. Undefined: nothing was released on a host, so nothing can be stored there. */
export function unknownDataCheck(record: Stage10Memory): LocalCheck | undefined {
  const [last] = succeededDeployments(record)
  if (!record.host || last?.route !== 'docker') return undefined
  const version = calledOf(record, last)
  const detail = `${record.host.host} can’t tell now whether ${version} has stored something in its container, and the next one would start without that.`
  const advice = 'Check again once it can be reached.'
  return { passed: false, detail, advice, toolId: null, asks: `untold ${last.id}` }
}
