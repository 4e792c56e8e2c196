// What a release gives its steps, for the tests of all ways to production.

import { type TestStep, testSetup, testStep } from '../../../deploy/steps/testing'
import type { ReleaseContext } from './records'

type Given = Parameters<typeof testStep>[0] & Partial<Pick<ReleaseContext, 'mode' | 'notes'>>

/**
 * Returns the step that testStep made, with the release's fields added, so `entry.plan` is the
 * context's own plan and changes to one show in the other. A hostname in `given.setup` replaces
 * the default.
 */
export function releaseStep({ mode = 'deploy', notes = [], ...given }: Given): ReleaseContext & TestStep {
  const setup = testSetup({ hostname: 'shop.example.com', ...given.setup })
  const step = testStep({ ...given, setup, environment: 'production' })
  // Only these three come from the setup. Its ports and extra hosts don't reach the entry, whose
  // lists stay empty; a missing container port becomes 0.
  const { hostname, containerPort, smokePaths } = setup
  return Object.assign(step, {
    ...{ environment: 'production' as const, mode, notes, migrationCommand: null },
    entry: {
      ...{ plan: step.plan, applied: null, redeploy: mode === 'redeploy' },
      config: {
        ...{ hostname, dnsTarget: '', dnsTargetFrom: 'route' as const, defaultDnsTarget: null },
        ...{ proxied: false, smokePaths: [...smokePaths], migrationCommand: null, extraHosts: [] },
        ...{
          containerPort: containerPort ?? 0,
          ports: [],
          autoHostPorts: [24_000, 24_001] as [number, number],
        },
      },
    },
  })
}
