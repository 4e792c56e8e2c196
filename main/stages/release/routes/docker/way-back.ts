// A way back leads to the version as it was: where it was published, on its ports, with its variables, however production is
// set up by now, and whether or not it is set up on this computer.

import { variablesOf } from '../../../../deploy/host/running-variables'
import { masker, secretsOf } from '../../../test-deploy/setup/secrets'
import type { ReleaseContext } from '../records'

export function asReleased(context: ReleaseContext): ReleaseContext {
  const { mode, entry, setup } = context
  if (mode !== 'rollback') return context
  const { hostname, dnsTarget, proxied, smokePaths, containerPort, ports, extraHosts } = entry.config
  return {
    ...context,
    setup: {
      ...{ hostname, dnsTarget, proxied, smokePaths, containerPort, ports, extraHosts },
      ...{ forwardHost: setup?.forwardHost, dockerfile: null, env: {} },
    },
  }
}

/** Its log may have passwords in it that this computer has never had. */
export async function hidden(context: ReleaseContext): Promise<ReleaseContext> {
  const { plan, setup, add } = context
  if (!setup) return context
  const env = await variablesOf(context, plan.container)
  const mask = masker(secretsOf({ ...setup, env }))
  return { ...context, add: (text, level) => add(mask(text), level) }
}
