// Whether production's container gets all that the version was tested with.

import { astrayText, type Lacks, lacksOf, missingText } from '../../common/deploying/lacks'
import type { Stage10Memory } from '../memory'
import { setupForSteps } from '../setup/for-steps'

/** Null: nobody can tell yet. */
export const lacksNow = (r: Stage10Memory): Lacks | null =>
  r.config && r.image && lacksOf(setupForSteps(r), r.image)

export function asTestedChecks(r: Stage10Memory): Stage10Memory['local'] {
  const { missing = [], astray = [] } = lacksNow(r) ?? {}
  const names = missingText(missing)
  const services = astrayText(astray)
  const them = missing.length === 1 ? 'it' : 'them'
  const places = new Set(missing.map(({ from }) => from))
  const way =
    places.size > 1
      ? 'Set variables and hosts in the production setup, and the rest in the Dockerfile.'
      : `Set ${them} in the ${places.has('setup') ? 'production setup' : 'Dockerfile'}.`
  return {
    ...(missing.length && {
      as_tested: {
        ...{ passed: false, toolId: null, asks: `lacks ${names}` },
        detail: `${r.image?.version} was tested with ${names}, and production’s container wouldn’t have ${them}. ${way}`,
      },
    }),
    ...(astray.length && {
      other_services: {
        ...{ passed: false, toolId: null, asks: `services ${services}` },
        detail: `${services}, which only the test environment runs: give production its own in the production setup (Variables).`,
      },
    }),
  }
}
