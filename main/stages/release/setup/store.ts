// Keeps the setup of production in a sealed file of this computer.

import type { DeploySetup } from '../../../../common/deploy-setup'
import type { Result } from '../../../core/result'
import { portOf, SetupError } from '../../../deploy/compose/ports'
import { sealedSetups, storedPorts } from '../../common/deploying/setup/sealed'
import { projectFile } from '../../common/project-file'
import { isObject } from '../../common/text'
import type { ProductionSetup, ProductionSetupInput } from '../records'
import { setupFrom } from './input'

const setups = sealedSetups<ProductionSetup>({
  name: 'production setup',
  fileOf: projectId => projectFile('stage10', projectId, 'production.bin'),
  complete,
})

export const readSetup = setups.read

/** `test` is the test environment's setup: production must not have the same address or ports. */
export const writeSetup = (
  projectId: string,
  input: ProductionSetupInput,
  test: DeploySetup | null,
): Promise<Result<ProductionSetup>> =>
  setups.change(projectId, stored => {
    if (!isObject(input)) throw new SetupError('Nothing to save.')
    return setupFrom(input, stored, test)
  })

/**
 * Completes a setup that an earlier version of this application has written. It may lack fields, and have `hostPorts` instead of `ports`.
 */
function complete({ hostPorts, ...stored }: Record<string, unknown>): ProductionSetup {
  const setup: Omit<ProductionSetup, 'proxied'> = {
    // `proxied` stays missing: then the test environment's value counts.
    hostname: '',
    dnsTarget: null,
    smokePaths: [],
    migrationCommand: null,
    extraHosts: [],
    containerPort: null,
    env: {},
    ...stored,
    ports: [...storedPorts(stored.ports)],
  }
  const [firstHostPort] = Array.isArray(hostPorts) ? hostPorts : []
  const host = setup.ports.length ? null : portOf(firstHostPort)
  if (!host) return setup as ProductionSetup
  // 0 stands for the test environment's port of the container.
  return { ...setup, ports: [{ container: setup.containerPort ?? 0, host }] } as ProductionSetup
}
