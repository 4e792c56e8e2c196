// What a release gives its steps, for the tests of all ways to production.

import { type TestStep, testSetup, testStep } from '../../../deploy/steps/for-tests'
import { portPair } from '../../../deploy/steps/names'
import type { ReleaseContext } from './records'

type Given = Parameters<typeof testStep>[0] &
  Partial<Pick<ReleaseContext, 'mode' | 'notes' | 'migrationCommand' | 'testPorts'>>

export type TestRelease = ReleaseContext & TestStep

/**
 * The production fields are written into the very step that testStep made, and that object is
 * returned. So `entry.plan` and the context's `plan` are one object, as ReleaseContext requires,
 * and a step that changes the plan changes the entry with it.
 */
export function releaseStep(all: Given): TestRelease {
  const { mode = 'deploy', notes = [], migrationCommand = null, testPorts = [], ...given } = all
  // A hostname in `given.setup` replaces the default one, because it is spread last.
  const setup = testSetup({ hostname: 'shop.example.com', ...given.setup })
  const step = testStep({ ...given, setup, environment: 'production' })
  const { hostname, containerPort, smokePaths, ports = [], extraHosts = [] } = setup
  // The entry's lists are copies, so a test that changes them leaves the setup as it was.
  return Object.assign(step, {
    environment: 'production' as const,
    mode,
    notes,
    migrationCommand,
    testPorts,
    entry: {
      plan: step.plan,
      applied: null,
      redeploy: mode === 'redeploy',
      called: null,
      config: {
        hostname,
        dnsTarget: '',
        dnsTargetFrom: 'route' as const,
        defaultDnsTarget: null,
        proxied: false,
        smokePaths: [...smokePaths],
        migrationCommand: null,
        containerPort: containerPort ?? 0,
        ports: [...ports],
        extraHosts: [...extraHosts],
        autoHostPorts: portPair(step.project.id, 'production'),
      },
    },
  })
}
