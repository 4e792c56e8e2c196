// The setup of production, on this computer.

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

/** What the input leaves out keeps its value. `test` is the test environment's setup: production has an address and ports of its own. */
export const writeSetup = (
  projectId: string,
  input: ProductionSetupInput,
  test: DeploySetup | null,
): Promise<Result<ProductionSetup>> =>
  setups.change(projectId, stored => {
    if (!isObject(input)) throw new SetupError('Nothing to save.')
    return setupFrom(input, stored, test)
  })

/** Earlier versions have written fewer fields, and `hostPorts` in place of the ports. */
function complete({ hostPorts, ...stored }: Record<string, unknown>): ProductionSetup {
  const setup: Omit<ProductionSetup, 'proxied'> = {
    // Whether it is proxied was the test environment's to say.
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
  const [first] = Array.isArray(hostPorts) ? hostPorts : []
  const host = setup.ports.length ? null : portOf(first)
  if (!host) return setup as ProductionSetup
  // Which port of the container it was is found out with the test environment's setup.
  return { ...setup, ports: [{ container: setup.containerPort ?? 0, host }] } as ProductionSetup
}
