// Checks whether production's container gets all that the version was tested with: variables, hosts, and services beside it.

import { allContainers, type HostContainer, type HostContext } from '../../../deploy/host/containers'
import { lookUpGiven } from '../../../deploy/host/given'
import { astrayText, type Lacks, lacksOf, missingText } from '../../common/deploying/lacks'
import type { Stage10Memory } from '../memory'
import { contextFor } from '../record/live'
import { setupForSteps } from '../setup/for-steps'

/** The container in which the version was tested, while it is still on the host. */
export const testedContainer = async (
  { project, image }: Stage10Memory,
  context: HostContext,
): Promise<HostContainer | undefined> =>
  (await allContainers(context)).find(
    one => one.project === project.id && !one.isOwn && one.version === image?.version,
  )

/**
 * Completes `image.given`, which says what the version was tested with. Usually the test's log tells it. Where that can't be read, the
 * container is asked.
 */
export async function readGiven(record: Stage10Memory): Promise<void> {
  const { image, host } = record
  if (!image || image.given || !host) return
  const context = await contextFor(record)
  const tested = await testedContainer(record, context)
  if (tested) image.given = await lookUpGiven(context, tested.name)
}

/** What production would lack. Null: nobody can tell yet. */
export const lacksNow = (record: Stage10Memory): Lacks | null =>
  record.config && record.image && lacksOf(setupForSteps(record), record.image)

/**
 * The rows of the release's checklist that say what production would lack (`as_tested`), and which of its variables lead to services that
 * only the test environment runs (`other_services`). Where all is well, there are no such rows. Somebody can confirm that it is meant so:
 * `asks` stands for what they confirm.
 */
export function asTestedChecks(record: Stage10Memory): Stage10Memory['local'] {
  const { missing = [], astray = [] } = lacksNow(record) ?? {}
  const names = missingText(missing)
  const services = astrayText(astray)

  const pronoun = missing.length === 1 ? 'it' : 'them'
  const places = new Set(missing.map(({ from }) => from))
  const advice =
    places.size > 1
      ? 'Set variables and hosts in the production setup, and the rest in the Dockerfile.'
      : `Set ${pronoun} in the ${places.has('setup') ? 'production setup' : 'Dockerfile'}.`

  return {
    ...(missing.length && {
      as_tested: {
        passed: false,
        toolId: null,
        asks: `lacks ${names}`,
        detail: `${record.image?.version} was tested with ${names}, and production’s container wouldn’t have ${pronoun}.`,
        advice,
      },
    }),
    ...(astray.length && {
      other_services: {
        passed: false,
        toolId: null,
        asks: `services ${services}`,
        detail: `${services}, which only the test environment runs.`,
        advice: 'Give production its own in the production setup (Variables).',
      },
    }),
  }
}
